/*
 * Publishes posts and comments, searches the feed and reads the account in a browser page that
 * shows a LinkedIn double. Before each test the posts are written anew from `POSTS` and the login
 * is repeated, so `posts` holds fresh objects whose ids the tests use for addresses. The helpers
 * `post` and `comment` send through the site code, and `written` asks the double what really
 * arrived. Comparing the two sides shows wrong places and false successes, which a returned result
 * alone would not. The final tests check the handling of addresses and account names.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { linkedin as site } from '../../src/sites/sites.ts';
import { drawLate, hurry } from '../doubles/hurry.ts';
import type { Post } from '../doubles/linkedin/linkedin.ts';
import { PICTURE } from '../doubles/picture.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { openLinkedIn, type Setup } from './linkedin-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * The indented line is a comment on the post above it. It counts as an entry of its own, so
 * `posts[2]` is the third line.
 */
const POSTS = `
- mila-kowalski, 5h ago, 40 likes: How did you find your first customers? Nobody pays so far.
  - otto-brenner, 4h ago: I called ninety people from the public register, and two of them paid.
- bea-ferreira, 6h ago: Did you ask your customers for money at all, or do you wait until they offer it?
`;

let setup: Setup;
let posts: Post[];
beforeAll(async () => {
  setup = await openLinkedIn();
});
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(async () => {
  hurry(setup.page);
  setup.linkedin.trouble = {};
  setup.linkedin.posts.length = 0;
  posts = setup.linkedin.write(POSTS);
  await setup.logIn();
});

const address = ({ id }: Post) => `https://www.linkedin.com/feed/update/urn:li:activity:${id}`;
/**
 * A post has an undefined `parent`, a comment the id of its post, so one list shows both what was
 * written and where.
 */
const written = () => setup.linkedin.by('ada').map(({ text, parent }) => ({ text, parent }));

const TEXT = 'Ask for money first.';
const LONG = 'Ask for money first.\n\nThen build “it” — if anybody pays…\n\n#founders #sales';
const outgoing = (text = TEXT, release = async () => {}) => ({ text, release });
/**
 * `own` names the account whose earlier comment makes the call refuse; a test below relies on
 * this.
 */
const comment = (on: Post, text?: string) =>
  site.executeComment(setup.page, address(on), outgoing(text), { own: 'Ada' });

function picture(): string {
  const file = join(temporaryFolder(), 'picture.png');
  writeFileSync(file, PICTURE);
  return file;
}

/**
 * `executePost` works on the page that is open, so the feed must be opened first, while
 * `executeComment` gets an address.
 */
async function post(text = TEXT, file?: string) {
  await site.openFeed(setup.page);
  return site.executePost(setup.page, outgoing(text), file);
}

test.each([
  ['as usual', {}],
  ['in a shadow root', { shadow: true }],
  ['in an editor that drops text that arrives at once', { takesAtOnce: 3 }],
  ['while a conversation is open on the page', { chat: true }],
])('a post with a picture appears in the feed as it was written, %s', async (_, trouble) => {
  setup.linkedin.trouble = trouble;
  const { postUrl, hasPicture } = await post(LONG, picture());
  // Typographic characters arrive in plain form: curly quotes become straight ones, the dash
  // becomes two hyphens and the ellipsis three dots. Blank lines and hashtags must survive.
  const plain = 'Ask for money first.\n\nThen build "it" -- if anybody pays...\n\n#founders #sales';
  expect(written()).toEqual([{ text: plain, parent: undefined }]);
  const [own] = setup.linkedin.by('ada');
  expect(postUrl).toBe(address(own));
  expect(hasPicture).toBe(true);
  expect(setup.linkedin.pictures.get(own.id)).toEqual(PICTURE);
  // An open conversation has a text field of its own, and this shows that the post did not land
  // there.
  expect(setup.linkedin.letters.all).toEqual([]);
});

test('a comment is published below its post and nowhere else', async () => {
  setup.linkedin.trouble.chat = true;
  await comment(posts[0]);
  await comment(posts[2], 'Both “ways”.');
  expect(written()).toEqual([
    { text: TEXT, parent: posts[0].id },
    { text: 'Both "ways".', parent: posts[2].id },
  ]);
  expect(setup.linkedin.letters.all).toEqual([]);
});

// The preparation and the sending are functions because the table is built before the hooks run,
// when `setup` and `posts` have no values yet. For a comment, text that remains in the box is the
// sign of failure; for a post it is the open composer.
test.each<[string, () => unknown, () => Promise<unknown>, string]>([
  [
    'a lost click on Post',
    () => Object.assign(setup.linkedin.trouble, { loses: 'click' }),
    () => post(),
    'Post not confirmed — composer still open after submit',
  ],
  [
    'a lost click on Comment',
    () => Object.assign(setup.linkedin.trouble, { loses: 'click' }),
    () => comment(posts[0]),
    'Comment not confirmed — text still in box after submit',
  ],
  [
    'a refusal',
    () => Object.assign(setup.linkedin.trouble, { refuses: true }),
    () => comment(posts[0]),
    'Comment not confirmed — text still in box after submit',
  ],
  ['closed comments', () => posts[0].marks.push('limited'), () => comment(posts[0]), 'Comment box not found'],
  ['a lost login', () => setup.linkedin.logOut(), () => post(), 'Not logged in to LinkedIn'],
  ['a lost login', () => setup.linkedin.logOut(), () => comment(posts[0]), 'Not logged in to LinkedIn'],
  [
    'a restriction of the account',
    () => Object.assign(setup.linkedin.trouble, { notice: 'Your account is Temporarily Restricted.' }),
    () => comment(posts[0]),
    'LinkedIn safety stop: Temporarily Restricted',
  ],
])('after %s nothing is published, and the user sees why', async (_, prepare, send, message) => {
  prepare();
  await expect(send()).rejects.toThrow(message);
  expect(written()).toEqual([]);
});

test('a text that is refused at the last moment is not sent, and is removed from the editor', async () => {
  const refuse = outgoing('Never mind.', async () => {
    throw new Error('No.');
  });
  await site.openFeed(setup.page);
  await expect(site.executePost(setup.page, refuse)).rejects.toThrow('No.');
  await expect(site.executeComment(setup.page, address(posts[0]), refuse, { own: 'Ada' })).rejects.toThrow(
    'No.',
  );
  // This looks at the comment page, which was opened last. The list with one empty string shows
  // that the editor is still there and has been cleared, whereas a missing editor would give an
  // empty list.
  const texts = await setup.page.$$eval('.ql-editor', (all) => all.map(({ textContent }) => textContent));
  expect(texts).toEqual(['']);
  expect(written()).toEqual([]);
});

test('a comment that the user wrote by hand is found on a slow page, too', async () => {
  // The text differs from the one that `comment` sends, so an earlier comment by the same account
  // is enough to refuse. As the page is drawn late, the code must wait before it concludes that
  // there is none.
  setup.linkedin.post('ada', 'The first one.', posts[0].id);
  await drawLate(setup.page, 'main');
  await expect(comment(posts[0])).rejects.toMatchObject({ code: 'already-answered' });
  // The empty object is the result for a comment that was found.
  expect(await site.findComment(setup.page, address(posts[0]), 'The first one.', 'Ada')).toEqual({});
});

test('words in the posts of people are not taken for a restriction of the account', async () => {
  setup.linkedin.write(
    '- mila-kowalski, 1h ago: Solving one captcha after the other, with unusual activity.',
  );
  await site.openFeed(setup.page);
  // The post contains two warning phrases, yet by default it must not stop the run. With
  // `everywhere` the same page does give a match, which proves that the words were there to be
  // ignored.
  expect(await site.readRestriction(setup.page)).toBeUndefined();
  expect(await site.readRestriction(setup.page, { everywhere: true })).toBe('captcha');
});

test('a search returns every post once, although the list drops those out of view', async () => {
  setup.linkedin.posts.length = 0;
  const wanted = setup.linkedin.write(
    Array.from(
      { length: 12 },
      (_, hour) => `- mila-kowalski, ${hour + 2}h ago: Customers of hour ${hour}.`,
    ).join('\n'),
  );
  // In this state the posts show no address, so `postId` is empty and `url` null. The content key
  // then consists of the author's slug and the text in lower case; once an id is known, the key is
  // "act:" and that id.
  setup.linkedin.trouble.nameless = true;
  const progress: number[] = [];
  const found = await site.searchPosts(setup.page, 'customers', (count) => progress.push(count));
  expect(found.map(({ text }) => text)).toEqual(wanted.map(({ text }) => text));
  // The last progress count equals the 12 posts, so posts that were dropped from view and drawn
  // again are not counted twice.
  expect(progress.at(-1)).toBe(12);
  expect(found[0]).toEqual({
    text: 'Customers of hour 0.',
    author: 'Mila Kowalski',
    authorSlug: 'mila-kowalski',
    profileUrl: 'https://www.linkedin.com/in/mila-kowalski/',
    postId: '',
    url: null,
    comments: 0,
    contentKey: 'c:mila-kowalski:customers of hour 0.',
  });
  setup.linkedin.trouble.nameless = false;
  const [named] = await site.searchPosts(setup.page, 'customers');
  expect(named).toMatchObject({
    postId: wanted[0].id,
    contentKey: `act:${wanted[0].id}`,
    url: `${address(wanted[0])}/`,
  });
  expect(await site.searchPosts(setup.page, 'unheard-of')).toEqual([]);
  // The other layout must give the same ids in the same order.
  setup.linkedin.trouble.classic = true;
  const classic = await site.searchPosts(setup.page, 'customers');
  expect(classic.map(({ postId }) => postId)).toEqual(wanted.map(({ id }) => id));
});

test.each(['link', 'view', 'nothing'] as const)(
  'a post without an address gets it from its menu if the site shows %s, also far down the list',
  async (copied) => {
    setup.linkedin.posts.length = 0;
    const text = 'Customers are people, and people like to be asked before somebody sells them something.';
    // Nine other posts push the wanted one down the list, and just above it stands the same text
    // by another author. The text alone would pick the wrong post, so the slug has to decide.
    setup.linkedin.write(`
${Array.from({ length: 9 }, (_, hour) => `- otto-brenner, ${hour + 1}h ago: Other customers ${hour}.`).join('\n')}
- otto-brenner, 20h ago: ${text}
- mila-kowalski, 21h ago: ${text}`);
    Object.assign(setup.linkedin.trouble, { nameless: true, copied });
    await site.searchPosts(setup.page, 'customers');
    const link = await site.resolvePermalink(setup.page, { text, authorSlug: 'mila-kowalski' });
    // A missing link becomes an empty string here, so it fails the comparison of ids instead of
    // throwing.
    expect(site.postIdFromUrl(link ?? '')).toBe(setup.linkedin.by('mila-kowalski')[0].id);
    expect(link).not.toContain('?');
  },
);

test('the menu is not needed for a post that has an address or is gone', async () => {
  await site.searchPosts(setup.page, 'customers');
  // An empty slug leaves the author open, while a slug that does not fit gives undefined even
  // though the text matches.
  const find = (text: string, authorSlug = '') => site.resolvePermalink(setup.page, { text, authorSlug });
  expect(await find(posts[0].text)).toBe(address(posts[0]));
  expect(await find(posts[0].text, 'somebody-else')).toBeUndefined();
  expect(await find('Not there.')).toBeUndefined();
  // The site's other layout has no such column, but searches can read it too.
  await setup.page.$eval('[data-testid="lazy-column"]', (list) => list.removeAttribute('data-testid'));
  expect(await find(posts[0].text)).toBe(address(posts[0]));
});

// The id may follow different keywords, be percent-encoded or stand without a keyword, as the 18
// digits in the fifth row do. The digits in a profile address must not count.
test.each([
  ['https://www.linkedin.com/feed/update/urn:li:activity:7280/', '7280'],
  ['https://www.linkedin.com/feed/update/urn%3Ali%3Ashare%3A7281', '7281'],
  ['https://www.linkedin.com/posts/ann_a-few-words-activity-7282-x1Yz', '7282'],
  ['https://www.linkedin.com/posts/ann_words-ugcPost-7283-x1Yz', '7283'],
  ['https://www.linkedin.com/posts/ann_words-728000000000000001-x', '728000000000000001'],
  ['https://www.linkedin.com/in/ann-1234/', ''],
])('%s has the post id "%s"', (url, id) => expect(site.postIdFromUrl(url)).toBe(id));

// One first name is too little to match a longer account name, but word order and an added title
// do not matter. A profile address is compared with the id regardless of case. A bare slug does
// not match if the account has no id.
test.each<[string, Parameters<typeof site.isPerson>[0], boolean]>([
  ['Ada', { name: 'Ada Lovelace, MBA' }, false],
  ['Ada Lovelace', { name: 'Ada Lovelace, MBA' }, true],
  ['Lovelace Ada', { name: 'Ada Lovelace', id: 'ada-l' }, true],
  ['https://linkedin.com/in/Ada-L', { name: 'Ada', id: 'ada-l' }, true],
  ['ada-l', { name: 'Countess of Lovelace' }, false],
  ['ada-l', { name: 'Bob', id: 'bob' }, false],
  ['Ada Lovelace', { name: 'Bob Smith' }, false],
])('"%s" means the account %o: %s', (own, account, is) => expect(site.isPerson(account, own)).toBe(is));

test('the logged-in account is read from the site', async () => {
  await site.openFeed(setup.page);
  expect(await site.readAccount(setup.page)).toEqual({ name: 'Ada', id: 'ada' });
});
