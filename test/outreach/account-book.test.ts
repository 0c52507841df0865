/*
 * Checks the rules by which accounts share one record of what they answered: who may write to a
 * target or person, how many texts count today, and when an account has to rest. A claim is
 * reserved with `take`, turned into an attempt with `recordSending`, whose id then goes to
 * `settle`; the other methods read the result back. Most tests set the time by hand and keep the
 * record in a temporary database. Creating a second book over the same database stands for a
 * restart of the application.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { type Claim, createAccountBook, SITE_RESTS, SUSPECTED } from '../../src/outreach/outreach.ts';
import { DAY, HOUR, WEEK } from '../../src/shared/shared.ts';
import { temporaryFolder, temporaryOutreach } from './temporary.ts';

/**
 * Noon in local time, so the minutes and hours that tests add stay within the same calendar day.
 */
const NOON = new Date(2026, 2, 1, 12).getTime();

/**
 * `open` makes another book with the same database and clock. What it returns can therefore only
 * come from stored data, not from the memory of the first book.
 */
function temporaryBook() {
  const outreach = temporaryOutreach();
  const clock = { now: NOON };
  const open = () => createAccountBook(outreach, () => clock.now);
  return { book: open(), open, clock };
}

/**
 * Each claim gets its own draft id, so two calls of `reply('1')` are rivals for one post. A test
 * that means the same draft has to keep the object.
 */
let drafts = 0;
const reply = (target: string, more: Partial<Claim> = {}): Claim => ({
  site: 'twitter',
  account: '@Shop',
  agentId: 'a',
  draftId: `draft-${drafts++}`,
  kind: 'reply',
  target,
  ...more,
});

test('after a rename, drafts and answers of the account are found under its new name', () => {
  const { book } = temporaryBook();
  const [sent, draft] = [reply('1'), reply('2')];
  // The name has to be known with its id first: the second record with id 5 is what shows that
  // Shop and Shop_Leeds are one account.
  book.recordName('twitter', { id: '5', name: 'Shop' });
  book.recordSending(sent, 'Hello');
  book.take(draft);
  book.recordName('twitter', { id: '5', name: 'Shop_Leeds' });
  expect(book.holderOf(reply('1', { account: 'shop_leeds' }))).toMatchObject({ text: 'Hello' });
  expect(book.accountOf(draft.draftId)).toBe('shop_leeds');
  // Another account may have the same name.
  book.recordName('twitter', { id: '6', name: 'Shop_Leeds' });
  // Account 6 gives up the shared name again. The draft belongs to id 5, so it must not move to
  // Otto.
  book.recordName('twitter', { id: '6', name: 'Otto' });
  expect(book.accountOf(draft.draftId)).toBe('shop_leeds');
});

test('a post is answered once, whichever agent does it, and other accounts are not affected', () => {
  const { book } = temporaryBook();
  const first = reply('1');
  expect(book.take(first)).toBe(true);
  // Taking the same claim again succeeds because its draft already holds the post, so a repeated
  // step does no harm.
  expect(book.take(first)).toBe(true);
  const other = reply('1', { agentId: 'b', account: 'shop' });
  expect(book.take(other)).toBe(false);
  // The post is held by another draft, so no attempt is recorded and there is no id to settle.
  expect(book.recordSending(other, 'Hi')).toBeUndefined();
  // A text that the user sends now takes precedence over a draft that only waits.
  expect(book.holderOf(other, { onlySent: true })).toBeUndefined();
  expect(book.recordSending(first, 'Hello')).toBeGreaterThan(0);
  expect(book.holderOf(other, { onlySent: true })).toMatchObject({ text: 'Hello', stage: 'released' });
  expect(book.take(reply('1', { account: 'home' }))).toBe(true);
  expect(book.take(reply('1', { site: 'threads' }))).toBe(true);
  // It is not known which account this is.
  expect(book.take(reply('1', { account: '' }))).toBe(false);
});

test.each<[string, Partial<Claim>, boolean]>([
  ['the same person within the week', { person: '@Ann', personRest: WEEK }, false],
  ['the same person, where several answers are allowed,', { person: undefined }, true],
  ['somebody else', { person: 'bob', personRest: WEEK }, true],
])('after an answer to ann another one to %s', (_who, more, isFree) => {
  const { book, clock } = temporaryBook();
  book.recordSending(reply('1', { person: 'ann' }), 'Hello');
  expect(book.take(reply('2', more))).toBe(isFree);
  // Exactly one week later the rest is over, so the limit itself is already free.
  clock.now += WEEK;
  expect(book.take(reply('3', more))).toBe(true);
});

test('a target is blocked as long as necessary, and a refused text blocks nothing', () => {
  const { book, clock } = temporaryBook();
  // Each call is a new draft for the same target, so the second post meets the first as a stranger
  // would.
  const post = () => reply('r/saas', { kind: 'post', targetRest: WEEK });
  const id = book.recordSending(post(), 'News') as number;
  expect(book.recordSending(post(), 'More news')).toBeUndefined();
  // The refusal removes the attempt from the daily count and frees the target, since this text was
  // sent without taking a draft first.
  book.settle(id, 'refused', { reason: 'refused' });
  expect(book.sentToday({ site: 'twitter', account: 'shop' }, 'post')).toBe(0);
  expect(book.recordSending(post(), 'More news')).toBeGreaterThan(0);
  clock.now += WEEK;
  expect(book.holderOf(post())).toBeUndefined();
});

test('a draft that the site refused still reserves its post, and keeps its account', () => {
  const { book } = temporaryBook();
  const draft = reply('1');
  book.take(draft);
  // Unlike a text sent directly, this one was taken as a draft before. The refusal ends the
  // attempt but not the reservation, so agent b stays locked out while the same draft may try
  // again.
  book.settle(book.recordSending(draft, 'Hello') as number, 'refused', { reason: 'rate-limited' });
  expect(book.take(reply('1', { agentId: 'b' }))).toBe(false);
  expect(book.accountOf(draft.draftId)).toBe('shop');
  expect(book.recordSending(draft, 'Hello')).toBeGreaterThan(0);
});

test('the daily count includes all sent texts, confirmed or not, by agent and by account', () => {
  const { book, clock } = temporaryBook();
  // One minute before midnight on the day before NOON. This text is sent within the last 24 hours
  // but not today, so it must not count.
  clock.now = new Date(2026, 1, 28, 23, 59).getTime();
  book.recordSending(reply('0'), 'Late');
  clock.now = NOON;
  const ids = ['1', '2', '3'].map(
    (post) => book.recordSending(reply(post, { agentId: post }), 'Hi') as number,
  );
  book.settle(ids[0], 'confirmed');
  book.settle(ids[1], 'unknown');
  // A draft that is only taken is not a sent text. The count stays at 3: one confirmed, one
  // unknown and one still released.
  book.take(reply('4'));
  expect(book.sentToday({ site: 'twitter', account: 'SHOP' }, 'reply')).toBe(3);
  expect(book.sentToday({ agentId: '2' }, 'reply')).toBe(1);
  expect(book.sentToday({ agentId: '2' }, 'post')).toBe(0);
});

test('a text that was being sent when the application ended may exist, with its original words', () => {
  const { book, open } = temporaryBook();
  const claim = reply('1');
  book.take(claim);
  // A reservation alone is no attempt, so there is nothing that could exist on the site yet.
  expect(book.attemptAt(claim.draftId)).toBeUndefined();
  book.recordSending(claim, 'Hello');
  expect(open().attemptAt(claim.draftId)).toMatchObject({ stage: 'unknown', text: 'Hello', at: NOON });
});

test('entries from a time when the clock was a year ahead neither count nor cause a rest until then', () => {
  const { book, open, clock } = temporaryBook();
  const of = { site: 'twitter', account: 'shop' };
  // Both texts are recorded with a time one year ahead. Without a correction they would keep the
  // account resting until then.
  clock.now = NOON + 365 * DAY;
  for (const post of ['1', '2']) book.settle(book.recordSending(reply(post), 'Hi') as number, 'unknown');
  clock.now = NOON;
  const later = open();
  // Once the clock is right again, the two texts are treated as if sent now: they count today, and
  // the rest lasts 6 hours from NOON. One day later both are over.
  expect([later.restOf('twitter', 'shop', ['unseen'])?.until ?? 0, later.sentToday(of, 'reply')]).toEqual([
    NOON + 6 * HOUR,
    2,
  ]);
  clock.now += DAY;
  expect([later.restOf('twitter', 'shop', ['unseen'])?.until ?? 0, later.sentToday(of, 'reply')]).toEqual([
    0, 0,
  ]);
});

test.each([1, 365])(
  'a clock that is %d days behind for one look loses neither counts, people nor rests',
  (days) => {
    const { book, clock, open } = temporaryBook();
    const of = { site: 'twitter', account: 'shop' } as const;
    const ann = reply('1', { person: 'ann', personRest: WEEK });
    book.settle(book.recordSending(ann, 'Hi') as number, 'confirmed');
    const until = book.recordSiteLimit(of);
    clock.now = NOON - days * DAY;
    // This look happens while the clock is behind. It must not discard or rewrite the entries,
    // which now lie in the future; the loop below checks that in the running book and in a new
    // one.
    expect(book.sentToday(of, 'reply')).toBe(1);
    for (const now of [book, open()]) {
      clock.now = NOON + 60_000;
      expect(now.sentToday(of, 'reply')).toBe(1);
      expect(now.holderOf(reply('2', { person: 'ann', personRest: WEEK }))).toBeDefined();
      expect(now.restOf('twitter', 'shop', ['limit'])?.until).toBe(until);
    }
    clock.now = NOON + DAY;
    expect(book.sentToday(of, 'reply')).toBe(0);
  },
);

test('after two texts in a row that did not appear, or that the site did not take, the account rests', () => {
  const { book, clock } = temporaryBook();
  // Each call moves the clock by a minute, which gives the texts a clear order and, unless a
  // target is named, a different post.
  const send = (stage: 'confirmed' | 'unknown' | 'refused', reason?: string, target?: string) => {
    clock.now += 60_000;
    const claim = reply(`${clock.now}`, target ? { target } : {});
    book.settle(book.recordSending(claim, 'Hi') as number, stage, { reason });
  };
  // Only a time above zero is tested, so a rest that has ended must be reported as none and not as
  // a moment in the past.
  const rests = () => (book.restOf('twitter', 'shop', ['unseen'])?.until ?? 0) > 0;
  send('unknown');
  expect(rests()).toBe(false);
  // A confirmed text breaks the row, so the next unknown one is the first again.
  send('confirmed');
  send('unknown');
  expect(rests()).toBe(false);
  // Together with the unknown text before it, this is the second failure in a row. The kinds may
  // be mixed.
  send('refused', SUSPECTED);
  expect(rests()).toBe(true);
  send('confirmed');
  send('refused', 'refused', 'closed');
  send('refused', 'refused', 'closed');
  expect(rests(), 'a single post may be closed').toBe(false);
  // Two refusals at the post `closed` count as one. This one comes from a different post, so the
  // trouble is no longer tied to a single place.
  send('refused', 'refused', 'open');
  expect(rests()).toBe(true);
  expect(book.restOf('twitter', 'home', ['unseen'])?.until ?? 0).toBe(0);
  expect(book.restOf('twitter', '', ['unseen'])?.until ?? 0).toBeGreaterThan(0);
  // One unconfirmed text from each of two accounts is not a reason to pause either.
  const other = reply('other', { account: 'home' });
  book.settle(book.recordSending(other, 'Hi') as number, 'unknown');
  expect(book.restOf('twitter', '', ['unseen'])?.until ?? 0).toBe(0);
  clock.now += 6 * HOUR;
  expect(rests()).toBe(false);
  send('confirmed');
  // A missing post says nothing about the account, so even two of these in a row cause no rest.
  send('refused', 'post-gone');
  send('refused', 'post-gone');
  expect(rests()).toBe(false);
});

test('a limit that one agent meets applies to its account until it is over, also after a restart', () => {
  const { book, open, clock } = temporaryBook();
  // The default opens a new book for each question, so every answer here has also survived a
  // restart.
  const rests = (account: string, site = 'facebook', now = open()) =>
    now.restOf(site, account, ['limit'])?.until ?? 0;
  const until = book.recordSiteLimit({ site: 'facebook', account: 'Ada Lovelace' });
  expect(until).toBe(NOON + SITE_RESTS.facebook);
  // The site shows the full name. Settings may contain part of it, or the name in the address of the profile.
  for (const account of ['ada lovelace', '@Ada', 'Ada L.', 'ada.lovelace.5', '100048213', ''])
    expect(rests(account)).toBe(until);
  // A different surname means a different person, and a limit on one site does not reach another.
  expect([rests('Ada Byron'), rests('Ada', 'threads')]).toEqual([0, 0]);
  book.pauseAutoSending({ site: 'facebook', account: 'ada' });
  expect(rests('ada')).toBe(until);
  clock.now = until;
  expect(rests('ada')).toBe(0);
  // The limit is over, but the calm that began at NOON lasts a full day, so asking for both kinds
  // still finds a rest.
  expect(book.restOf('facebook', 'ada', ['limit', 'calm'])?.until).toBe(NOON + DAY);
});

test('a rest that began while the clock was a year ahead lasts no longer than any other', () => {
  const { book, clock } = temporaryBook();
  clock.now = NOON + 365 * DAY;
  book.recordSiteLimit({ site: 'twitter', account: 'shop' });
  for (const post of ['1', '2']) book.settle(book.recordSending(reply(post), 'Hi') as number, 'unknown');
  clock.now = NOON;
  // Both rests are measured again from the corrected clock and get their usual length, not a year
  // more.
  const until = (why: 'limit' | 'unseen') => book.restOf('twitter', 'shop', [why])?.until;
  expect([until('limit'), until('unseen')]).toEqual([NOON + SITE_RESTS.twitter, NOON + 6 * HOUR]);
});

test('replies that X accounts sent with an earlier version still count', () => {
  const folder = temporaryFolder();
  const db = new DatabaseSync(join(folder, 'outreach.db'));
  // The rows differ in status and owner. Their time is the present, so that the sent ones fall
  // into today.
  db.exec(`
    CREATE TABLE x_reply_reservations (account TEXT, post_id TEXT, handle TEXT, owner TEXT, status TEXT, at INTEGER);
    INSERT INTO x_reply_reservations VALUES
      ('shop', '1', 'ann', 'draft', 'confirmed', ${Date.now()}),
      ('shop', '2', 'bob', 'reply-shop-2', 'attempted', ${Date.now()}),
      ('shop', '3', 'cid', 'reply-shop-3', 'queued', ${Date.now()}),
      ('shop', '4', 'dan', 'other', 'queued', ${Date.now()}),
      ('shop', '5', 'eve', 'other', 'cancelled', ${Date.now()})`);
  db.close();
  const { accountBook } = temporaryOutreach(folder);
  const free = ['1', '2', '3', '4', '5'].filter((post) => accountBook.take(reply(post)));
  // Posts 1 and 2 were sent or attempted and post 4 is held by a waiting draft, so these stay
  // blocked. The queued reply of post 3 and the cancelled one of post 5 are free.
  expect(free).toEqual(['3', '5']);
  expect(accountBook.take(reply('6', { person: 'ann', personRest: WEEK }))).toBe(false);
  expect(accountBook.sentToday({ site: 'twitter', account: 'shop' }, 'reply')).toBe(2);
});

test('a text that is being sent only counts as unconfirmed after the application has ended', () => {
  const outreach = temporaryOutreach();
  const book = createAccountBook(outreach);
  book.recordSending(reply('1'), 'Hi');
  const stage = (of = book) => of.holderOf(reply('1'))?.stage;
  // The next operation opens the file again. The same book must go on seeing its text as being
  // sent; only creating a new book turns it into `unknown`.
  outreach.close(); // as after trouble with the disk
  expect(stage()).toBe('released');
  expect(stage(createAccountBook(outreach))).toBe('unknown');
});

test('answers from before the common record are copied to it once', () => {
  const { book } = temporaryBook();
  const of = { site: 'twitter', account: 'shop', agentId: 'a' };
  const at = new Date(NOON - DAY).toISOString();
  book.adopt(of, () => ({ targets: { 1: at }, people: { ann: at } }));
  // The second copy for the same account and agent is ignored, which is why post 2 is still free
  // below.
  book.adopt(of, () => ({ targets: { 2: at } }));
  expect(book.take(reply('1', { agentId: 'b' }))).toBe(false);
  expect(book.take(reply('3', { agentId: 'b', person: 'Ann', personRest: WEEK }))).toBe(false);
  expect(book.take(reply('2', { agentId: 'b' }))).toBe(true);
  expect(book.sentToday({ site: 'twitter', account: 'shop' }, 'reply')).toBe(0);
});

test('answers are copied to the record again if part of it was lost', () => {
  vi.spyOn(process, 'emitWarning').mockReturnValue();
  const folder = temporaryFolder();
  const file = join(folder, 'outreach.db');
  const before = temporaryOutreach(folder);
  const of = { site: 'twitter', account: 'shop', agentId: 'a' };
  // This uses up the one copy that is allowed, so the later call can only have an effect because
  // the record was lost.
  before.accountBook.adopt(of, () => ({}));
  expect(before.accountBook.take(reply('1'))).toBe(true);
  // Closing comes first so that the content is in the main file, where it is damaged below.
  before.close();
  const db = new DatabaseSync(file);
  const page = db.prepare(`SELECT rootpage FROM sqlite_master WHERE name = 'account_book'`).get();
  const { page_size: size } = db.prepare('PRAGMA page_size').get() as { page_size: number };
  db.close();
  // SQLite numbers its pages from 1, so page n ends at n times the page size. With pages of 4096
  // bytes, page 5 covers the bytes from 16384 up to 20480.
  const end = Number(page?.rootpage) * size;
  writeFileSync(file, readFileSync(file).fill(0, end - size, end));

  const { accountBook } = temporaryOutreach(folder);
  // The operation that meets the damage still fails. The ones after it work with the repaired
  // file, in which the old answers are missing until they are adopted again.
  expect(() => accountBook.take(reply('2'))).toThrow('malformed');
  accountBook.adopt(of, () => ({ targets: { 1: new Date().toISOString() } }));
  expect(accountBook.take(reply('1', { agentId: 'b' }))).toBe(false);
});
