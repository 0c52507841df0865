import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type PublishingError, x as site } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import type { Post } from '../doubles/x/x.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { openX, type Setup } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const CONVERSATION = `
- mila, 5h ago, 40 likes: How did you find your first customers? Nobody pays so far.
  - otto, 4h ago: I called ninety people from the public register, and two of them paid.
    - mila, 3h ago: And how many of them did talk to you before they hung up?
  - bea, 2h ago: Did you ask anybody for money at all, or do you wait until they offer it?
`;

let setup: Setup;
let posts: Post[];
beforeAll(async () => {
  setup = await openX();
});
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(async () => {
  hurry(setup.page);
  setup.x.trouble = {};
  setup.x.posts.length = 0;
  posts = setup.x.write(CONVERSATION);
  await setup.logIn();
  await setup.page.setViewport({ width: 1280, height: 900 });
});

const address = ({ author, id }: Post) => `https://x.com/${author}/status/${id}`;
const written = () => setup.x.by('ada').map(({ text, parent }) => ({ text, parent }));

const TEXT = 'Ask for money first.';

const newLedger = () => temporaryOutreach().getStore();

function reply(to: Post, options: site.ReplyOptions = {}, ledger = newLedger()) {
  return site.executeReply(setup.page, address(to), TEXT, ledger, { account: '@Ada', ...options });
}

/** Leaves a text in the composer of the site, which brings it back the next time. */
async function leaveUnsent(text: string): Promise<void> {
  await setup.page.goto('https://x.com/home');
  await setup.page.click('[data-testid="SideNav_NewTweet_Button"]');
  await setup.page.keyboard.type(text);
}

test('a post of several lines stands on the own profile as it was written', async () => {
  const text = 'Ask for money first.\n\nThen build “it”…';
  await site.executePost(setup.page, text, { account: '@Ada' });
  expect(written()).toEqual([{ text: 'Ask for money first.\n\nThen build "it"...', parent: undefined }]);
});

test('a reply answers its post and no other on the page', async () => {
  const [, otto, answer] = posts;
  expect(await reply(answer)).toEqual({ id: setup.x.by('ada')[0].id });
  await reply(otto);
  expect(written().map(({ parent }) => parent)).toEqual([answer.id, otto.id]);
});

test.each([
  ['where an old text waits', () => leaveUnsent('Old')],
  [
    'in an editor that swallows what arrives at once',
    () => Object.assign(setup.x.trouble, { takesAtOnce: 3 }),
  ],
  ['on a small screen, which has a page for it', () => setup.page.setViewport({ width: 500, height: 900 })],
  ['when the site tells little about it', () => Object.assign(setup.x.trouble, { answers: 'bare' })],
  ['when the site wraps it up', () => Object.assign(setup.x.trouble, { answers: 'wrapped' })],
])('a reply stands below its post alone and whole %s', async (_, prepare) => {
  await prepare();
  await reply(posts[1]);
  expect(written()).toEqual([{ text: TEXT, parent: posts[1].id }]);
});

test.each<[string, () => unknown, string, isPublished?: boolean]>([
  ['nobody is logged in', () => setup.x.logOut(), 'Cannot verify the X account for this reply'],
  ['another account is logged in', () => setup.logIn('bob'), 'Confirm the correct X account is logged in'],
  [
    'only some people may reply',
    () => posts[1].marks.push('limited'),
    'Reply button not found for the selected Twitter post',
  ],
  [
    'the button does nothing',
    () => Object.assign(setup.x.trouble, { deafReply: true }),
    'Reply composer did not open for the selected Twitter post',
  ],
])('a reply that could not be sent is given back: %s', async (_, prepare, message) => {
  await setup.page.goto('https://x.com/home');
  await prepare();
  await setup.page.goto('https://x.com/home');
  const ledger = newLedger();
  await expect(reply(posts[1], {}, ledger)).rejects.toThrow(message);
  expect(written()).toEqual([]);
  expect(ledger.isTaken('ada', posts[1].id, 'otto')).toBe(false);
});

test.each<[site.ReplyOptions, string]>([
  [{ allowed: () => false }, 'Reply cancelled before submission'],
  [{ replyLimit: 0 }, 'This X account reached its daily reply limit (0/0)'],
])('nothing is sent when it is not wanted: %o', async (options, message) => {
  const ledger = newLedger();
  await expect(reply(posts[1], options, ledger)).rejects.toThrow(message);
  expect(ledger.isTaken('ada', posts[1].id, 'otto')).toBe(false);
  await reply(posts[1], {}, ledger);
  expect(written()).toHaveLength(1);
});

test.each<[Partial<typeof setup.x.trouble>, string]>([
  [{ loses: 'answer' }, 'Twitter did not confirm the reply; check the post before retrying'],
  [{ loses: 'click' }, 'Twitter did not confirm the reply; check the post before retrying'],
  [{ refuses: true }, 'Twitter rejected the reply or returned no published tweet'],
  [{ answers: 'elsewhere' }, 'Twitter returned a reply to a different post; check the conversation'],
])('a reply of which nobody knows what became is never sent again: %o', async (trouble, message) => {
  Object.assign(setup.x.trouble, trouble);
  const ledger = newLedger();
  await expect(reply(posts[1], {}, ledger)).rejects.toThrow(message);
  const count = written().length;
  setup.x.trouble = {};
  await expect(reply(posts[1], {}, ledger)).rejects.toThrow(site.ALREADY_ANSWERED);
  expect(written()).toHaveLength(count);
  expect(ledger.repliesToday('ada')).toBe(1);
});

test('a post that does not go out leaves nothing behind, and says so', async () => {
  setup.x.trouble.loses = 'click';
  const error: PublishingError = await site.executePost(setup.page, TEXT).catch((failure) => failure);
  expect(error.message).toBe('Post not confirmed — composer still has text after submit');
  expect(error.draftDiscard).toBe('Discarded the unsent draft.');
  setup.x.trouble = {};
  await site.executePost(setup.page, 'Something else.');
  expect(written()).toMatchObject([{ text: 'Something else.' }]);
});

test('a post waits for its own account', async () => {
  await expect(site.executePost(setup.page, TEXT, { account: 'bob' })).rejects.toThrow(
    'Confirm the correct X account is logged in',
  );
  setup.x.logOut();
  await expect(site.executePost(setup.page, TEXT)).rejects.toThrow('Not logged in to X');
});

test('a timeline gives what other people wrote, page after page', async () => {
  setup.x.posts.length = 0;
  const wanted = setup.x.write(
    Array.from({ length: 12 }, (_, hour) => `- mila, ${hour + 2}h ago, video, quote: Post of ${hour}`).join(
      '\n',
    ),
  );
  setup.x.write(`
- shop, 1h ago, ad: Buy this soap now, it smells like a holiday by the sea.
- nadia, 1h ago, by otto: Passed on by somebody else, for whatever reason it was.
- Ada, 1h ago: Something that the account itself wrote an hour ago.`);
  const tweets = await site.readHomeTimeline(setup.page, '@ADA');
  expect(tweets.map(({ url, text }) => ({ url, text }))).toEqual(
    wanted.map((post) => ({ url: address(post), text: post.text })),
  );
});

test('a search gives the latest posts, or none', async () => {
  const search = (query: string) => site.readSearch(setup.page, site.searchUrl(query), 15);
  expect(await search('money OR talk')).toMatchObject([
    { id: posts[3].id, author: 'bea', text: posts[3].text },
    { id: posts[2].id, author: 'mila' },
  ]);
  expect(await search('unheard-of')).toEqual([]);
});

test.each([
  ['https://x.com/ann/status/123', '123'],
  ['https://www.twitter.com/ann/status/123/?s=20#x', '123'],
  ['/i/web/status/123', '123'],
  ['https://x.com/ann/status/123/photo/1', undefined],
  ['https://x.com.example.org/ann/status/123', undefined],
])('%s is post %s', (url, id) => {
  expect(site.statusId(url)).toBe(id);
});

test.each<[site.XAccount, site.XAccount, string?]>([
  [
    { handle: 'a', id: '1' },
    { handle: '', id: '1' },
  ],
  [
    { handle: 'a', id: '' },
    { handle: 'a', id: '7' },
  ],
  [{ handle: 'a', id: '1' }, { handle: '', id: '' }, 'Cannot verify the X account before submission'],
  [{ handle: 'a', id: '1' }, { handle: 'a', id: '' }, 'Cannot verify the X account before submission'],
  [{ handle: 'a', id: '' }, { handle: '', id: '7' }, 'Cannot verify the X account before submission'],
  [{ handle: 'a', id: '1' }, { handle: 'b', id: '1' }, 'X account changed before submission'],
  [{ handle: 'a', id: '1' }, { handle: '', id: '2' }, 'X account changed before submission'],
])('from %o to %o: %s', (before, now, message) => {
  const verify = () => site.verifyAccount(before, now);
  if (message) expect(verify).toThrow(message);
  else expect(verify).not.toThrow();
});

test.each([
  ['u%3D42', '42'],
  ['u=42', '42'],
  ['42', ''],
  ['%', ''],
])('the cookie %s names the account "%s"', (cookie, id) => expect(site.accountId(cookie)).toBe(id));
