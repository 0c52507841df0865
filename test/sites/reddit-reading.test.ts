/*
 * Drives one browser page through a test double of Reddit and checks what the site functions read
 * from it: listings, posts, comments, rules, account standing and the logged-in name. Most tests
 * write posts in a small text notation, open them and compare the extracted rows; where the double
 * cannot produce the markup, the HTML is put into the page directly. The page and the double are
 * shared by the whole suite, so the hook before each test resets posts, troubles and login, and
 * whatever else a test changes it must undo itself. Counters of pauses and requests show when code
 * waited, retried or stayed silent.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import { DAY } from '../../src/shared/shared.ts';
import { readStanding } from '../../src/sites/reddit/account.ts';
import { platformLogins, reddit as site } from '../../src/sites/sites.ts';
import { drawLate, hurry, pausedMs } from '../doubles/hurry.ts';
import { openReddit, type Setup } from './reddit-setup.ts';

// Vitest hoists this call above the imports, so the site modules already get their promise timers
// from the double. That lets pausedMs count the waits that the tests below compare.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const HOME = 'https://www.reddit.com/';

let setup: Setup;
beforeAll(async () => {
  setup = await openReddit();
});
// The hook also runs when openReddit has failed; setup is then undefined, and the optional
// chaining keeps a second error from hiding the first.
afterAll(() => setup?.[Symbol.asyncDispose]());
// The posts are emptied in place, so whoever holds the same array sees it empty too. The language
// and the data of persons are not reset here, which is why tests that depend on an account set its
// age and karma first.
beforeEach(async () => {
  hurry(setup.page);
  setup.reddit.trouble = {};
  setup.reddit.posts.length = 0;
  await setup.logIn();
});

/** Shows HTML that the stand-in does not use. */
async function show(markup: string): Promise<void> {
  // Loading an address of the site first gives the document its origin. setContent then replaces
  // only the markup, so relative links such as /r/a/comments/1/ still resolve against HOME.
  await setup.page.goto(`${HOME}static/site.css`);
  await setup.page.setContent(markup);
}

async function open(thread: string) {
  const [post] = setup.reddit.write(thread);
  await setup.page.goto(`${HOME}r/${post.subreddit}/comments/${post.id}/`);
  return post;
}

test('a listing returns its posts as their cards show them', async () => {
  const { page, reddit } = setup;
  // Only the second of the three posts may come back from the search: the first is two days old
  // and pinned, and the third belongs to another community.
  const [, second] = reddit.write(`
## Show us your landing page, everybody
r/SaaS by AutoModerator, 2d ago, 5 points, stickied

## How do I find users for my tool?
r/SaaS by Mila, 5h ago, 148 points

${'I built it & nobody comes. '.repeat(20)}

- otto, 4h ago, 2 points: Ask them.

## Users of another community talk
r/startups by mila, 3h ago, 1 points
`);
  // The row repeats the subreddit as the caller spelled it, 'saas', while the address keeps the
  // site's 'SaaS'. The author is lowercased. The text has 20 × 27 = 540 characters, so the excerpt
  // is cut at 320.
  expect(await site.searchInSubreddit(page, 'saas', '"my tool" users', { maxPostAgeDays: 1 })).toEqual([
    {
      url: `${HOME}r/SaaS/comments/${second.id}/how_do_i_find_users_for_my_tool/`,
      title: 'How do I find users for my tool?',
      excerpt: 'I built it & nobody comes. '.repeat(20).slice(0, 320),
      subreddit: 'saas',
      comments: 1,
      score: 148,
      created: expect.stringMatching(/^\d{4}-.*\.\d{6}\+0000$/),
      author: 'mila',
      stickied: false,
    },
  ]);
  // Without a subreddit to search in, the name comes from each card and keeps its spelling.
  const everywhere = await site.searchAllReddit(page, 'users', {});
  expect(everywhere.map(({ subreddit }) => subreddit)).toEqual(['SaaS', 'startups']);

  // The subreddit's highlights show the pinned post a second time, with less information.
  await page.goto(`${HOME}r/SaaS/`);
  // Each row becomes the author's name if it is pinned, and false otherwise. Two entries therefore
  // mean that the two cards of the pinned post were merged and that its author survived the poorer
  // card.
  const pinned = (await site.scrapeListing(page)).map(({ stickied, author }) => stickied && author);
  expect(pinned.sort()).toEqual(['automoderator', false]);
  expect(await site.browseSubreddit(page, 'startups')).toHaveLength(1);
});

test('a feed is scrolled until there are enough posts, and only a few times', async () => {
  const { page, reddit } = setup;
  const thread = (_: unknown, at: number) =>
    `## This is question number ${at}\nr/SaaS by mila, ${at + 1}h ago, 9 points\n\n${'More. '.repeat(200)}\n`;
  // Thirty posts are on offer, each an hour older than the one before, but the home feed stops at
  // twenty.
  reddit.write(Array.from({ length: 30 }, thread).join('\n'));
  const feed = await site.scrapeHomeFeed(page);
  expect(feed.map(({ title }) => title)).toEqual(
    Array.from({ length: 20 }, (_, at) => `This is question number ${at}`),
  );

  // The end anchor matters: "number 4" is known, while "number 14" is not. Posts 0 to 4 are
  // skipped without using up the result, so the list starts at 5 and still holds five posts.
  const isKnown = ({ title }: { title: string }) => /number [0-4]$/.test(title);
  const newest = await site.browseSubreddit(page, 'SaaS', { isKnown });
  expect([newest[0].title, newest.length]).toEqual(['This is question number 5', 5]);

  // This page never runs out: each scroll event appends another post. One is there at the start
  // and two scrolls add one each, which gives 3. The links reading "12 comments" also point to a
  // thread but must not count as posts.
  await show(`<div style="height:99999px"></div><script>
    let count = 0;
    const add = () => document.body.insertAdjacentHTML('beforeend', '<a href="/r/a/comments/' + count +
      '/">Endless post number ' + count++ + '</a><a href="/r/a/comments/x/">12 comments</a>');
    add();
    onscroll = add;</script>`);
  expect(await site.scrapeListing(page, { scrolls: 2 })).toHaveLength(3);
});

test('links inside posts are not taken for posts of the listing', async () => {
  // The first host merely begins with reddit.com, and the next two links lead to single comments
  // in both address forms. They share the post's id with the last link, so neither may claim that
  // id before the real title link is seen. The returned address has lost its query.
  await show(`
    <a href="https://reddit.com.example/r/SaaS/comments/trap/">reddit.com.example/r/SaaS</a>
    <a href="/r/SaaS/comments/known/title/answer/">Somebody's answer below a post</a>
    <a href="/r/SaaS/comments/known/comment/answer/">The same in the present form</a>
    <a href="/r/SaaS/comments/known/title/?share=1">Как вы нашли клиентов?</a>`);
  const rows = await site.scrapeListing(setup.page, { subreddit: 'saas' });
  expect(rows.map(({ url }) => url)).toEqual([`${HOME}r/SaaS/comments/known/title/`]);
});

test('a slow listing is waited for, and a search without results is not', async () => {
  const { page, reddit } = setup;
  reddit.write('## How do I find users for my tool?\nr/SaaS by mila, 5h ago, 148 points\n');
  // The limit applies to the pauses counted by the double, not to the clock. An empty result has
  // to be recognised from the page instead of by waiting until a timeout.
  const before = pausedMs();
  expect(await site.searchAllReddit(page, 'unheard-of', {})).toEqual([]);
  expect(pausedMs() - before).toBeLessThan(5000);
  await drawLate(page, 'main');
  expect(await site.searchInSubreddit(page, 'SaaS', 'users', {})).toHaveLength(1);
  expect(await site.browseSubreddit(page, 'SaaS')).toHaveLength(1);
});

test('a new account may not write, even if its profile loads slowly', async () => {
  const { page, reddit } = setup;
  // The karma of 50 is sufficient, so only the age of one day can lead to the refusal. Since a
  // failed check lets an account write, the expected false also proves that the late profile was
  // really read.
  Object.assign(reddit.person('ada'), { cakeDay: Date.now() - DAY, commentKarma: 50 });
  await drawLate(page, 'aside');
  expect(await site.checkAccountEligibility(page, 'ada')).toMatchObject({ eligible: false });
});

test('a listing that does not load counts as empty, unless the site reports too many requests', async () => {
  const { page, reddit, sites } = setup;
  reddit.write('## How do I find users for my tool?\nr/SaaS by mila, 5h ago, 148 points\n');
  reddit.trouble.tooManyRequests = true;
  // The difference of one request shows that a rate limit is passed on at once, without another
  // attempt that would add to the load.
  const before = sites.requests.length;
  await expect(site.searchAllReddit(page, 'users', {})).rejects.toThrow(RateLimitError);
  expect(sites.requests.length - before).toBe(1);
  reddit.trouble.tooManyRequests = false;
  // Being sent to the login page is not an error for a listing: the feed is empty, and the page
  // stays at the login address.
  reddit.logOut();
  expect(await site.scrapeHomeFeed(page)).toEqual([]);
  expect(page.url()).toBe(`${HOME}login/`);
});

test('searches use the shortest period that covers the wanted age', () => {
  // The limits are inclusive: 7 days still fit into a week and 31 into a month, while 8 and 32
  // move on to the next period. Zero, a missing age and a word that is no number fall back to a
  // month.
  const windows = [1, 2, 7, 8, 31, 32, 0, undefined, 'soon'].map((maxPostAgeDays) =>
    site.searchTimeWindow({ maxPostAgeDays }),
  );
  expect(windows).toEqual(['day', 'week', 'week', 'month', 'month', 'year', 'month', 'month', 'month']);
  // The ampersand within the query has to become %26, or it would start a new parameter and cut
  // the search short.
  expect(site.searchUrl({ query: '"a & b"', subreddit: 'SaaS', time: 'day' })).toBe(
    `${HOME}r/SaaS/search/?q=%22a%20%26%20b%22&restrict_sr=1&sort=comments&t=day`,
  );
});

test('a post is read with its author and text, or with the reason why it must not be answered', async () => {
  const { page } = setup;
  const post = await open(`
## Is anybody there?
r/SaaS by Mila, 5h ago, 1 points

One.

${'Two. '.repeat(900)}
`);
  const read = await site.inspectPost(page, '');
  expect(read).toMatchObject({ author: 'mila', title: 'Is anybody there?' });
  // The site's format has six decimals and a numeric offset, so the milliseconds are padded:
  // "12.345Z" becomes "12.345000+0000".
  expect(read).toMatchObject({ created: new Date(post.created).toISOString().replace('Z', '000+0000') });
  const { body } = read as { body: string };
  // The long paragraph has 900 × 5 = 4500 characters, which is more than the body may hold. The
  // pattern demands that at least 3900 of them remain and that the cut is marked, so a shortened
  // text cannot pass for a whole one.
  expect(body).toMatch(/^Is anybody there\?\nOne\.\n\nTwo\. Two.{3900,}Two\. \[… cut here\]$/);
  // The own name is compared without its prefix and without regard to case.
  expect(await site.inspectPost(page, 'u/MILA')).toEqual({ skip: 'own-post' });

  const marked = (...marks: string[]) =>
    `<h1>Title</h1><shreddit-post author="a" ${marks.join(' ')}></shreddit-post>`;
  const old = `<h1>Title</h1><div data-test-id="post-content"><p>1 point</p><div data-click-id="text">Old text</div></div>
    <shreddit-post author="A"></shreddit-post>`;
  // The rows with several marks fix their precedence: nsfw wins over locked, locked over archived,
  // and archived over stickied. The last row has the older markup, where the text must come
  // without the score line next to it. toEqual ignores undefined properties, so a missing creation
  // time does not fail that row.
  for (const [markup, result] of [
    ['<h1>Title</h1>', { skip: 'no-post' }],
    [marked('locked', 'nsfw'), { skip: 'nsfw' }],
    [marked('stickied', 'archived', 'locked'), { skip: 'locked' }],
    [marked('stickied', 'archived'), { skip: 'archived' }],
    [marked('stickied'), { skip: 'stickied' }],
    [old, { author: 'a', title: 'Title', text: 'Old text', body: 'Title\nOld text' }],
  ] as const) {
    await page.setContent(markup);
    expect(await site.inspectPost(page, '')).toEqual(result);
  }
});

test('only comments by people are read, and only the first fifteen comments are looked at', async () => {
  // Eleven bots and the four comments before them make fifteen, so zoe is the sixteenth and out of
  // reach. Skipped comments count towards the limit too.
  const others = Array.from(
    { length: 11 },
    () => '- remind-bot, 1h ago, 3 points: I am a bot and I will remind you.',
  );
  await open(`
## Is anybody there?
r/SaaS by mila, 5h ago, 1 points

- Ada, 4h ago, 9 points: This is what I wrote myself here.
- Otto, 4h ago, 8 points: I would start with an Invoice, honestly.
  - bea, 3h ago, 7 points: Nineteen characters
  - bea, 3h ago, 6 points: Twenty characters ok
${others.join('\n')}
- zoe, 1h ago, 1 points: I am the sixteenth comment on this page.
`);
  const permalink = expect.stringContaining('/comment/');
  // The index is the position on the page, not in the result: Ada's own comment is 0 and bea's
  // text of 19 characters is 2, so the rows kept are 1 and 3. Callers use the index to find the
  // comment again, so it must not be renumbered.
  expect(await site.scrapeComments(setup.page, 'ada', ['', 'invoice'])).toEqual([
    {
      index: 1,
      author: 'Otto',
      depth: 0,
      relevant: true,
      text: 'I would start with an Invoice, honestly.',
      permalink,
    },
    { index: 3, author: 'bea', depth: 1, relevant: false, text: 'Twenty characters ok', permalink },
  ]);
});

test('bots are recognised by their names', () => {
  const robots = ['AutoModerator', 'u/[deleted]', '[removed]', 'bot', 'remind-bot', 'x_bot', 'a1bot', ''];
  expect(robots.filter((name) => !site.isBotAuthor(name))).toEqual([]);
  // A separator or a digit has to stand before the ending, with something in front of it.
  // "RemindMeBot" and "robot" lack the separator, "-bot" has nothing before it, and "botany"
  // merely begins with the word.
  expect(['RemindMeBot', 'robot', '-bot', 'botany'].filter(site.isBotAuthor)).toEqual([]);
});

const AUTHORS: Record<string, string> = { own: 'ada', bot: 'remind-bot' };
/**
 * The id decides the author, so a row can place the user's answer with 'own' and a bot with 'bot';
 * other ids belong to otto. Parent attributes go into more, and nested comments into inner.
 */
const comment = (id: string, depth: number, more = '', inner = '') =>
  `<shreddit-comment thingid="${id}" depth="${depth}" author="${AUTHORS[id] ?? 'otto'}" ${more}>
    <p slot="comment">Something that is long enough.</p>${inner}</shreddit-comment>`;

// Each row offers one kind of evidence, and the first two also contradict it by position. In the
// first, c follows the bot but names a as its parent, so the answer to c counts for c and a. In
// the last, a comment that names itself would loop, so the nearest shallower comment before it, b,
// is taken.
test.each([
  [
    'parents',
    comment('a', 0) +
      comment('bot', 0) +
      comment('c', 1, 'parentid="a"') +
      comment('own', 2, 'parent-id="c"'),
    'a,c',
  ],
  ['nesting', comment('a', 0, '', comment('bot', 0) + comment('own', 1)) + comment('c', 0), 'a'],
  ['order and depth', comment('a', 0) + comment('b', 1) + comment('own', 2) + comment('c', 1), 'a,b'],
  [
    'their position, if a comment names itself as its parent',
    comment('a', 0) + comment('b', 0) + comment('own', 1, 'parentid="own"'),
    'b',
  ],
])('answered comments are recognised by %s', async (_, markup, answered) => {
  const { page } = setup;
  await show(markup);
  // Nearly all these comments are by otto, so merging by author would leave just one of them. One
  // round is enough because nothing here can be expanded.
  const found = await site.scrapeAllCommenters(page, '/u/Ada', [], { maxRounds: 1, dedupeByAuthor: false });
  expect(`${found.filter(({ ownerReplied }) => ownerReplied).map(({ id }) => id)}`).toBe(answered);
  // hasAnswered judges a single position, and it has to agree with the flags of the full list for
  // every comment found.
  for (const { index, ownerReplied } of found) {
    expect(await site.hasAnswered(page, index, 'ada')).toBe(ownerReplied);
  }
});

test('a long thread is expanded until everybody was read once, if possible with an unanswered comment', async () => {
  const { page, sites } = setup;
  // The names contain the size of the group, so the nine nested people and the thirty others never
  // share an author. With otto that makes 9 + 30 + 1 = 40.
  const people = (count: number, indent = '') =>
    Array.from(
      { length: count },
      (_, at) => `${indent}- p${count}x${at}, 2h ago, 1 points: Person number ${at} of ${count}, hello.`,
    );
  await open(`
## Who are you all?
r/SaaS by mila, 5h ago, 1 points

- otto, 4h ago, 99 points: I was answered here already, you see.
  - ada, 3h ago, 9 points: And here is the answer to that one.
- otto, 4h ago, 98 points: I was not answered here, by the way.
${people(9, '  ').join('\n')}
${people(30).join('\n')}
`);
  const found = await site.scrapeAllCommenters(page, 'ada', ['hello']);
  expect(found).toHaveLength(40);
  // Of otto's two comments the second one represents him, although the first ranks higher, because
  // ada has already answered the first. It does not contain the keyword, so 39 of the 40 are
  // relevant.
  expect(found[0]).toMatchObject({ author: 'otto', ownerReplied: false, relevant: false });
  expect(found.filter(({ relevant }) => relevant)).toHaveLength(39);
  expect(await site.scrapeAllCommenters(page, 'ada', [], { cap: 7, dedupeByAuthor: false })).toHaveLength(7);

  await open('## Nobody answers this one\nr/SaaS by mila, 5h ago, 1 points\n');
  // Both counters are read after the page has loaded, so the differences belong to the scraping
  // alone. With no comments it may wait for at least 2.5 but less than 5 seconds, and it must not
  // request anything.
  const [before, loads] = [pausedMs(), sites.requests.length];
  expect(await site.scrapeAllCommenters(page, 'ada')).toEqual([]);
  const pauses = (pausedMs() - before) / 2500;
  expect([pauses >= 1, pauses < 2]).toEqual([true, true]);
  expect(sites.requests).toHaveLength(loads);
});

test('rules are read from the sidebar of the page', async () => {
  const { page } = setup;
  await open('## Is anybody there?\nr/SaaS by mila, 5h ago, 1 points\n');
  const shown = await site.scrapeSubredditRules(page);
  expect(shown.slice(0, 2)).toEqual([
    expect.stringMatching(/^Help first Answer the question\./),
    expect.stringMatching(/^Say when/),
  ]);
  // The heading is a summary with a leading space, and its list is a neighbour two levels further
  // up, so the search has to climb from the heading. An entry as short as "aaa" is dropped, and
  // the list under "Members" is not taken for rules.
  const far = `<section><div><div><summary> Community Rules</summary></div></div><ol><li>aaa</li><li>Be kind</li></ol></section>`;
  await page.setContent(`<h2>Members</h2><li>Not a rule</li>${far}`);
  expect(await site.scrapeSubredditRules(page)).toEqual(['Be kind']);
  await page.setContent('<h3>House rules</h3><li>Not found</li>');
  expect(await site.scrapeSubredditRules(page)).toEqual([]);
});

test("rules are read from the site's data in any language, and otherwise from the sidebar, if its words are known", async () => {
  const { page, reddit, speak } = setup;
  // Punctuation tells the two sources apart: the site's data gives "Help first: Answer" with a
  // colon, and the sidebar gives the same words without it.
  const read = async () => (await site.readRules(page, 'SaaS'))?.[0];
  for (const language of ['eo', '']) {
    speak(language);
    await open('## Is anybody there?\nr/SaaS by mila, 5h ago, 1 points\n');
    reddit.trouble = {};
    expect(await read()).toMatch(/^Help first: Answer/);
    reddit.trouble = { hidesRules: true };
    if (language) expect(await read()).toBeUndefined();
    else expect(await read()).toMatch(/^Help first Answer/);
  }
});

test('a community is joined once', async () => {
  const { page, reddit } = setup;
  reddit.write('## Is anybody there?\nr/SaaS by mila, 5h ago, 1 points\n');
  const emit = vi.fn();
  await drawLate(page, 'main');
  await site.joinSubreddit(page, 'SaaS', emit);
  await site.joinSubreddit(page, 'SaaS', emit);
  // Comparing the complete list of calls proves that the second join stayed silent, since it found
  // the membership already there.
  expect(emit.mock.calls).toEqual([['log', { level: 'info', msg: 'Joined r/SaaS' }]]);
  reddit.trouble.tooManyRequests = true;
  // A rate limit while joining ends in a warning, not in an exception, so the caller's work goes
  // on.
  await site.joinSubreddit(page, 'SaaS', emit);
  expect(emit).toHaveBeenLastCalledWith('log', {
    level: 'warn',
    msg: 'joinSubreddit r/SaaS: Rate limited by reddit',
  });
});

test('a page is loaded again if the connection broke, but not if the site refuses', async () => {
  const { page, reddit, sites } = setup;
  const goto = vi.spyOn(page, 'goto');
  // Only the first call is replaced; the next one reaches the real goto, so the repeated load
  // succeeds.
  goto.mockRejectedValueOnce(new Error('net::ERR_CONNECTION_RESET at https://www.reddit.com/'));
  await site.navigate(page, HOME);
  // The single dialog listener shows that navigating adds none per attempt. On a page that is used
  // for this long, they would otherwise pile up.
  expect([page.url(), goto.mock.calls.length, page.listenerCount('dialog')]).toEqual([HOME, 2, 1]);
  // Clearing resets the count of calls, and from here on each load fails. The limit is three
  // attempts, with no pause between them because abortRetryMs is 0.
  goto.mockClear().mockRejectedValue(new Error('net::ERR_ABORTED'));
  const leave = site.navigate(page, `${HOME}search/?q=detached`, { abortRetryMs: 0 });
  await expect(leave).rejects.toThrow('cancelled this page load 3 times');
  expect(goto).toHaveBeenCalledTimes(3);
  // The page is shared, so without this the lasting rejection would also break each later load.
  goto.mockRestore();
  reddit.trouble.tooManyRequests = true;
  const before = sites.requests.length;
  await expect(site.navigate(page, `${HOME}r/SaaS/`)).rejects.toThrow('Rate limited by reddit');
  expect(sites.requests.length - before).toBe(1);
});

// The defaults are 14 days and 50 karma, both inclusive. The fourth row shows that a caller can
// raise these values but not go below them: with 0 requested, 13 days are still too few. Age is
// judged before karma, so that row names the age although 49 karma is too little as well.
test.each([
  [{}, 14, 50, { eligible: true, ageDays: 14, commentKarma: 50 }],
  [{}, 13, 50, { eligible: false, reason: 'account-too-young', ageDays: 13 }],
  [{}, 14, 49, { eligible: false, reason: 'low-karma', commentKarma: 49 }],
  [
    { minAccountAgeDays: 0, minCommentKarma: 0 },
    13,
    49,
    { eligible: false, reason: 'account-too-young', ageDays: 13 },
  ],
  [
    { minAccountAgeDays: 30, minCommentKarma: 1000 },
    30,
    1234,
    { eligible: true, ageDays: 30, commentKarma: 1234 },
  ],
  [{ minCommentKarma: 1000 }, 30, -1234, { eligible: false, reason: 'low-karma', commentKarma: -1234 }],
])(
  'with the minimum values %j an account of %i days and %i karma is checked',
  async (bars, days, commentKarma, result) => {
    const { page, reddit } = setup;
    Object.assign(reddit.person('ada'), { cakeDay: Date.now() - days * DAY, commentKarma });
    const emit = vi.fn();
    expect(await site.checkAccountEligibility(page, 'u/ada', emit, bars)).toEqual(result);
    // A refusal is reported through emit exactly once, and an accepted account causes no event.
    expect(emit).toHaveBeenCalledTimes(result.eligible ? 0 : 1);
  },
);

// The number may stand before or after its label. In the first profile, the 7 directly before
// "Comment karma" belongs to the post karma and must not be taken. Thousands separators and a
// minus sign are understood.
test.each([
  ['Post karma 7 Comment karma 1,234 Cake day Jun 5, 2020', 1234],
  ['7 Post karma -1,234 Comment karma Jun 5, 2020 Cake day', -1234],
  ['Karma 7', undefined],
])('the comment karma in "%s" is %s', (profile, commentKarma) => {
  expect(readStanding(profile).commentKarma).toBe(commentKarma);
});

test('an account that cannot be checked may write', async () => {
  const { page, reddit, sites } = setup;
  reddit.trouble.tooManyRequests = true;
  // A check that cannot be carried out lets the account through and says why, so callers can tell
  // this from a real pass. A name that is only a prefix and spaces ends the same way, without a
  // request.
  expect(await site.checkAccountEligibility(page, 'ada')).toEqual({ eligible: true, reason: 'check-failed' });
  const before = sites.requests.length;
  expect(await site.checkAccountEligibility(page, ' u/ ')).toEqual({ eligible: true, reason: 'no-username' });
  expect(sites.requests).toHaveLength(before);
});

test('typing is as fast as a person types, and faster in long texts', async () => {
  const { page } = setup;
  // The pace stays at 1 up to 800 characters and reaches 0.5 at 1600; 1200 lies halfway and gives
  // 0.75. Beyond that it falls no further.
  expect([0, 800, 1200, 1600, 5000].map(site.typePaceMultiplier)).toEqual([1, 1, 0.75, 0.5, 0.5]);
  await show('<textarea></textarea>');
  await page.focus('textarea');
  // With a fixed random value the pauses between keys are the same in each run, so the lower bound
  // of 8 × 80 + 210 = 850 ms is reliable.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  const before = pausedMs();
  // The emoji consists of two UTF-16 units, so typing unit by unit would tear it apart. The line
  // break has to arrive as part of the text as well.
  await site.humanType(page, 'Hé 👍,\nyou');
  expect(pausedMs() - before).toBeGreaterThanOrEqual(8 * 80 + 210);
  expect(await page.$eval('textarea', ({ value }) => value)).toBe('Hé 👍,\nyou');
});

test('the logged-in account is read from the user menu, or from the address of the own profile', async () => {
  const { page, reddit } = setup;
  // The text of the post links to mila, so taking the first user link on the page would name the
  // wrong person.
  await open('## Who are you?\nr/SaaS by mila, 5h ago, 1 points\n\nAsk u/mila.\n');
  const { readAccount, findAccount } = platformLogins.reddit;
  expect(await readAccount?.(page)).toEqual({ name: 'ada' });
  // A header inside the main content is not the user menu, so readAccount finds nothing.
  // findAccount then opens the own profile and takes the name from the address it ends at, even if
  // the redirect comes late.
  await show('<main><header><a href="/user/mila/">mila</a></header></main>');
  expect(await readAccount?.(page)).toBeUndefined();
  expect(await findAccount?.(page)).toEqual({ name: 'ada' });
  reddit.trouble.redirectsLate = true;
  expect(await findAccount?.(page)).toEqual({ name: 'ada' });
  reddit.trouble.redirectsLate = false;
  reddit.logOut();
  await show('<p>Welcome.</p>');
  expect(await findAccount?.(page)).toBeUndefined();
});

test('in a language that nobody knows, accounts are judged, threads unfolded and removed posts noticed', async () => {
  const { page, reddit, speak } = setup;
  speak('eo');
  // The language lives in the shared setup. Restoring it here also works when an assertion fails,
  // so later tests do not inherit it.
  onTestFinished(() => speak(''));
  // Twenty days are enough and 7 karma is not. The reason 'low-karma' thus proves that both values
  // were read, as an unreadable profile would have let the account through.
  Object.assign(reddit.person('ada'), { cakeDay: Date.now() - 20 * DAY, commentKarma: 7 });
  expect(await site.checkAccountEligibility(page, 'ada')).toMatchObject({ reason: 'low-karma' });

  const comments = Array.from(
    { length: 30 },
    (_, n) => `- person${n}, 2h ago, 1 points: Answer number ${n}, again.`,
  );
  const post = await open(
    `## Who else waits?\nr/SaaS by ada, 5h ago, 9 points\n\nTell me.\n\n${comments.join('\n')}`,
  );
  expect(await site.scrapeAllCommenters(page, 'ada')).toHaveLength(30);
  expect(await site.readModeration(page)).toMatchObject({ status: 'active' });
  // The notice is set on the post object itself, and the test does not load the page again before
  // the second reading.
  post.notice = 'Un moderador ha eliminado esta publicación.';
  expect(await site.readModeration(page)).toMatchObject({ status: 'removed', reason: 'reddit_filters' });
});
