/*
 * Drives the Instagram code in a browser page against a double of the site, and then tests its
 * parsers with plain data. One site and one page are shared: before each test the posts are
 * written anew, the trouble is cleared and the account "ada" is logged in. The page itself stays
 * where the last test left it, so several tests go to about:blank to make the next step load the
 * post again. Comments go out through send and are compared with what the site has stored, not
 * just with what the code reports.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { extractLoggedInHandle } from '../../src/sites/instagram/account.ts';
import { classifyConversationSnapshot } from '../../src/sites/instagram/conversation.ts';
import { parsePost } from '../../src/sites/instagram/post.ts';
import { describe as describeProfile } from '../../src/sites/instagram/profile.ts';
import { instagram, platformLogins } from '../../src/sites/sites.ts';
import { accountId } from '../doubles/feed/feed.ts';
import { drawLate, hurry } from '../doubles/hurry.ts';
import type { Post } from '../doubles/instagram/instagram.ts';
import { openInstagram, type Setup } from './instagram-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const PEOPLE = `
mila, 1.2K followers: Runs a bike shop in Leeds.
rosa, 31 followers, private: Family only.
`;
/**
 * As an answer takes a place too, the pinned post is number 2 in the list. Mila has two posts and
 * Rosa one, and the tests count on these numbers.
 */
const POSTS = `
- mila, 2h ago, 12 likes: How do you price a repair that took "ten minutes"? #bikes
  - otto, 1h ago: By the years before it.
- mila, 90d ago, 7 likes, pinned: Hello, this is our shop. #bikes
- rosa, 1h ago: Tomatoes from the balcony. #garden
`;
const TEXT = 'We charge for years, not for minutes.\nNobody has argued yet…';

let setup: Setup;
let first: Post;
beforeAll(async () => {
  setup = await openInstagram('', PEOPLE);
});
// The question mark covers the case that beforeAll failed and there is nothing to close.
afterAll(() => setup?.[Symbol.asyncDispose]());
// Posts, trouble and login start afresh here, but the people don't: a profile that a test adds
// isn't taken away by this step.
beforeEach(async () => {
  hurry(setup.page);
  setup.instagram.trouble = {};
  setup.instagram.posts.length = 0;
  [first] = setup.instagram.write(POSTS);
  await setup.logIn();
});

const address = ({ id }: Post) => `https://www.instagram.com/p/${id}/`;
const comments = () => setup.instagram.by('ada').map(({ text, parent }) => ({ text, parent }));

function send(text = TEXT, release = async () => {}) {
  return instagram.executeComment(
    setup.page,
    address(first),
    { text, release },
    { own: 'ada', mustBeSure: true },
  );
}

test('hashtags, profiles and posts are read', async () => {
  const { page } = setup;
  const [, , pinned] = setup.instagram.posts;
  // Rosa's post has another tag and must be missing. The old pinned post counts like any other.
  expect(await instagram.readTag(page, 'bikes')).toMatchObject([{ id: first.id }, { id: pinned.id }]);
  expect(await platformLogins.instagram.readAccount?.(page)).toEqual({ name: 'ada', id: accountId('ada') });
  // The printed "1.2K" is read as 1200. In the grid the pinned post comes first although it is 90
  // days old, so the order alone doesn't tell which post is the newest.
  expect(await instagram.readProfile(page, 'mila')).toMatchObject({
    bio: 'Runs a bike shop in Leeds.',
    followers: 1200,
    following: 212,
    posts: 2,
    isPrivate: false,
    grid: [
      { id: pinned.id, pinned: true },
      { id: first.id, pinned: false },
    ],
  });
  expect(await instagram.readProfile(page, 'rosa')).toMatchObject({ isPrivate: true, grid: [] });
  // This bio contains the words "not found". A profile must not be taken for a missing one because
  // of what its owner wrote.
  setup.instagram.people.set('jo', {
    bio: 'User not found, coffee found.',
    followers: '7',
    isPrivate: false,
  });
  expect(await instagram.readProfile(page, 'jo')).toMatchObject({ isGone: false });
  expect(await instagram.readProfile(page, 'nobody')).toMatchObject({ isGone: true });
  // The caption has to survive with its inner quotation marks, and the one comment is Otto's
  // answer.
  expect(await instagram.readPost(page, address(first))).toEqual({
    author: 'mila',
    caption: first.text,
    likes: 12,
    comments: 1,
    postedAt: new Date(first.created).toISOString(),
  });
});

test('a logged-out account gets the login page, and a challenge means a rest', async () => {
  const { page } = setup;
  // A challenge and too many requests raise the same error, so callers need one way to handle a
  // rest.
  setup.instagram.trouble.challenges = true;
  await expect(instagram.readProfile(page, 'mila')).rejects.toMatchObject({ name: 'RateLimitError' });
  setup.instagram.trouble = { tooManyRequests: true };
  await expect(instagram.readTag(page, 'bikes')).rejects.toMatchObject({ name: 'RateLimitError' });
  setup.instagram.trouble = {};
  setup.instagram.logOut();
  expect(await instagram.readTag(page, 'bikes')).toBeUndefined();
  // For a logged-out account readProfile returns the word "login", while the other readers return
  // undefined. A check for undefined isn't enough here.
  expect(await instagram.readProfile(page, 'mila')).toBe('login');
  expect(await instagram.readPost(page, address(first))).toBeUndefined();
  await expect(send()).rejects.toMatchObject({ message: 'login wall' });
});

test('a comment is published below the post as one text, whatever the box does with it', async () => {
  await send();
  const written = { text: TEXT.replace('…', '...'), parent: first.id };
  expect(comments()).toEqual([written]);
  expect(await instagram.findComment(setup.page, address(first), TEXT, 'ada')).toEqual({});
  // A text of nothing but emoji gets neither yes nor no, so callers must treat this as a third
  // result.
  expect(await instagram.findComment(setup.page, address(first), '🔥🔥', 'ada')).toBe('cannot-tell');
  setup.instagram.trouble.takesAtOnce = 5;
  // The first comment has to go, and the page has to be loaded again, or the next send would take
  // the post for answered.
  setup.instagram.delete(setup.instagram.by('ada')[0]);
  await setup.page.reload();
  await send('One line, typed.');
  expect(comments()).toEqual([{ text: 'One line, typed.', parent: first.id }]);
});

test('a comment that the user wrote by hand is found among collapsed ones', async () => {
  for (const place of Array(9).keys()) setup.instagram.post('otto', `Comment ${place} for @ada`, first.id);
  await send('The first one.');
  await setup.page.goto('about:blank');
  await expect(send()).rejects.toMatchObject({ code: 'already-answered' });
  // The same check runs again with a page that draws its main part late, since comments that
  // aren't there yet could look like a post without an answer.
  await drawLate(setup.page, 'main');
  await setup.page.goto('about:blank');
  await expect(send()).rejects.toMatchObject({ code: 'already-answered' });
  expect(comments()).toHaveLength(1);
  const find = () => instagram.findComment(setup.page, address(first), 'The first one.', 'ada');
  expect(await find()).toEqual({});
  // Once the post is gone its page proves nothing about the comment. "cannot-tell" keeps a caller
  // from concluding that it was never published.
  setup.instagram.delete(first);
  expect(await find()).toBe('cannot-tell');
});

test('a comment that the user wrote by hand is found even if the post was opened before', async () => {
  const { page } = setup;
  // The page is opened before the comment exists, so what it shows is out of date.
  await page.goto(address(first));
  setup.instagram.post('ada', 'Written on the phone.', first.id);
  await page.evaluate(() => {
    // The browser counts this clock from the loading of the page, so the page now seems an hour
    // old. The code must load it again instead of relying on what it shows.
    performance.now = () => 3_600_000;
  });
  await expect(send()).rejects.toMatchObject({ code: 'already-answered' });
});

test('a person and a post whose pages load slowly are read completely, and the person can get a message', async () => {
  const { page } = setup;
  // This reading at normal speed is the standard for the slow one below. The check of the date
  // makes sure that the standard itself is complete, as two equally poor readings would also
  // match.
  const post = await instagram.readPost(page, address(first));
  await drawLate(page, 'main');
  expect(await instagram.readPost(page, address(first))).toEqual(post);
  expect(post?.postedAt).toEqual(expect.any(String));
  expect(await instagram.readProfile(page, 'mila')).toMatchObject({ name: 'mila', grid: [{}, {}] });
  expect(await instagram.readProfile(page, 'nobody')).toMatchObject({ isGone: true });
  await instagram.openPerson(page, 'mila');
  // Nobody has written to Mila in this test, so an open conversation with an empty list is the
  // success, not a failed reading.
  expect(await instagram.openConversation(page, 'mila')).toMatchObject({ chat: { messages: [] } });
});

// A lost click and a refusal look the same from outside, with the text still in the box, so they
// share a message. A comment that vanishes after sending gets its own.
test.each([
  [{ loses: 'click' }, 'comment not confirmed — text still in box after submit'],
  [{ refuses: true }, 'comment not confirmed — text still in box after submit'],
  [{ loses: 'comment' }, 'comment not confirmed — Instagram does not show it below the post'],
] as const)('with %j no comment is reported as sent', async (trouble, message) => {
  setup.instagram.trouble = trouble;
  // Otto has written the very same words, so neither the confirmation nor the search may go by the
  // text alone.
  setup.instagram.post('otto', TEXT, first.id);
  await setup.page.goto('about:blank');
  await expect(send()).rejects.toMatchObject({ message });
  expect(comments()).toEqual([]);
  expect(await instagram.findComment(setup.page, address(first), TEXT, 'ada')).toBe('not-there');
});

test('a comment that is refused at the last moment is removed from the box', async () => {
  await expect(send(TEXT, () => Promise.reject(new Error('Stopped.')))).rejects.toThrow('Stopped.');
  expect(comments()).toEqual([]);
  // The draft is cleared after the refusal, so it can't be sent later by accident.
  expect(await setup.page.$eval('textarea', ({ value }) => value)).toBe('');
  first.marks.push('limited');
  // The mark takes effect on a newly loaded page, and the one that is open still has its box.
  await setup.page.goto('about:blank');
  await expect(send()).rejects.toMatchObject({ message: 'comment box not found' });
});

test('without its button a comment is sent by key, and only once, however slow the site is', async () => {
  const { page } = setup;
  await drawLate(page, 'main footer');
  // This script runs in every new document before the scripts of the site, which is what allows it
  // to replace fetch before anyone uses it.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    const { fetch } = window;
    window.fetch = async (...request) => {
      // Each request leaves one " sent" in the title and is then held until the late drawing has
      // happened three times. An impatient second attempt would thus show in the title, even if
      // the site stored just one comment.
      document.title += ' sent';
      for (const _ of Array(3))
        await new Promise((come) => addEventListener('draw-late', come, { once: true }));
      return fetch(...request);
    };
    // With another word on it the button can't be found by its name, which leaves the key as the
    // way to send.
    addEventListener('DOMContentLoaded', () => {
      for (const button of document.querySelectorAll('form [role="button"]')) button.textContent = 'Share';
    });
  });
  await page.goto('about:blank');
  await send();
  // The page is shared, so without this the tests after it would have slow requests and renamed
  // buttons as well.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  expect(comments()).toHaveLength(1);
  expect((await page.title()).match(/ sent/g)).toHaveLength(1);
});

test('no key is pressed if the user has moved to another field', async () => {
  const { page } = setup;
  await page.goto(address(first));
  const control = await page.waitForSelector('::-p-text(Post)');
  // The renamed button forces sending by key, the case in which a wrong focus would do harm.
  await control?.evaluate((element) => element.replaceChildren('Share'));
  // Plays a user who moves on at the last moment: the box disappears, and another field has the
  // focus and notes every key it receives.
  const leave = () =>
    page.evaluate(() => {
      document.querySelector('textarea')?.remove();
      const other = document.body.appendChild(document.createElement('input'));
      other.onkeydown = ({ key }) => {
        other.value += key;
      };
      other.focus();
    });
  // The code can no longer tell what became of the comment, so it reports it as unconfirmed. The
  // empty field proves that no key was pressed in the wrong place.
  await expect(send(TEXT, leave)).rejects.toMatchObject({ code: 'unconfirmed' });
  expect(await page.$eval('body > input', ({ value }) => value)).toBe('');
});

test('the stand-in has conversations, which start on a profile', async () => {
  const { page } = setup;
  // Checks the double itself, on which other tests rely, so the page is operated directly and not
  // through the Instagram code.
  setup.instagram.letters.write('mila', 'ada', 'Are you the one with the invoices?');
  await page.goto('https://www.instagram.com/mila/');
  await page.locator('main ::-p-text(Message)').click();
  await page.locator('.dock ::-p-text(invoices)').wait();
  await page.locator('.dock [role="textbox"]').click();
  await page.keyboard.type('I am.');
  await page.keyboard.press('Enter');
  await page.goto('https://www.instagram.com/direct/t/mila/');
  // The bubble is looked for on a freshly loaded page, so the message must have been stored and
  // not just drawn in the dock.
  await page.locator('.bubble.own').wait();
  expect(setup.instagram.letters.to('mila')).toEqual(['I am.']);
});

/**
 * Every source of facts is empty here, so each row below names just the ones it is about.
 */
const FACTS = {
  links: [],
  url: 'https://www.instagram.com/p/abc/',
  description: '',
  title: '',
  data: [],
  times: [],
};
const AT = '2026-12-30T10:00:00.000Z';
/**
 * Some pages give the time in seconds, while Date.parse counts milliseconds.
 */
const SECONDS = Date.parse(AT) / 1000;

// The description is the first source and comes in two layouts, with the counts at its end or its
// start. The caption runs to the last quotation mark, so quotes inside it survive. The author
// otherwise comes from a handle in the title, a link to a profile, the address or the name in the
// title; /p/ and /explore/ aren't profiles. For the date, broken JSON is skipped, nested data is
// searched and wins over the listed times, and "soon" is passed over in favour of the seconds
// after it.
test.each([
  [
    { description: 'ann on December 30, 2026 (1,204 likes, 3 comments): "He said: "no".\nTwice."' },
    { author: 'ann', caption: 'He said: "no".\nTwice.', likes: 1204, comments: 3 },
  ],
  [
    { description: '1.2K likes, 31 comments - ann on December 30, 2026: "Hello". ' },
    { author: 'ann', caption: 'Hello', likes: 1200, comments: 31 },
  ],
  [
    { description: 'Nothing but words', title: 'Ann Lee on Instagram: words' },
    { author: 'Ann Lee', caption: 'Nothing but words', likes: null },
  ],
  [{ title: 'Ann Lee (@ann.lee) on Instagram: words' }, { author: 'ann.lee' }],
  [{ links: ['/p/abc/', '/explore/', '/ann/', '/bob/'], title: 'Bob on Instagram' }, { author: 'ann' }],
  [{ url: 'https://www.instagram.com/ann/reel/abc/' }, { author: 'ann', postedAt: null }],
  [{}, { author: '' }],
  [
    { data: ['{', `{"@graph":[{"a":1},{"b":{"dateCreated":"${AT}"}}]}`], times: ['2020-01-01'] },
    { postedAt: AT },
  ],
  [{ times: ['soon', String(SECONDS)] }, { postedAt: AT }],
])('the page data %j is read as the post %j', (facts, post) =>
  expect(parsePost({ ...FACTS, ...facts })).toMatchObject(post),
);

// Only the counts at the very start are cut off, so "3 Posts - a week." stays part of the bio. In
// the second row the site's standard phrase goes as well, and just the name remains.
test.each([
  [
    '1.2K Followers, 300 Following, 45 Posts - Runs a shop. 3 Posts - a week.',
    'Runs a shop. 3 Posts - a week.',
  ],
  ['1 Follower, 2 Following, 1 Post - See Instagram photos and videos from Ann (@ann)', 'Ann (@ann)'],
])('the description %j contains the bio %j', (description, bio) =>
  expect(
    describeProfile({ description, name: '', avatarUrl: '', isPrivate: false, isGone: false }),
  ).toMatchObject({ bio }),
);

// What isn't a number gives null and not 0, so an unreadable count can't pass for a real one.
// "1.2.3" is refused as a whole instead of being read as 1.2.
test.each([
  ['1.2K', 1200],
  ['15,300', 15_300],
  ['2 m', 2_000_000],
  ['1.2.3', null],
  ['', null],
])('%j is read as the number %s', (printed, count) => expect(instagram.compactNumber(printed)).toBe(count));

// The id follows p, reel or tv, with or without a handle in front. A profile address has none.
test.each([
  ['https://www.instagram.com/ann/reel/abc-1/?x=1', 'abc-1'],
  ['https://www.instagram.com/tv/abc', 'abc'],
  ['https://www.instagram.com/ann/', undefined],
])('%s has the post id %s', (url, id) => expect(instagram.postId(url)).toBe(id));

// Every link leads to /Ann/ unless the row says otherwise, and the handle comes back in small
// letters. A link named exactly "Profile" outweighs another person's picture or a longer label. If
// two links claim to be the own profile, the answer is empty, because a wrong account would be
// worse than none.
test.each([
  ['the own profile', [{ label: 'Profile' }, { path: '/bob/', picture: "bob's profile picture" }], 'ann'],
  ['one profile with a picture', [{ picture: "ann's profile picture" }], 'ann'],
  [
    'a profile in the menu',
    [{ text: 'Profile' }, { path: '/bob/', label: 'Open the profile page of bob' }],
    'ann',
  ],
  ['two', [{ label: 'Profile' }, { path: '/bob', label: "bob's profile" }], ''],
  ['a page of the site itself', [{ path: '/explore/', label: 'Profiles' }], ''],
])('from links to %s the logged-in account is read as %j', (_, links, handle) =>
  expect(
    extractLoggedInHandle(
      links.map((link) => ({ path: '/Ann/', text: '', label: '', picture: '', ...link })),
    ),
  ).toBe(handle),
);

// Each letter stands for one bubble whose text is its place. Six inbound ones have the texts 0 to
// 5, and the last five are returned, so 0 is missing. A single outbound bubble decides the state
// even if a newer inbound one follows, and a single unknown one among inbound ones makes it
// ambiguous.
test.each([
  ['', 'no_conversation', ''],
  ['iiiiii', 'inbound_only', '1\n2\n3\n4\n5'],
  ['iiuii', 'direction_ambiguous', ''],
  ['iiioi', 'outbound_exists', ''],
])('a conversation with the directions %j is %s', (said, state, latestInboundText) => {
  const directions = { i: 'inbound', o: 'outbound', u: 'unknown' } as const;
  const bubbles = [...said].map((letter, index) => ({
    text: String(index),
    direction: directions[letter as keyof typeof directions],
  }));
  expect(classifyConversationSnapshot({ hasComposer: true, bubbles })).toMatchObject({
    state,
    latestInboundText,
  });
  // Without a field to write in, the bubbles don't matter, not even an empty list.
  expect(classifyConversationSnapshot({ hasComposer: false, bubbles }).state).toBe('dm_unavailable');
});
