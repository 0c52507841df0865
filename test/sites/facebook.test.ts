/*
 * Drives the Facebook code in a browser page against a double of the site, and checks what it
 * reads, what it writes and how it fails. One site and one page serve all tests, so before each
 * test the posts are written anew, the trouble is cleared and the account is logged in. Most
 * comments go out through send, and the helper comments lists what the account "ada" has on the
 * site afterwards, so a reported success can be compared with what really arrived. The tests at
 * the end deal with addresses, keys and raw post data, and don't use the page.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { permalinkOf } from '../../src/sites/facebook/addresses.ts';
import { openBox } from '../../src/sites/facebook/comment-box.ts';
import { parsePost } from '../../src/sites/facebook/feed.ts';
import { facebook, platformLogins } from '../../src/sites/sites.ts';
import type { Post, Trouble } from '../doubles/facebook/facebook.ts';
import { drawLate, hurry } from '../doubles/hurry.ts';
import { openFacebook, type Setup } from './facebook-setup.ts';

// Vitest moves this call above the imports, so the site code gets the replaced timers too when it
// waits.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const GROUP = 'https://www.facebook.com/groups/48213';
/**
 * Tests pick posts by their place in this text, and an answer takes a place as well: 0 is Mila's
 * question, 1 the answer to it, 2 Otto's photo, 3 the video, 4 the pinned post and 5 the short
 * one. A line added in between shifts them all.
 */
const POSTS = `
## Bike shops (groups/48213)
- mila.hartmann, 2h ago, 12 likes: How do you price a repair that took ten minutes and nine years of practice?
  - otto, 1h ago, 3 likes: By the years before it, and by the coffee that came with them. I have the list at home somewhere.
- otto, 3h ago, photo: The chain was never the problem, the owner was. We had a long talk about winter.

## Elsewhere
- rosa, 1h ago, video: Forty seconds on how to true a wheel with nothing but a spoke key and patience.
- rosa, 5h ago, pinned: We painted the whole shop green last month, and nobody has said a word about it.
- otto, 6h ago: Too short.
`;
const TEXT = 'We charge for years, not for minutes. Nobody has argued yet…';
/**
 * The site ends up with three dots where TEXT has one ellipsis character. Tests compare stored
 * comments with SENT but search with TEXT, so the search has to treat both spellings as equal.
 */
const SENT = TEXT.replace('…', '...');

let setup: Setup;
let posts: Post[];
beforeAll(async () => {
  setup = await openFacebook();
});
// If opening the site failed, setup is still undefined, and the question mark keeps the cleanup
// from adding a second error.
afterAll(() => setup?.[Symbol.asyncDispose]());
// The list of posts is emptied in place, so whoever holds that array sees the change. The login is
// repeated because a test may have logged the account out.
beforeEach(async () => {
  hurry(setup.page);
  setup.facebook.trouble = {};
  setup.facebook.posts.length = 0;
  posts = setup.facebook.write(POSTS);
  await setup.logIn();
});

const address = ({ id }: Post) => `${GROUP}/posts/${id}/`;
const comments = () => setup.facebook.by('ada').map(({ text, parent }) => ({ text, parent }));
/**
 * The release callback is awaited shortly before the comment goes out, and a test can make it fail
 * to stop the sending.
 */
const send = (text = TEXT, release = async () => {}, url = address(posts[0])) =>
  facebook.executeComment(setup.page, url, { text, release }, { own: 'Ada' });

// Accents, punctuation and the order of words don't matter, so "Luna, Cafe" fits. An address may
// carry the joined name or the account's number. Part of the name, or the name with a word added,
// isn't enough.
test.each([
  ['Luna, Cafe', true],
  ['https://www.facebook.com/cafeluna', true],
  ['https://www.facebook.com/profile.php?id=61550000001', true],
  ['Café Luna Berlin', false],
  ['Luna', false],
  ['24', false],
])('"%s" means the account "Café Luna": %s', (own, is) => {
  expect(platformLogins.facebook.isAccount?.({ name: 'Café Luna', id: '61550000001' }, own)).toBe(is);
});

test('groups, searches, the home feed and reels are read, including posts that load while scrolling', async () => {
  const { page } = setup;
  const [first, , second, reel, pinned] = posts;
  // Two posts come back from three lines in the group, as the answer below Mila's question isn't a
  // post of its own.
  expect(await facebook.readGroup(page, GROUP)).toEqual([
    { text: first.text, permalink: address(first), author: 'Mila Hartmann' },
    { text: second.text, permalink: address(second), author: 'Otto' },
  ]);
  expect(await platformLogins.facebook.readAccount?.(page)).toMatchObject({ name: 'Ada' });
  expect(await facebook.readSearch(page, 'green')).toMatchObject([
    { author: 'Rosa', permalink: `https://www.facebook.com/permalink.php?story_fbid=${pinned.id}&id=100044` },
  ]);
  expect(await facebook.readReels(page)).toMatchObject([
    { isReel: true, permalink: `https://www.facebook.com/reel/${reel.id}/` },
  ]);
  // An empty list means that the page was read and had nothing. A logged-out account gives
  // undefined instead, so callers can tell the two apart.
  expect(await facebook.readGroup(page, 'https://www.facebook.com/groups/nobody')).toEqual([]);

  setup.facebook.posts.length = 0;
  // Twelve repeats make each text nearly 500 characters long, enough for the site to shorten it
  // and for the feed to need scrolling.
  const long = 'and then some more words about bicycles, '.repeat(12);
  const many = Array.from({ length: 14 }, (_, index) => `- otto, ${index + 1}h ago: Tour ${index}, ${long}`);
  setup.facebook.write(many.join('\n'));
  const feed = (await facebook.readHomeFeed(page)) ?? [];
  expect(feed.length).toBeGreaterThanOrEqual(8);
  // The text must not end in "see more", which shows that the post was unfolded before it was
  // read.
  expect(feed[0].text).toMatch(/^Tour 0, .*(?<!see more)$/i);
  expect(feed.map(({ text }) => text.slice(0, 7)).slice(5, 8)).toEqual(['Tour 5,', 'Tour 6,', 'Tour 7,']);
  // The pattern allows one digit, so it covers Tour 0 to Tour 9. The first reading stops within
  // these ten posts. When they are passed as known, the second has to scroll on until it reaches
  // Tour 10 or a later one.
  const isKnown = ({ text }: { text: string }) => /^Tour \d,/.test(text);
  expect(feed.every(isKnown)).toBe(true);
  const further = (await facebook.readHomeFeed(page, { isKnown })) ?? [];
  expect(further.some((post) => !isKnown(post))).toBe(true);
});

test('a logged-out account gets the login page, and too many requests mean a rest', async () => {
  const { page } = setup;
  // Too many requests end in an error and not in an empty result, for reading as well as for
  // sending, so that callers can pause.
  setup.facebook.trouble = { tooManyRequests: true };
  await expect(facebook.readGroup(page, GROUP)).rejects.toMatchObject({ name: 'RateLimitError' });
  await expect(facebook.readHomeFeed(page)).rejects.toMatchObject({ name: 'RateLimitError' });
  await expect(send()).rejects.toMatchObject({ name: 'RateLimitError' });
  // A checkpoint counts as being logged out: reading gives undefined, and sending fails at the
  // login wall.
  setup.facebook.trouble = { checkpoint: true };
  expect(await facebook.readSearch(page, 'green')).toBeUndefined();
  await expect(send()).rejects.toMatchObject({ message: 'login wall' });
  setup.facebook.trouble = {};
  setup.facebook.logOut();
  expect(await facebook.readGroup(page, GROUP)).toBeUndefined();
  expect(await platformLogins.facebook.readAccount?.(page)).toBeUndefined();
  expect(comments()).toEqual([]);
});

test.each<Trouble>([{}, { hasNoButton: true }, { takesAtOnce: 5 }, { asks: true, chat: true }])(
  'with %j a comment is published below its post as one text',
  async (trouble) => {
    setup.facebook.trouble = trouble;
    await send();
    // Comparing the whole list catches a text that went out in pieces, twice, or below the wrong
    // post.
    expect(comments()).toEqual([{ text: SENT, parent: posts[0].id }]);
    // An empty record means that the comment was found; a failed search returns a word such as
    // "not-there".
    expect(await facebook.findComment(setup.page, address(posts[0]), TEXT, 'Ada')).toEqual({});
  },
);

test('on a slow page a comment is written and found, and no second one is written', async () => {
  // The main part of the page now appears late. The second send must still wait for the existing
  // comments, because taking a half-drawn page for an unanswered post would publish the text
  // twice.
  await drawLate(setup.page, 'main');
  await send();
  expect(await facebook.findComment(setup.page, address(posts[0]), TEXT, 'Ada')).toEqual({});
  await expect(send()).rejects.toMatchObject({ code: 'already-answered' });
  expect(await facebook.readReels(setup.page)).toHaveLength(1);
});

test('a comment goes to the post that was opened, and not to one in the background', async () => {
  setup.facebook.posts.length = 0;
  // The post to be answered is the second one, so code that takes the first post or the first box
  // on the page would fail here.
  const [, second] = setup.facebook.write(`
- otto, 1h ago: The first of two posts on my own page, and this one stands in the background.
- otto, 2h ago: The second of two posts, which is the one that somebody wanted to talk about.
`);
  await send(TEXT, undefined, `https://www.facebook.com/otto/posts/${second.id}`);
  expect(comments()).toEqual([{ text: SENT, parent: second.id }]);
});

test('a reel can be commented on after its box was opened, and several lines stay one comment', async () => {
  const [, , , reel] = posts;
  const url = `https://www.facebook.com/reel/${reel.id}/`;
  // If the line break worked as the sending key, the first line would go out alone.
  await send('One line.\nAnother one.', undefined, url);
  expect(comments()).toEqual([{ text: 'One line.\nAnother one.', parent: reel.id }]);
  expect(await facebook.findComment(setup.page, url, 'One line.\nAnother one.', 'Ada')).toEqual({});
});

// The cases fail at different points: the click has no effect, the site refuses the text, or the
// comment vanishes after it was sent. The messages differ so that a reader of the log can tell
// them apart.
test.each<[Trouble, string]>([
  [{ loses: 'click' }, 'comment not confirmed — text still in box after submit'],
  [{ refuses: true }, 'Facebook did not take the comment'],
  [{ loses: 'comment' }, 'comment not confirmed — Facebook does not show it below the post'],
])('with %j no comment is reported as sent', async (trouble, message) => {
  setup.facebook.trouble = trouble;
  // The post itself contains the same words.
  posts[0].text += ` ${SENT}`;
  await expect(send()).rejects.toMatchObject({ message });
  expect(comments()).toEqual([]);
  // The words do stand on the page, in the post itself, but that mustn't count as a comment by
  // Ada.
  expect(await facebook.findComment(setup.page, address(posts[0]), TEXT, 'Ada')).toBe('not-there');
});

test('a comment that is refused at the last moment is removed from the box', async () => {
  // The error from release reaches the caller unchanged, and the box is emptied first, so no draft
  // is left for a later send or for the user.
  await expect(send(TEXT, () => Promise.reject(new Error('Stopped.')))).rejects.toThrow('Stopped.');
  expect(comments()).toEqual([]);
  const box = '[aria-label^="Write a comment"]';
  expect(await setup.page.$eval(box, ({ textContent }) => textContent)).toBe('');
  // A limited post has no box for comments. With the chat trouble set as well, the code has to
  // give up rather than write into some other field.
  posts[0].marks.push('limited');
  setup.facebook.trouble.chat = true;
  await expect(send()).rejects.toMatchObject({ message: 'comment box not found' });
});

test('a person is also recognised by the number of their profile', async () => {
  // The existing comment has other words than TEXT and is tied to the account by number only. Any
  // comment by the own account is enough to stop another.
  setup.facebook.post('100048213', 'By hand.', posts[0].id);
  const own = '100048213';
  const sending = facebook.executeComment(
    setup.page,
    address(posts[0]),
    { text: TEXT, release: async () => {} },
    { own },
  );
  await expect(sending).rejects.toMatchObject({ code: 'already-answered' });
  expect(await facebook.findComment(setup.page, address(posts[0]), 'By hand.', own)).toEqual({});
});

test('a comment is found among those that the site collapses', async () => {
  const [first] = posts;
  // Nine answers with likes stand against one by Ada without any, so hers ends up among the
  // collapsed ones and has to be unfolded before it can be found.
  for (let count = 0; count < 9; count++)
    setup.facebook.post('otto', `Answer number ${count}.`, first.id).likes = 9;
  setup.facebook.post('ada', SENT, first.id);
  expect(await facebook.findComment(setup.page, address(first), TEXT, 'Ada')).toEqual({});
});

test('in a language that nobody knows, a comment goes below the post, and is found among those that are folded', async () => {
  const { page, facebook: site, speak } = setup;
  const [first] = posts;
  speak('eo');
  // The language belongs to the shared site. It is set back here even if an expectation fails, or
  // the tests after this one would run in it.
  onTestFinished(() => speak(''));
  site.trouble = { chat: true, asks: true };
  await send();
  expect(comments()).toEqual([{ text: SENT, parent: first.id }]);
  for (let count = 0; count < 12; count++) site.post('otto', `Answer number ${count}.`, first.id).likes = 9;
  expect(await facebook.findComment(page, address(first), TEXT, 'Ada')).toEqual({});
  // Another text by the same account isn't there, so the search doesn't settle for the right
  // author alone.
  expect(await facebook.findComment(page, address(first), 'Something else.', 'Ada')).toBe('not-there');
  await expect(send()).rejects.toMatchObject({ code: 'already-answered' });
});

test('a field beside a comment, named after its author in another language, is not the one for comments', async () => {
  // The labels are invented words, so no list of known phrases can help. What tells the fields
  // apart is that the first one sits beside a comment and contains its author's name.
  const field = (label: string) => `<div contenteditable="true" role="textbox" aria-label="${label}">_</div>`;
  await setup.page.goto('about:blank');
  await setup.page.setContent(`<html lang="eo"><div role="main"><div role="article">A post.</div>
    <div><div role="article"><a href="/otto?comment_id=1">Otto Brandt</a></div>${field('Vuqu Otto Brandt')}</div>
    ${field('Dunnip')}</div>`);
  const box = await openBox(setup.page);
  expect(await box.evaluate(({ ariaLabel }) => ariaLabel)).toBe('Dunnip');
});

const SITE = 'https://www.facebook.com';
// An address keeps the parameters that identify a post and loses the rest: of fbid, set and
// __tn__, the first two stay. A page that isn't a post, or a host that merely begins like
// Facebook's, has no address. It still gets a key, taken from the path: "/stories/123/?fbid=1"
// gives 123, so the path goes before the parameter. Without an id the whole path serves as the
// key.
test.each([
  [`${SITE}/groups/12/posts/345/?__cft__[0]=a`, `${SITE}/groups/12/posts/345/`, 'fb:345'],
  [`${SITE}/photo/?fbid=77&set=a.1&__tn__=b`, `${SITE}/photo/?fbid=77&set=a.1`, 'fb:77'],
  [
    `${SITE}/permalink.php?story_fbid=pfbid0a&id=9&x=1`,
    `${SITE}/permalink.php?story_fbid=pfbid0a&id=9`,
    'fb:pfbid0a',
  ],
  [`${SITE}/ann.lee/posts/pfbid02?x=1`, `${SITE}/ann.lee/posts/pfbid02`, 'fb:pfbid02'],
  [`${SITE}/share/p/1Ab/`, `${SITE}/share/p/1Ab/`, 'fb:/share/p/1Ab/'],
  [`${SITE}/stories/123/?fbid=1`, undefined, 'fb:123'],
  [`${SITE}/ann.lee`, undefined, 'fb:/ann.lee'],
  ['https://facebook.com.example/ann/posts/1', undefined, 'fb:1'],
])('%s has the address %s and the key %s', (url, permalink, key) => {
  expect(permalinkOf(url)).toBe(permalink);
  expect(facebook.postKey({ permalink: url })).toBe(key);
});

test('posts without an address are identified by their author and their first words', () => {
  // The text has 120 characters, and more words after it don't change the key. So no more than the
  // first 120 count, and a post keeps its key when its text is read at different lengths.
  const post = { author: 'Ann', text: 'x'.repeat(120) };
  const key = facebook.postKey(post);
  expect(key).toMatch(/^fbh:[0-9a-f]{16}$/);
  expect(facebook.postKey({ ...post, text: `${post.text} and more` })).toBe(key);
  expect(facebook.postKey({ ...post, author: 'Bea' })).not.toBe(key);
});

// The label "See more" is replaced by a note that the text was cut, so it doesn't read as part of
// the post. A text that is too short gives no post at all.
test.each([
  ['A sentence that is long enough to be worth a comment… See more', /comment \[… cut here\]$/],
  ['Zu kurz', undefined],
])('the text %j is read as %s', (message, text) => {
  // The links stand in the order group, person, time. The author has to come from the link to a
  // user, not from the first one.
  const links = [
    { url: `${SITE}/groups/12/`, text: 'A group' },
    { url: `${SITE}/groups/12/user/5/`, text: 'Ann Lee' },
    { url: `${SITE}/groups/12/posts/345/`, text: '2h' },
  ];
  const post = parsePost({ message, blocks: ['Like'], links });
  if (!text) expect(post).toBeUndefined();
  else expect(post).toMatchObject({ text: expect.stringMatching(text), author: 'Ann Lee' });
});
