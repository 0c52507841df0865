/*
 * Checks reading, posting, replying and searching on Threads through a browser page that a double
 * serves. The page and the double are shared by the tests, so before each one the troubles and
 * posts are reset, the conversation is written anew and the account is logged in. A test then sets
 * a trouble or edits a post, calls the site's functions, and compares what the double has stored
 * under `ada` with what was sent.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ownPosts, platformLogins, threads as site } from '../../src/sites/sites.ts';
import { accountId } from '../doubles/feed/feed.ts';
import { drawLate, hurry, pausedMs } from '../doubles/hurry.ts';
import type { Post } from '../doubles/threads/threads.ts';
import { openThreads, type Setup } from './threads-setup.ts';

// Replaces the timers for the imported code as well, so its pauses go through the helper that also
// counts them for `pausedMs`.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * Tests pick these lines by index: 0 is mila's question, 1 is otto, 2 is mila's answer to him, and
 * 3 is bea.
 */
const CONVERSATION = `
- mila, 5h ago, 40 likes: How did you find your first customers? Nobody pays so far.
  - otto, 4h ago: I called ninety people from the public register, and two of them paid.
    - mila, 3h ago: And how many of them did talk to you before they hung up?
  - bea, 2h ago: Did you ask anybody for money at all, or do you wait until they offer it?
`;
const TEXT = 'Ask for money first.';

let setup: Setup;
let posts: Post[];
beforeAll(async () => {
  setup = await openThreads();
});
// The `?.` keeps a failed `beforeAll` from causing a second error here, as `setup` is then still
// undefined.
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(async () => {
  hurry(setup.page);
  setup.threads.trouble = {};
  // Emptied in place, because the array belongs to the double. Without this, posts by `ada` from
  // earlier tests would show up in `written`.
  setup.threads.posts.length = 0;
  posts = setup.threads.write(CONVERSATION);
  // Needed before each test, since one of them logs the account out.
  await setup.logIn();
  // Leaves whatever page the previous test had open, so its content cannot be taken for the
  // current posts.
  await setup.page.goto('about:blank');
});

const address = ({ author, id }: Post) => `https://www.threads.com/@${author}/post/${id}`;
const written = () => setup.threads.by('ada').map(({ text, parent }) => ({ text, parent }));
const outgoing = (text = TEXT, release = async () => {}) => ({ text, release });
const reply = (to: Post, ...more: Parameters<typeof outgoing>) =>
  site.executeReply(setup.page, address(to), outgoing(...more));

test("a post of several lines appears on the account's profile as it was written", async () => {
  await site.openHome(setup.page);
  expect(await platformLogins.threads.readAccount?.(setup.page)).toEqual({
    name: 'ada',
    id: accountId('ada'),
  });
  await site.executePost(setup.page, outgoing('Thanks to @mila\n\nThen build “it” — slowly…'));
  // Curly quotes, the long dash and the ellipsis arrive as plain characters, while the empty line
  // and the mention survive.
  expect(written()).toEqual([{ text: 'Thanks to @mila\n\nThen build "it" -- slowly...', parent: undefined }]);
});

test('a reply answers the right post on the page', async () => {
  const [mila, otto, answer, bea] = posts;
  // Replies in a different order than the posts were written, so that always taking the first or
  // the last reply button would give wrong parents.
  for (const post of [answer, otto, mila, bea]) await reply(post);
  expect(written().map(({ parent }) => parent)).toEqual([answer.id, otto.id, mila.id, bea.id]);
});

test('the words of people are not taken for a notice of the site', async () => {
  // Bea's post now reads like a site notice, while the reply goes to otto. Searching the whole
  // page for such words would stop it.
  posts[3].text = "This post isn't available";
  await reply(posts[1]);
  expect(written()).toHaveLength(1);
});

test('a reply is complete even if the editor drops text that arrives at once', async () => {
  setup.threads.trouble.takesAtOnce = 3;
  await reply(posts[1]);
  expect(written()).toEqual([{ text: TEXT, parent: posts[1].id }]);
});

test('a page that fails once is loaded again', async () => {
  setup.threads.trouble.broken = 1;
  const said: string[] = [];
  // One failure is within the single retry, which is reported through the callback. The table
  // below sets `broken` to 2, and that uses the retry up.
  await site.ensurePostReady(setup.page, address(posts[1]), (line) => said.push(line));
  expect(said).toEqual([
    'Threads could not load the selected post. Retrying once before generating a reply.',
  ]);
  await reply(posts[1]);
  expect(written()).toHaveLength(1);
});

// The preparations are functions because `posts` is filled before each test, long after this table
// is built.
test.each<[string, () => unknown, string]>([
  [
    'the page stays broken',
    () => Object.assign(setup.threads.trouble, { broken: 2 }),
    'Threads could not load this post: "Something went wrong" persisted after retry. No reply was sent.',
  ],
  ['the post is gone', () => setup.threads.delete(posts[1]), 'The selected Threads post is unavailable'],
  [
    'another post is shown in its place',
    () => {
      // The post is deleted here as well, but with another one in its place the result is a page
      // that never becomes ready, not an unavailable post.
      setup.threads.trouble.replaces = true;
      setup.threads.delete(posts[1]);
    },
    'Threads post did not become ready after retry. No reply was sent.',
  ],
  [
    'only some people may reply',
    () => posts[1].marks.push('limited'),
    'Threads post did not become ready after retry. No reply was sent.',
  ],
  [
    'the click gets lost',
    () => Object.assign(setup.threads.trouble, { loses: 'click' }),
    'Threads did not confirm the reply was submitted',
  ],
])('no reply is published when %s', async (_, prepare, message) => {
  prepare();
  await expect(reply(posts[1])).rejects.toThrow(message);
  expect(written()).toEqual([]);
});

test('a text that is too long for the site is not sent', async () => {
  const release = vi.fn();
  // Ninety times six characters make 540, more than the editor's Post button accepts.
  const tooLong = 'Long. '.repeat(90);
  await expect(reply(posts[1], tooLong, release)).rejects.toThrow('its Post button stays off');
  await site.openHome(setup.page);
  await expect(site.executePost(setup.page, outgoing(tooLong, release))).rejects.toThrow('stays off');
  // `release` must not run for a text that cannot be sent, neither for the reply nor for the post.
  expect(release).not.toHaveBeenCalled();
});

test('a text that is refused at the last moment is removed from the editor', async () => {
  const refuse = async () => {
    throw new Error('No.');
  };
  await expect(reply(posts[1], TEXT, refuse)).rejects.toThrow('No.');
  // Reads the editors straight from the page, as the double holds just what was published. An
  // editor that has closed also counts as empty.
  const texts = await setup.page.$$eval('[contenteditable]', (all) => all.map((one) => one.textContent));
  expect(texts.join('')).toBe('');
});

test('a feed returns the posts of other people, page after page, each with its own text', async () => {
  setup.threads.posts.length = 0;
  const wanted = setup.threads.write(
    Array.from(
      { length: 12 },
      (_, hour) => `- mila, ${hour + 2}h ago: Number ${hour} of many long and wise words.`,
    ).join('\n'),
  );
  setup.threads.write('- Ada, 1h ago: Something that the account itself wrote an hour ago.');
  // Changed after writing, so that one post is very short. The feed gives an empty text for it
  // instead of `Short.`, but still lists its address.
  wanted[3].text = 'Short.';
  await site.openHome(setup.page);
  const found = await site.readHomeFeed(setup.page, '@ADA');
  expect(found.map(({ url, text }) => ({ url, text }))).toEqual(
    wanted.map((post) => ({ url: address(post), text: post.text === 'Short.' ? '' : post.text })),
  );
  expect(await site.fetchPostText(setup.page, address(wanted[0]))).toBe(wanted[0].text);
});

test('a reply that the user wrote by hand is found even if the post was opened before', async () => {
  const { page } = setup;
  const postUrl = address(posts[1]);
  await page.goto(postUrl);
  // Added after the page was loaded, so the open page does not show this reply.
  setup.threads.post('ada', 'Written on the phone.', posts[1].id);
  await page.evaluate(() => {
    // Makes the page look as if it had been open for an hour (3,600,000 ms). A fresh load brings
    // back the real clock, and only such a load can reveal the new reply.
    performance.now = () => 3_600_000;
  });
  await site.ensurePostReady(page, postUrl);
  const asked = { platform: 'threads', postUrl, handle: 'ada' } as const;
  await expect(ownPosts.assertNoReply(page, asked)).rejects.toMatchObject({ code: 'already-answered' });
});

test('posts that load slowly are read', async () => {
  const { page } = setup;
  await drawLate(page, 'main');
  await site.openHome(page);
  expect(await site.readHomeFeed(page, 'ada')).not.toEqual([]);
  expect(await site.readSearch(page, site.searchUrl('money', 'recent'), 'ada')).toHaveLength(1);
  expect(await site.fetchPostText(page, address(posts[0]))).toBe(posts[0].text);
});

test('results or texts that do not exist are not waited for', async () => {
  posts[0].text = '';
  // Compared as a difference, so pauses of earlier tests do not count.
  const before = pausedMs();
  expect(await site.readSearch(setup.page, site.searchUrl('unheard-of', 'top'), 'ada')).toEqual([]);
  // Keeps just the first post, whose text was emptied above, so its page has no replies that could
  // be read by mistake.
  setup.threads.posts.length = 1;
  expect(await site.fetchPostText(setup.page, address(posts[0]))).toBe('');
  expect(pausedMs() - before).toBeLessThan(8000);
});

test('a search returns the latest posts, none, or a login page', async () => {
  const search = (term: string) => site.readSearch(setup.page, site.searchUrl(term, 'recent'), 'ada');
  expect(await search('money')).toMatchObject([{ id: posts[3].id, author: 'bea', text: posts[3].text }]);
  expect(await search('unheard-of')).toEqual([]);
  setup.threads.logOut();
  // `undefined` means that the search could not be read, whereas an empty array means that it
  // found nothing. Callers must keep the two apart.
  expect(await search('money')).toBeUndefined();
  await expect(site.openHome(setup.page)).rejects.toThrow('Not logged in to Threads');
  await expect(reply(posts[1])).rejects.toMatchObject({ code: 'login_required' });
});
