/*
 * Checks posting, replying, reading and login detection on X through a browser page that a double
 * serves. The site is shared, so before each test troubles and posts are cleared, the conversation
 * is written again, the account is logged in and the window size restored. Tests set a trouble,
 * call the site's functions, and compare the double's posts with what was sent. Errors are told
 * apart by whether X surely refused a text or may have published it, because repeating the second
 * kind could publish it twice. A few tests need no page and check how answers, addresses and
 * cookies are understood.
 */
import type { HTTPRequest } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { assertLoggedIn, ownPosts, x as site } from '../../src/sites/sites.ts';
import { confirmTweet } from '../../src/sites/x/confirmation.ts';
import { readXRows } from '../../src/sites/x/rows.ts';
import { drawLate, hurry, pausedMs } from '../doubles/hurry.ts';
import type { Post } from '../doubles/x/x.ts';
import { openX, type Setup } from './x-setup.ts';

// Vitest moves this call above the imports, so the modules loaded there already get the replaced
// timers.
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
  // Emptying the array in place keeps the double's own list in use. The posts written next have
  // the indexes 0 to 3 in the order of the lines.
  setup.x.posts.length = 0;
  posts = setup.x.write(CONVERSATION);
  await setup.logIn();
  // One test shrinks the window to 500 pixels, where replies take another path, so the size must
  // be set again.
  await setup.page.setViewport({ width: 1280, height: 900 });
});

const address = ({ author, id }: Post) => `https://x.com/${author}/status/${id}`;
const written = () => setup.x.by('ada').map(({ text, parent }) => ({ text, parent }));

const TEXT = 'Ask for money first.';

const outgoing = (text = TEXT, release = async () => {}) => ({ text, release });

const reply = (to: Post, text?: string) => site.executeReply(setup.page, address(to), outgoing(text));

async function post(text: string): Promise<void> {
  await site.openHome(setup.page);
  await site.executePost(setup.page, outgoing(text));
}

/** Leaves text in the site's composer, which shows it again the next time. */
async function leaveUnsent(text: string): Promise<void> {
  await setup.page.goto('https://x.com/home');
  await setup.page.click('[data-testid="SideNav_NewTweet_Button"]');
  // Nothing is submitted, so the text stays behind as a draft for the next composer.
  await setup.page.keyboard.type(text);
}

test("a post of several lines appears on the account's profile as it was written", async () => {
  const text = 'Thanks to @mila\n\nThen build “it”…';
  await post(text);
  expect(written()).toEqual([{ text: 'Thanks to @mila\n\nThen build "it"...', parent: undefined }]);
});

test('a reply answers the right post on the page', async () => {
  const [, otto, answer] = posts;
  // The returned id must be that of the new reply, not of the post it answers.
  expect(await reply(answer)).toEqual({ id: setup.x.by('ada')[0].id });
  await reply(otto);
  expect(written().map(({ parent }) => parent)).toEqual([answer.id, otto.id]);
});

test.each([
  ['where an old draft is left', () => leaveUnsent('Old')],
  [
    'in an editor that drops text that arrives at once',
    () => Object.assign(setup.x.trouble, { takesAtOnce: 3 }),
  ],
  [
    'on a small screen, where replies have their own page',
    () => setup.page.setViewport({ width: 500, height: 900 }),
  ],
  ['when the site answers with few data', () => Object.assign(setup.x.trouble, { answers: 'bare' })],
  [
    'when the site wraps its answer in other data',
    () => Object.assign(setup.x.trouble, { answers: 'wrapped' }),
  ],
])('a complete reply is published below the right post %s', async (_, prepare) => {
  await prepare();
  await reply(posts[1]);
  // The comparison is exact: with the draft `Old` left in the editor, or with characters dropped,
  // the text would differ from `TEXT`.
  expect(written()).toEqual([{ text: TEXT, parent: posts[1].id }]);
});

// A lost answer and a lost click give the same error, because from the page they look alike. That
// is why this test checks the message and makes no claim about what was published.
test.each<[string, () => unknown, string]>([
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
  ['X does not answer', () => Object.assign(setup.x.trouble, { loses: 'answer' }), 'X did not confirm it.'],
  ['the click gets lost', () => Object.assign(setup.x.trouble, { loses: 'click' }), 'X did not confirm it.'],
  [
    'X refuses',
    () => Object.assign(setup.x.trouble, { refuses: true }),
    'X did not take it: This request looks like it might be automated.',
  ],
  [
    'X names another post',
    () => Object.assign(setup.x.trouble, { answers: 'elsewhere' }),
    'X returned a reply to a different post; check the conversation',
  ],
])('a reply fails with a reason when %s', async (_, prepare, message) => {
  prepare();
  await expect(reply(posts[1])).rejects.toThrow(message);
});

// A 429 is a clear refusal, so nothing was published. After a 503 the reply may exist, so
// `isRefused` must stay false.
test.each([
  [429, { code: 'rate-limited', isRefused: true }],
  [503, { code: 'unconfirmed', isRefused: false }],
])('after status %i the error of a reply is %o', async (refuses, what) => {
  setup.x.trouble.refuses = refuses;
  await expect(reply(posts[1])).rejects.toMatchObject(what);
});

// The numbers decide, not the words: 226 is a suspicion of automation, 131 an internal error that
// leaves the outcome open, and 187 a duplicate that was surely refused.
test.each([
  [226, 'Esta solicitud parece automatizada.', { code: 'suspected', isRefused: true }],
  [131, 'Error interno.', { code: 'unconfirmed', isRefused: false }],
  [187, 'El estado está duplicado.', { code: 'refused', isRefused: true }],
])('error %i of X is understood in any language', async (code, message, what) => {
  // The status is 200 on purpose: X can report an error in the body of a successful response.
  // `confirmTweet` needs nothing but these two methods.
  const answer = { status: () => 200, json: async () => ({ errors: [{ code, message }] }) };
  await expect(confirmTweet(answer)).rejects.toMatchObject(what);
});

test('a check before the reply sees the posts, also on a slow page', async () => {
  const { page } = setup;
  await drawLate(page, '[data-testid="primaryColumn"]');
  const look = async () => {
    expect(await site.readTweets(page)).toHaveLength(posts.length);
  };
  // The last argument is a check that runs before the reply is sent. It must find the four posts
  // even though the column is drawn late.
  await site.executeReply(page, address(posts[0]), outgoing(), look);
  expect(written()).toHaveLength(1);
});

test("a post is found on the account's profile, also a slow one, and an empty page proves nothing", async () => {
  await post(TEXT);
  await drawLate(setup.page, '[data-testid="primaryColumn"]');
  const sought = { platform: 'twitter', handle: 'ada', text: TEXT, since: 0 } as const;
  expect(await ownPosts.findOwnPost(setup.page, sought)).toMatchObject({
    postUrl: address(setup.x.by('ada')[0]),
  });
  // With the post removed, a profile that loads properly allows the answer `not-there`. The blank
  // profile below gives no such proof, so the answer changes to `cannot-tell`.
  setup.x.posts.length = 0;
  expect(await ownPosts.findOwnPost(setup.page, sought)).toBe('not-there');
  setup.x.trouble.blankProfiles = true;
  expect(await ownPosts.findOwnPost(setup.page, sought)).toBe('cannot-tell');
});

test.each<[string, (request: HTTPRequest) => unknown]>([
  ['fails', (request) => request.respond({ status: 500 })],
  ['does not come', () => {}],
])('if the rest of a profile %s, a text may be there all the same', async (_how, answer) => {
  const { x, page } = setup;
  await post(TEXT);
  // Thirty newer posts push the wanted one out of the first part of the profile, so finding it
  // depends on the requests that load the rest.
  for (const place of Array(30).keys()) x.post('ada', `Word ${place}`);
  // Just the requests for further posts get the prepared answer. The others must be continued,
  // because with interception on an unhandled request hangs, which is also how the second row
  // makes its answer stay away.
  const answerAll = (request: HTTPRequest) =>
    request.url().includes('from=') ? answer(request) : request.continue();
  // Attached before interception starts, so that no request is held without anybody to answer it.
  page.on('request', answerAll);
  await page.setRequestInterception(true);
  // The page is shared, so interception left on would stall the tests that follow.
  onTestFinished(async () => {
    page.off('request', answerAll);
    await page.setRequestInterception(false);
  });
  const sought = { platform: 'twitter', handle: 'ada', text: TEXT, since: 0 } as const;
  // The part that did load lacks the text, but `not-there` would be wrong here and could lead to a
  // second post.
  expect(await ownPosts.findOwnPost(page, sought)).toBe('cannot-tell');
});

test('a text that is refused at the last moment is not sent, and is removed from the composer', async () => {
  const refuse = async () => {
    throw new Error('No.');
  };
  // The original error must come through, with a note that the draft was removed.
  await expect(
    site.executeReply(setup.page, address(posts[1]), outgoing('Never mind.', refuse)),
  ).rejects.toMatchObject({ message: 'No.', draftDiscard: { isLeft: false } });
  // A second reply to the same post proves the removal: anything left of `Never mind.` would
  // appear in the stored text.
  await reply(posts[1]);
  expect(written()).toMatchObject([{ text: TEXT }]);
});

test('a text that is too long for the site is not sent', async () => {
  // X counts such characters twice: 71 times two characters are 142, which weigh 284 and exceed
  // the limit of 280, although a plain count would pass.
  const tooLong = '顧客'.repeat(71);
  const release = vi.fn();
  const { page } = setup;
  await expect(site.executeReply(page, address(posts[1]), outgoing(tooLong, release))).rejects.toThrow(
    'Reply submit button not found or disabled',
  );
  await site.openHome(page);
  await expect(site.executePost(page, outgoing(tooLong, release))).rejects.toThrow('It may be too long.');
  // Permission to send is not asked for until the button can be used, so neither attempt gets that
  // far.
  expect(release).not.toHaveBeenCalled();
});

test('a post that could not be sent leaves no draft behind, and the error is reported', async () => {
  setup.x.trouble.loses = 'click';
  await expect(post(TEXT)).rejects.toMatchObject({
    message: 'X did not confirm it.',
    draftDiscard: { isLeft: false },
  });
  setup.x.trouble = {};
  // The composer would bring back an unsent draft, so a clean second post shows that the first
  // text was really discarded.
  await post('Something else.');
  expect(written()).toMatchObject([{ text: 'Something else.' }]);
  setup.x.logOut();
  await expect(post(TEXT)).rejects.toThrow('Not logged in to X');
  // Visitors can see posts too, so the error must be about the login and not about the post.
  await expect(reply(posts[1])).rejects.toMatchObject({ code: 'login_required' });
});

test('only a page that everybody can see, and a login page that stays, show that the login has ended', async () => {
  const look = async () => {
    await setup.page.goto('https://x.com/mila');
    await assertLoggedIn(setup.page, 'twitter');
  };
  await look();
  // The same profile stays visible to visitors, so seeing it without an account is what proves
  // that the login has ended.
  setup.x.logOut();
  await expect(look()).rejects.toMatchObject({ code: 'login_required' });
  // A site that refuses its pages tells nothing.
  setup.x.trouble.tooManyRequests = true;
  // Still logged out, yet no error is expected: a refused page gives no evidence about the login,
  // and treating it as such would report a false end.
  await look();
});

test('a timeline returns the posts of other people, page after page', async () => {
  setup.x.posts.length = 0;
  // Twelve posts, aged 2 to 13 hours, must come back in this order, newest first. Videos and
  // quotes among them do not exclude a post.
  const wanted = setup.x.write(
    Array.from({ length: 12 }, (_, hour) => `- mila, ${hour + 2}h ago, video, quote: Post of ${hour}`).join(
      '\n',
    ),
  );
  // These three are newer than the wanted posts but must be left out: an advertisement, a post
  // passed on by somebody else, and one by the account itself, matched without regard to case.
  setup.x.write(`
- shop, 1h ago, ad: Buy this soap now, it smells like a holiday by the sea.
- nadia, 1h ago, by otto: Passed on by somebody else, for whatever reason it was.
- Ada, 1h ago: Something that the account itself wrote an hour ago.`);
  const tweets = await site.readHomeTimeline(setup.page, '@ADA');
  expect(tweets.map(({ url, text }) => ({ url, text }))).toEqual(
    wanted.map((post) => ({ url: address(post), text: post.text })),
  );
});

test('a search returns the latest posts, or none', async () => {
  const search = (query: string) => site.readSearch(setup.page, site.searchUrl(query), 15);
  // Bea's post contains `money` and mila's answer `talk`. Bea comes first because her post is an
  // hour newer.
  expect(await search('money OR talk')).toMatchObject([
    { id: posts[3].id, author: 'bea', text: posts[3].text },
    { id: posts[2].id, author: 'mila' },
  ]);
  const before = pausedMs();
  expect(await search('unheard-of')).toEqual([]);
  // X says that there are no results, so we do not wait for posts.
  expect(pausedMs() - before).toBeLessThan(15_000);
});

test('an advertisement is not read as a post, whatever it quotes, and a person may be called Ad', async () => {
  // The first written post is the advertisement, so the second is taken as the expected result.
  const [, person] = setup.x.write(`
- soap, 1h ago, ad, quote: Buy this soap now, it smells like a holiday by the sea.
- Ad, 2h ago: I smelled that soap, and it smells like the sea in November.`);
  const found = await site.readSearch(setup.page, site.searchUrl('smells'), 15);
  expect(found).toMatchObject([{ id: person.id, author: 'Ad' }]);
  const { rows } = await readXRows(setup.page);
  // The rows on the page still include the advertisement, marked as promoted. Leaving it out is a
  // later step of the search, and the author name `Ad` must not set that mark.
  expect(rows.map(({ promoted }) => promoted)).toEqual([true, false]);
});

// The path must end with the id, so a photo address gives nothing. The host must match as a whole,
// which rules out x.com as the start of a longer name, while a bare path is accepted.
test.each([
  ['https://x.com/ann/status/123', '123'],
  ['https://www.twitter.com/ann/status/123/?s=20#x', '123'],
  ['/i/web/status/123', '123'],
  ['https://x.com/ann/status/123/photo/1', undefined],
  ['https://x.com.example.org/ann/status/123', undefined],
])('%s has the post id %s', (url, id) => {
  expect(site.statusId(url)).toBe(id);
});

// The value may be percent-encoded and must carry the prefix `u=`. A lone `%` cannot be decoded
// and has to give an empty id instead of an exception.
test.each([
  ['u%3D42', '42'],
  ['u=42', '42'],
  ['42', ''],
  ['%', ''],
])('the cookie %s contains the account id "%s"', (cookie, id) => expect(site.accountId(cookie)).toBe(id));
