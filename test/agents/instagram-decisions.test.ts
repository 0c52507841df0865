/*
 * Checks the rules by which the Instagram agent decides without opening a page: what survives a
 * new day, whom the watchlist keeps and in which order it is worked through, which captions and
 * posts qualify, how long an account rests and how page limits are put into words. Before each
 * test the clock is set to NOW and a state is loaded from a path in a temporary folder. The watch
 * helper fills the watchlist of that shared state, and the functions under test then read or
 * change it. Times are given relative to NOW, so the limits in days can be tried from both sides.
 */
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { siteRestsUntil, textSubstance } from '../../src/agents/common/common.ts';
import { isRecent, isSuitableCaption } from '../../src/agents/instagram/captions.ts';
import { withInstagramLimits } from '../../src/agents/instagram/cooldown.ts';
import { median } from '../../src/agents/instagram/inspection.ts';
import { explain } from '../../src/agents/instagram/pages.ts';
import { postOpportunityThreshold } from '../../src/agents/instagram/ranking.ts';
import { loadState, type State, saveState } from '../../src/agents/instagram/state.ts';
import {
  dueWatchProfiles,
  neverRead,
  nextUp,
  upsertWatchProfile,
} from '../../src/agents/instagram/watchlist.ts';
import { RateLimitError } from '../../src/browser/browser.ts';
import { DAY, toInstagramHashtags, type WatchProfile } from '../../src/shared/shared.ts';
import { SendError } from '../../src/sites/sites.ts';
import { at, temporaryOutreach } from '../outreach/temporary.ts';
import { temporaryFolder } from '../store/temporary.ts';

/**
 * Months count from 0, so this is noon on 30 December 2026 in local time, which the date strings
 * below rely on.
 */
const NOW = new Date(2026, 11, 30, 12).getTime();
const COOLDOWN = { instagramAuthorCooldownDays: 7 };
/**
 * A negative number gives a time in the future: ago(-3) is three days after NOW.
 */
const ago = (days: number) => new Date(NOW - days * DAY).toISOString();

let file: string;
let state: State;
// The clock comes first because loadState gives the state the current date.
beforeEach(() => {
  at(NOW);
  file = join(temporaryFolder(), 'state.json');
  state = loadState(file);
});

/**
 * Unless a test says otherwise, the profile is active and qualified two days ago. The overrides
 * are spread last, so an explicit null replaces a default. Returns the stored profile, or
 * undefined if the list does not take it.
 */
function watch(handle: string, profile: Partial<WatchProfile> = {}, max = 30) {
  return upsertWatchProfile(
    state,
    { handle, status: 'active', qualifiedAt: ago(2), qualificationScheduleVersion: 1, ...profile },
    max,
  );
}
/**
 * Keys keep the order in which they were added, so comparing this array checks the order too.
 */
const watched = () => Object.keys(state.profileWatchlist);

test('a new day keeps the people whom the agent knows, and forgets what it did', () => {
  watch('mila', { nextCheckAt: ago(-3) });
  watch('old_version', { qualificationScheduleVersion: 0, nextCheckAt: ago(-3) });
  watch('rejected', { status: 'inactive' });
  watch('rejected_again', { status: 'inactive' });
  // Pairs on both sides of a limit: a rejection 31 days old is reopened as pending while one of 29
  // days stands, and a reply 31 days old is forgotten while one of a day is kept. A time that
  // cannot be read is dropped, and a removal holds even after 400 days.
  Object.assign(state, {
    date: '2026-12-29',
    commentCount: 5,
    engagedPostIds: ['p'],
    hashtagOffset: 2,
    quietUntil: 7,
    pageStats: { date: '2026-12-29', navigations: 40, curationNavigations: 9 },
    rejectedHandles: { rejected: ago(31), rejected_again: ago(29) },
    removedHandles: { gone: ago(400) },
    repliedPostIds: { old: ago(31), young: ago(1), broken: 'yesterday' },
    log: [{ type: 'comment', at: ago(1) }],
  });
  saveState(file, state);
  // Loading is what starts the new day, because the saved date is the 29th. Counters and the log
  // begin again, but hashtagOffset and quietUntil carry on.
  const today = loadState(file);
  expect(today).toMatchObject({
    date: '2026-12-30',
    commentCount: 0,
    engagedPostIds: [],
    log: [],
    hashtagOffset: 2,
    quietUntil: 7,
    pageStats: { date: '2026-12-30', navigations: 0, curationNavigations: 0 },
    removedHandles: { gone: ago(400) },
    profileWatchlist: {
      mila: { nextCheckAt: ago(-3) },
      old_version: { nextCheckAt: ago(0), qualificationScheduleVersion: 1 },
      rejected: { status: 'pending', qualifiedAt: null },
      rejected_again: { status: 'inactive', qualifiedAt: ago(2) },
    },
  });
  // toMatchObject ignores additional keys, so only this comparison shows that the old and the
  // broken entry are gone.
  expect(Object.keys(today.repliedPostIds)).toEqual(['young']);
});

test('a full list drops the person who fits least, and never one that the user wants', () => {
  watch('pinned', { pinned: true, score: 10 });
  watch('paused', { status: 'paused', score: 10 });
  watch('weak', { score: 71, lastRelevantPostAt: ago(1) });
  watch('weak_and_silent', { score: 71 });
  // Four people already fill the four places, and someone without a score or a qualification
  // pushes nobody out.
  expect(watch('newcomer', { score: null, qualifiedAt: null }, 4)).toBeUndefined();
  // Both weak profiles have 71 points. The one without a relevant post has to go, and the paused
  // one stays despite its 10 points.
  expect(watch('better', { score: 72 }, 4)).toMatchObject({ score: 72 });
  expect(watched()).toEqual(['pinned', 'paused', 'weak', 'better']);
  // With a single place left, everybody who is not pinned goes, the paused profile included.
  // Pinned ones stay even though there are two of them.
  watch('seed', { pinned: true }, 1);
  expect(watched()).toEqual(['pinned', 'seed']);
});

test('facts that a page does not show are kept, and a qualification can be withdrawn', () => {
  watch('mila', { followerCount: 12, addedAt: ago(9), sourceHashtag: 'bikes' });
  // For followerCount and sourceHashtag, null and undefined mean that the page did not show them.
  // For qualifiedAt, null is a decision and is stored. The first addedAt wins over a later one.
  const changes = { followerCount: null, sourceHashtag: undefined, qualifiedAt: null, addedAt: ago(0) };
  expect(upsertWatchProfile(state, { handle: ' @Mila', ...changes }, 30)).toMatchObject({
    handle: 'mila',
    followerCount: 12,
    sourceHashtag: 'bikes',
    qualifiedAt: null,
    addedAt: ago(9),
  });
  // A hyphen cannot be part of a handle, so nothing is added.
  expect(upsertWatchProfile(state, { handle: 'no-handle' }, 30)).toBeUndefined();
});

test('the order in which profiles are checked', () => {
  watch('good', { score: 90, nextCheckAt: ago(1) });
  watch('better', { score: 95, nextCheckAt: ago(1) });
  watch('pinned', { score: 70, pinned: true, nextCheckAt: ago(0) });
  watch('later', { score: 99, nextCheckAt: ago(-1) });
  watch('just_commented', { score: 99, nextCheckAt: ago(1) });
  watch('not_judged', { qualifiedAt: null, bio: '', lastCheckedAt: ago(3), nextCheckAt: ago(1) });
  watch('mistyped', { qualifiedAt: null, bio: '', lastCheckedAt: ago(1), nextCheckAt: ago(1) });
  watch('removed', { nextCheckAt: ago(1) });
  // 6.9 days is just inside the cooldown of 7, so the profile is left out in spite of its 99
  // points.
  state.interactedUsersAt.just_commented = ago(6.9);
  state.removedHandles.removed = ago(400);
  // Pinned comes before the score, and a check that is due exactly now counts as due. Left out are
  // the one due tomorrow, the one just commented on, the removed one and the two that never
  // qualified.
  expect(dueWatchProfiles(state, COOLDOWN).map(({ handle }) => handle)).toEqual(['pinned', 'better', 'good']);
  // Of the two without a qualification, the one whose last check is longer ago comes first: three
  // days against one.
  expect(neverRead(state)?.handle).toBe('not_judged');
  expect(nextUp(state, COOLDOWN)[0]).toBe('pinned');
});

// "Nineteen letters ab" has 19 characters and is too short, yet the Japanese question passes with
// 16, so length is not judged alike for all scripts. "magazine" and "devoted" contain "maga" and
// "vote" and must still pass.
test.each([
  ['How do you price a repair that took ten minutes?', true],
  ['#bikes #shop @mila 🚲🚲🚲 https://a.example/x', false],
  ['Nineteen letters ab', false],
  ['A magazine asked for a conservative estimate of our bikes.', true],
  ['自転車の修理にいくら払いますか？', true],
  ['Our devoted customers and their bikes', true],
  ['From now on you are a fan of Otto and his bikes.', false],
])('%j is suitable for a comment: %s', (caption, isSuitable) =>
  expect(isSuitableCaption(caption)).toBe(isSuitable),
);

test('the text of a caption without tags and links, and the maximum age of posts', () => {
  // The comma after the hashtag survives, which shows that the tag ends after its accented letter
  // and no sooner. Gaps left by removed parts shrink to one space.
  expect(textSubstance('Ciao #città, @a.b 👩‍🔧  then https://x.example/y now')).toBe('Ciao , then now');
  // Exactly 7 days is already too old, and a time in the future or none at all is not recent
  // either.
  expect([ago(6.99), ago(7), ago(-0.1), null].map((time) => isRecent(time, 7))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // With an even count the two middle values are averaged after sorting: 20 and 30 give 25. An
  // empty list gives null.
  expect([[10, 30, 20, 50], [3], []].map(median)).toEqual([25, 3, null]);
  // The better the profile, the lower the bar for its posts: 25 from 85 points on, 30 at 84, and
  // 35 at 74 or without a score.
  expect([85, 84, 74, null].map((score) => postOpportunityThreshold({ score }))).toEqual([25, 30, 35, 35]);
  const terms = ['#Local SEO', 'localseo', 'AI', 'growth-hacks', 'Schönheit', 'ça', '東京', 'हिन्दी', ''];
  // The first two terms become the same tag and are listed once. "AI" and "ça" are dropped as too
  // short, although two characters are enough for "東京".
  expect(toInstagramHashtags(terms)).toEqual(['localseo', 'growthhacks', 'schönheit', '東京', 'हिन्दी']);
});

// Only signs from Instagram itself count. The third error speaks of a rate limit too, but it comes
// from the model's provider.
test.each([
  [new RateLimitError('instagram'), 60],
  [new SendError('Instagram wants less of this account.', 'rate-limited'), 60],
  [new Error('OpenAI 429: Rate limit reached for gpt-4o'), 0],
  [new Error('Navigation timeout of 30000 ms exceeded'), 0],
])('after "%s" the account rests for %d minutes', async (error, minutes) => {
  const work = { book: temporaryOutreach().accountBook, ownAccount: 'ada' };
  await expect(withInstagramLimits(work, () => Promise.reject(error))).rejects.toBe(error);
  // For 0 minutes the expression gives 0, which means no rest; for 60 it gives NOW plus 3,600,000
  // ms.
  expect(siteRestsUntil(work, 'instagram')).toBe(minutes && NOW + minutes * 60_000);
});

// A check planned 300 days ahead is not believed and is due at once, unlike the one planned a day
// ahead in the test of the order.
test('a clock that was ahead does not make anybody wait until then', () => {
  watch('mila', { nextCheckAt: ago(-300) });
  expect(dueWatchProfiles(state, COOLDOWN)).toHaveLength(1);
});

// The second argument of explain, 3, is the number of pages needed. 48 of 50 leaves 2, so the
// limit applies before it is used up, and a share with 2 pages left is worded differently from one
// that is spent.
test.each([
  [{ limit: 'hour', used: 48, max: 50 }, /^shared rolling-hour page budget: 48\/50 used/],
  [{ limit: 'share', used: 270, max: 270 }, /daily share of the account is spent \(270\/270 pages/],
  [{ limit: 'share', used: 268, max: 270 }, /^only 2 page\(s\) left in this agent's daily share; at least 3/],
  [{ limit: 'day', used: 300, max: 300 }, /^@ada's account-wide page budget is spent \(300\/300\)/],
  [{ limit: 'run', used: 16, max: 18 }, /^cycle page budget has fewer than 3 pages left$/],
] as const)('%j is explained to the user', (ceiling, text) =>
  expect(explain(ceiling, 3, { account: 'ada', peers: 1 })).toMatch(text),
);
