/*
 * Checks what users are told about posts they have published, first through the pure text
 * functions and then in the rendered main page. The text tests pass a fixed `now`, so their
 * results don't depend on the clock. The page tests put published or watched posts into the
 * `state` of agents, hand the same agents to the page as the answer to `getAgents` and in the
 * `init` message, then read the banners. Clicks are judged by the calls that the page makes in
 * return. The launched pages are shared by both page tests, which close their own page when they
 * finish.
 */
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { nurtureCheckText, postAge, snippet, watchSummary } from '../../src/pages/main/own-posts/texts.ts';
import {
  type LiveAgent,
  MINUTE,
  type OwnedPostRecord,
  type PublishedRedditPost,
} from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { launchPages } from './harness.ts';

const now = 1_800_000_000_000;

const counts = { answered: 0, drafted: 0, skippedManual: 0, skippedSpam: 0, skippedExcluded: 0, needsYou: 0 };
/**
 * The cast to `never` lets a partial record stand in wherever a full one is expected. `fields` is
 * spread last, so a test can override any default, including `status` and `counts`.
 */
const watched = (fields: Partial<OwnedPostRecord> = {}) =>
  ({ postId: '1', postText: 'Hello', status: 'active', needsYou: [], counts, ...fields }) as never;
const waiting = { id: 'r1', url: null, author: 'pia', text: 'Price?', reason: 'asks_for_commitment', at: 1 };

test.each([
  [-1, 'at the next worker tick'],
  [30_000, 'in 1m'],
  [61 * MINUTE, 'in 2h'],
])('comments that are next checked in %i ms are checked "%s"', (left, text) => {
  // Time left is rounded up: 30 seconds become 1m, and 61 minutes become 2h. A time that has
  // already passed gets words instead of a negative number.
  expect(nurtureCheckText(now + left, now)).toBe(text);
});

test('posts are shown with their first words and their age', () => {
  const word = 'a'.repeat(40);
  // The text has 40 + 1 + 79 = 120 characters and is cut to 90. Its one space, after 40
  // characters, is too early to be a good place for the cut, so the second word is broken after 49
  // letters.
  expect(snippet(`${word} ${'b'.repeat(79)}`)).toBe(`${word} ${'b'.repeat(49)}…`);
  expect(snippet(`One\n two   three`)).toBe('One two three');
  // Here the 90th character falls into the run of c's, and the last space before it comes after 79
  // characters. The cut goes back to that space, and the full stop before it gives way to the
  // ellipsis.
  expect(snippet(`${'word '.repeat(15)}end. ${'c'.repeat(40)}`)).toBe(`${'word '.repeat(15)}end…`);
  expect(postAge(now - 20_000, now)).toBe('Posted 1m ago');
  // Ages are rounded down, unlike the time left until a check: 119 minutes are still 1h. The
  // exception is an age below one minute, which is given as 1m.
  expect(postAge(now - 119 * MINUTE, now)).toBe('Posted 1h ago');
});

test('one line sums up how the replies to own posts are watched', () => {
  const line = (schedulerOn: boolean, ...posts: OwnedPostRecord[]) =>
    watchSummary({ schedulerOn }, posts, now);
  const next = { nextCheckAt: now + 4.2 * MINUTE };
  expect(line(true)).toBe('Checks your profile every 20 minutes for posts from the last 72 hours.');
  expect(line(true, watched(next))).toBe('Watching 1 post · next check in 5m');
  // A stopped post is no longer counted as watched. If no other post is left, the line gives the
  // reason why the last one stopped.
  const stopped = { status: 'stopped', stopReason: 'manual', stoppedAt: 5 } as const;
  expect(line(true, watched(stopped))).toBe(
    'No posts from the last 72 hours. Last one stopped: you stopped it.',
  );
  // Both posts add to the sums although one has stopped: 2 + 2 answered, and (1 + 3) + (1 + 3) = 8
  // skipped. Spam and excluded replies are merged into one number.
  const busy = { ...counts, answered: 2, skippedSpam: 1, skippedExcluded: 3 };
  expect(line(true, watched({ counts: busy }), watched({ ...stopped, counts: busy }))).toBe(
    'Watching 1 post · 4 answered · 8 skipped',
  );
  // With the scheduler off, the sentence about the pause replaces the number of watched posts, but
  // replies that wait for the user are still announced.
  expect(line(false, watched({ needsYou: [waiting, waiting] as never }))).toBe(
    'Paused. Start this agent to keep answering replies on your posts. · 2 waiting for you',
  );
});

const pages = await launchPages();
afterAll(() => pages.close());

test('cards show what happened to published posts, and let the user decide', async () => {
  // The title equals the URL, so a banner's text shows which post it belongs to.
  const post = (url: string, fields: Partial<PublishedRedditPost>) =>
    ({
      url,
      title: url,
      subreddit: 'SaaS',
      nurtureStatus: 'active',
      nurtureIntervalHrs: 4,
      ...fields,
    }) as never;
  // The posts are listed from oldest to newest, while the banners are expected in the opposite
  // order. The removed post still has an active nurture status, so its banner must follow from the
  // moderation status. Its title contains markup, which has to appear as plain characters.
  const publishedPosts = [
    post('old', { publishedAt: 1, nurtureStatus: 'stopped', nurtureStopReason: 'inactive_72h' }),
    post('mine', { publishedAt: 2, nurtureStatus: 'stopped', nurtureStopReason: 'manual' }),
    post('<b>gone</b>', { publishedAt: 3, moderationStatus: 'removed', removedAt: 4 }),
  ];
  const state = { date: '2026-03-05', log: [] };
  const reddit = agent('r', { platform: 'reddit-post', state: { ...state, publishedPosts } });
  // This handle differs from the `ada` of the posting agent by an @, a capital letter and a space.
  // Both must still be taken for the same account, or the card of `p` could not point to `x`.
  const handles = { onboardingComplete: true, watchOwnPostReplies: true, twitterHandle: '@Ada ' };
  const ownedPosts = [watched({ needsYou: [waiting] as never })];
  const replies = agent('x', { platform: 'twitter-reply', ...handles, state: { ...state, ownedPosts } });
  const posts = agent('p', { platform: 'twitter-post', twitterHandle: 'ada' });
  const agents: LiveAgent[] = [reddit, replies, posts];
  const main = await pages.open('main', { answers: { getAgents: agents } });
  onTestFinished(main.close);
  await main.send('init', initial(agents));

  const banners = await main.texts('.banner > p, .own-posts > p');
  expect(banners).toEqual([
    'Paused. Start this agent to keep answering replies on your posts. · 1 waiting for you',
    'Waiting for you: @pia asks about pricing, support, or a call · "Price?"',
    'Answered by x; see its card.',
    'Post removed by Reddit <b>gone</b>. Nurture stopped, and the outcome was saved for learning.',
    'Nurture: mine Nurture stopped: stopped manually.',
    'Nurture: old Nurture stopped: 72 hours without activity.',
  ]);
  await main.click('.banner button::-p-text(Resume)');
  // The click reaches `mine`, although the removed post stands above it in the list.
  expect(await main.called('setRedditPostNurture')).toEqual([
    { agentId: 'r', postUrl: 'mine', active: true },
  ]);
  await main.click('.banner button::-p-text(Done)');
  expect(await main.called('dismissOwnedPostNeedsYou')).toEqual([{ agentId: 'x', replyId: 'r1' }]);
});

test('every reply that waits for the user can be found, those where somebody may need help first', async () => {
  const reply = (id: string, at: number, reason = 'asks_for_commitment') => ({
    ...waiting,
    id,
    author: id,
    at,
    reason,
  });
  // The order is by `at`, newest first, except that `e` goes to the top because of its reason,
  // although it is the oldest. Three replies are shown at once, here e, a and b, and the other two
  // are folded away.
  const needsYou = [
    reply('a', 5),
    reply('b', 4),
    reply('c', 3),
    reply('d', 2),
    reply('e', 1, 'may_need_help'),
  ];
  // The post has stopped and the agent below lacks `watchOwnPostReplies`, yet the replies that
  // already wait must not vanish with either.
  const ownedPosts = [watched({ status: 'stopped', needsYou: needsYou as never })];
  // The user has switched the answers off since.
  const off = agent('x', { platform: 'twitter-reply', state: { date: '2026-03-05', log: [], ownedPosts } });
  const main = await pages.open('main', { answers: { getAgents: [off] } });
  onTestFinished(main.close);
  await main.send('init', initial([off]));
  // Authors are named by their one-letter ids, so joining the letter after each @ gives the
  // display order as a short string.
  const names = async () =>
    (await main.texts('.banner > p')).map((text) => /@(\w)/.exec(String(text))?.[1]).join('');
  expect(await main.texts('.more-waiting > summary')).toEqual(['2 more waiting for you']);
  await main.click('.more-waiting > summary');
  expect(await names()).toBe('eabcd');
  await main.click('.more-waiting button::-p-text(Done)');
  // The first reply in the folded part is `c`, which shows that the button acts on its own reply
  // and not on the first one of the card.
  expect(await main.called('dismissOwnedPostNeedsYou')).toEqual([{ agentId: 'x', replyId: 'c' }]);
});
