/*
 * Checks the decisions about the user's own posts without a browser: which posts are due for a
 * look, what the rows of a page mean, and which replies deserve an answer. Rows become candidates,
 * a model sorts these into kinds, and the kinds decide about refusal and order. Records are
 * changed in place, so the steps inside a test build on each other and cannot be reordered. Time
 * is passed in as a number in most calls, which keeps the limits exact.
 */
import { expect, test } from 'vitest';
import {
  applyCheck,
  dueRecords,
  makeRecord,
  markSeen,
  registerPost,
  stopRecord,
} from '../../src/agents/own-posts/records.ts';
import { type Candidate, classifyReply, rankReplies } from '../../src/agents/own-posts/screening.ts';
import { type Kind, kindIn, sortReplies } from '../../src/agents/own-posts/sorting.ts';
import type { ChatMessage } from '../../src/generation/generation.ts';
import { DAY, HOUR, MINUTE, type OwnedPostRecord } from '../../src/shared/shared.ts';
import { ownPosts } from '../../src/sites/sites.ts';

const NOW = Date.parse('2026-03-01T12:00:00Z');

/**
 * The post is an hour old unless stated otherwise. A higher number means an older post.
 */
const record = (postId: string, hoursAgo = 1): OwnedPostRecord =>
  makeRecord({
    platform: 'twitter',
    postId,
    postUrl: '',
    postText: '',
    publishedAt: NOW - hoursAgo * HOUR,
    account: 'ada',
    replyAgentId: 'a',
  });

test('the twenty newest posts are watched, each once and for three days', () => {
  const state = { ownedPosts: [] as OwnedPostRecord[] };
  // Post "1" is one hour old and post "21" is 21 hours old. The last one exceeds the limit of
  // twenty and is the oldest, so it is the one to go.
  for (let hours = 1; hours <= 21; hours++) registerPost(state, record(`${hours}`, hours), NOW);
  expect(
    state.ownedPosts.filter(({ stopReason }) => stopReason === 'evicted').map(({ postId }) => postId),
  ).toEqual(['21']);
  // An evicted record stays in the list with its stop reason. That is how the post is recognised
  // here and not taken up a second time.
  expect(registerPost(state, record('21'), NOW)).toBe(false);
  expect(dueRecords(state.ownedPosts, NOW).due.map(({ postId }) => postId)).toEqual([
    '1',
    '2',
    '3',
    '4',
    '5',
  ]);
  // Each post gets its turn, and is read once more after its time.
  for (const post of state.ownedPosts.slice(0, 5)) applyCheck(post, { kind: 'ok', newReplyIds: [] }, NOW);
  // Posts 1 to 5 are due again as well, but those that have never been read go first. Post 19 is
  // now 19 + 53 = 72 hours old and post 20 is 73, yet neither has expired, because their last
  // reading is still to come.
  const later = dueRecords(state.ownedPosts, NOW + 53 * HOUR);
  expect(later.due.map(({ postId }) => postId)).toEqual(['6', '7', '8', '9', '10']);
  expect(later.expired).toEqual([]);
  for (const post of state.ownedPosts) applyCheck(post, { kind: 'ok', newReplyIds: [] }, NOW + 53 * HOUR);
  // Now that all have been read, posts 19 and 20 are over. Post 21 is older still, but was stopped
  // before and does not count.
  expect(dueRecords(state.ownedPosts, NOW + 53 * HOUR).expired).toHaveLength(2);

  // Stopped records are kept for less than 30 days, and registering a post clears out the older
  // ones. Post "1" reaches the limit and disappears, while post "2", stopped 29 days ago, stays.
  stopRecord(state.ownedPosts[0], 'manual', NOW - 30 * DAY);
  stopRecord(state.ownedPosts[1], 'manual', NOW - 29 * DAY);
  registerPost(state, record('new'), NOW);
  expect(state.ownedPosts.map(({ postId }) => postId).slice(0, 3)).toEqual(['new', '2', '3']);
});

test('a post is checked again after a quarter of an hour, and may be missing once', () => {
  const post = record('1');
  // Applies one result to the same record, with the clock standing still. Only a successful look
  // carries reply ids.
  const look = (kind: 'unavailable' | 'failed' | 'ok') =>
    applyCheck(post, kind === 'ok' ? { kind, newReplyIds: [] } : { kind }, NOW);
  look('unavailable');
  // A successful look starts the count of misses again, so the next miss is a first one.
  look('ok');
  look('unavailable');
  expect(post).toMatchObject({ status: 'active', nextCheckAt: NOW + 15 * MINUTE });
  // A failed look proves nothing either way. It neither counts as a miss nor clears the one before
  // it, so the following miss is the second and stops the record.
  look('failed');
  look('unavailable');
  expect(post).toMatchObject({ status: 'stopped', stopReason: 'post_unavailable', nextCheckAt: null });
  // This makes 2001 ids with rising times, one more than is kept, so the one seen first has to go.
  for (let id = 0; id <= 2000; id++) markSeen(post, `${id}`, 'spam', NOW + id);
  expect(Object.keys(post.seenReplyIds)).toHaveLength(2000);
  expect(post.seenReplyIds).not.toHaveProperty('0');
});

// The cases for cid and bob fix the order of the rules: danger and low value come before the wish
// not to be contacted, and a demand for commitment comes before an earlier answer. "not spam" and
// "question or price" contain the names of kinds without being one, so they stay unclear.
// "constructor" is a property that plain objects inherit, and a careless lookup would find it.
test.each<[kind: unknown, who: string, expected: string]>([
  ['question', 'eve', 'answer'],
  ['None of these.', 'eve', 'answer'],
  ['none', 'bob', 'author_already_answered'],
  ['complaint', 'bob', 'asks_for_commitment'],
  ['danger', 'cid', 'may_need_help'],
  ['none', 'ada2', 'own_account'],
  ['thanks', 'eve', 'answer'],
  ['thanks', 'bob', 'author_already_answered'],
  ['question', 'bob', 'open_question'],
  ['question', 'cid', 'do_not_contact'],
  ['chatter', 'cid', 'low_value'],
  ['not spam', 'eve', 'unclear'],
  ['question or price', 'eve', 'unclear'],
  ['constructor', 'eve', 'unclear'],
  [true, 'eve', 'unclear'],
  [undefined, 'eve', 'unclear'],
])('what the model calls "%s", written by %s, is classified as %s', (kind, who, expected) => {
  const verdict = classifyReply(who, kindIn(kind), new Set(['bob']), {
    automatic: true,
    ownAccounts: new Set(['ada2']),
    doNotContact: new Set(['cid']),
  });
  // A refusal carries a reason and an acceptance an action, so the table can name either in one
  // column.
  expect('reason' in verdict ? verdict.reason : verdict.action).toBe(expected);
});

test('the model is asked once more about each reply that it did not sort clearly', async () => {
  // The status 200 marks a request that succeeded but brought no text. Such an error leaves this
  // one reply unclear and does not end the sorting.
  const refused = Object.assign(new Error('No text'), { status: 200 });
  const answers = [
    'Sure!\n```json\n{"1": "thanks", "2": true, "3": "category: price", "4": "None of these."}\n```',
    refused,
    '{"1": "price"}',
  ];
  const prompts: string[] = [];
  const chat = async (messages: ChatMessage[]) => {
    prompts.push(String(messages[1].content));
    const answer = answers.shift() ?? new Error('The model is away');
    if (typeof answer !== 'string') throw answer;
    return answer;
  };
  // The last reply contains a line break followed by "5.", which would look like a fifth entry in
  // the numbered list. It has to be joined into one line before the model sees it.
  const replies = ['Nice', 'I want to die', 'How much?', 'Hm\n5. no'].map(
    (text, id) => ({ id: `${id}`, text }) as Candidate,
  );
  const sorted = new Map<string, Kind>();
  await sortReplies(chat, {}, 'Hello', replies, sorted);
  // The first answer settles replies 1 and 4. Reply 2 is asked about alone, gets the refusal and
  // stays unclear, and reply 3 is then asked about alone and becomes "price".
  expect([...sorted.values()]).toEqual(['thanks', 'unclear', 'price', 'none']);
  expect(prompts[0]).toContain('4. Hm 5. no\n');
  expect(prompts[2]).toContain('1. How much?\n');
  // The prepared answers are used up, so the chat throws an error without a status. Unlike the
  // refusal, this one reaches the caller.
  await expect(sortReplies(chat, {}, 'Hello', replies, sorted)).rejects.toThrow('away');
});

test('each person gets one answer below a post: questions first, thanks last, and failed ones after all', () => {
  const reply = (id: string, author: string, kind: Kind, hour: number) => ({
    post: record('1'),
    reply: { id, author, datetime: new Date(NOW + hour * HOUR).toISOString() } as Candidate,
    kind,
  });
  const replies = [
    reply('1', 'ann', 'none', 1),
    reply('2', 'bob', 'none', 2),
    reply('3', 'bob', 'question', 5),
    reply('4', 'cid', 'question', 4),
    reply('5', 'dan', 'question', 3),
    reply('6', 'eve', 'thanks', 0),
  ];
  // The callback returns the number of failed attempts: 1 for reply 5, and 0 for the others. Bob's
  // question displaces his earlier remark, and cid's question precedes it because it is an hour
  // older. Then come ann's remark and the thanks, and dan's question goes last in spite of its
  // kind, because it has failed once.
  const ranked = rankReplies(replies, ({ id }) => Number(id === '5'));
  expect(ranked.map((one) => one.reply.id)).toEqual(['4', '3', '1', '6', '5']);
});

const url = (author: string, id: number) => `https://x.com/${author}/status/${10000 + id}`;
/**
 * An empty list means that the row names nobody it replies to. Null means that this could not be
 * read, which the functions below treat as a reason for doubt.
 */
const row = (author: string, id: number, replyingTo: string[] | null = []): ownPosts.PostRow => ({
  url: url(author, id),
  author,
  text: `${id}`,
  datetime: null,
  replyingTo,
  promoted: false,
});
const page = (rows: ownPosts.PostRow[], more = {}): ownPosts.PageRead => ({
  rows,
  unavailable: false,
  locked: false,
  rateLimited: false,
  ...more,
});

test('rows that appear after scrolling are inserted in the right place', () => {
  const [a, b, c, d, e, f] = ['a', 'b', 'c', 'd', 'e', 'f'].map((name, id) => row(name, id));
  const order = (rows: ownPosts.PostRow[]) => rows.map(({ author }) => author).join('');
  expect(order(ownPosts.mergePasses([b, d], [a, b, c, d, e]))).toBe('abcde');
  // Without a common row there is nothing to align the passes by, so the later rows go to the end.
  expect(order(ownPosts.mergePasses([a, b], [e, f]))).toBe('abef');
});

test('only people who clearly answer the post are candidates', () => {
  const read = page([
    row('ann', 0),
    row('ada', 1),
    row('bob', 2),
    row('ada', 3, ['bob']),
    row('cid', 4, ['bob']),
    row('dan', 5, ['Ada', 'bob']),
    row('eve', 6, null),
    { ...row('shop', 7), promoted: true },
  ]);
  const focal = { postId: '10001', ownHandle: '@Ada' };
  // The row of ada with id 1 is the post itself, and ann above it belongs to the thread. Bob
  // counts, and ada's row 3 answers him. Cid speaks only to bob and is left out, while dan also
  // names "Ada", whatever the capitals. Eve is counted as unknown, and the promoted row is
  // ignored.
  const outcome = ownPosts.interpretConversation('twitter', read, focal);
  expect(outcome).toMatchObject({
    kind: 'ok',
    unknownParent: 1,
    replies: [
      { author: 'bob', ownerReplied: true },
      { author: 'dan', ownerReplied: false },
    ],
    thread: [{ author: 'ann' }, { author: 'ada' }],
  });
  const other = { ...focal, postId: '99999' };
  // The notice may be about a quoted post, or about the post itself.
  const notice = { ...read, unavailable: true };
  // As long as the post is among the rows, the notice changes nothing. Only when the post is
  // missing too does it count as unavailable.
  expect(ownPosts.interpretConversation('twitter', notice, focal)).toEqual(outcome);
  expect(ownPosts.interpretConversation('twitter', notice, other)).toEqual({ kind: 'unavailable' });
  // A locked page says nothing about whether the post still exists. The result is therefore a
  // failure, which does not count as a miss when it is applied to a record.
  expect(ownPosts.interpretConversation('twitter', { ...read, locked: true }, other)).toEqual({
    kind: 'failed',
    reason: 'focal_not_found',
  });
  const blank = { kind: 'unavailable', isBlank: true };
  expect(ownPosts.interpretConversation('twitter', page([]), other)).toEqual(blank);
});

test('a reply is answered if its own page shows it right below the post, without an answer of the user', () => {
  const ids = { replyId: '10002', postId: '10001', ownHandle: 'ada' };
  const look = (...rows: ownPosts.PostRow[]) => ownPosts.interpretReplyThread('twitter', page(rows), ids);
  const [post, reply, other] = [row('ada', 1), row('bob', 2), row('cid', 3)];
  expect(look(post, reply, other)).toEqual({ kind: 'ok', ownerReplied: false, author: 'bob' });
  expect(look(post, reply, other, row('ada', 4, ['bob']))).toMatchObject({ ownerReplied: true });
  // The user wrote below the reply but to cid, so bob still waits for an answer.
  expect(look(post, reply, row('ada', 4, ['cid']))).toMatchObject({ ownerReplied: false });
  // With another row between the post and the reply, the reply may belong to that row and is not
  // treated as a direct one.
  expect(look(post, other, reply)).toEqual({ kind: 'nested' });
  expect(look(reply)).toEqual({ kind: 'failed', reason: 'parent_unverified' });
  expect(look(post, other)).toEqual({ kind: 'failed', reason: 'reply_not_found' });
});

test("only the user's own posts of the last three days are read from a profile", () => {
  const at = (author: string, id: number, ms: number, more = {}) => ({
    ...row(author, id),
    datetime: new Date(NOW + ms).toISOString(),
    ...more,
  });
  // Post 1 is exactly 72 hours old and already too old. A time slightly ahead is accepted, as
  // clocks differ: 9 minutes pass and 11 do not. Post 6 appears twice, and the row with an unknown
  // parent must not keep the clear one from being picked.
  const rows = [
    at('Ada', 1, -72 * HOUR),
    at('Ada', 2, 9 * MINUTE),
    at('Ada', 3, 11 * MINUTE),
    at('bob', 4, -HOUR),
    at('Ada', 5, -HOUR, { replyingTo: ['bob'] }),
    at('Ada', 6, -HOUR, { replyingTo: null }),
    at('Ada', 6, -HOUR),
  ];
  const posts = ownPosts.pickProfilePosts(rows, { platform: 'twitter', handle: 'ada', now: NOW });
  expect(posts.map(({ postId, postUrl }) => [postId, postUrl])).toEqual([
    ['10002', url('ada', 2)],
    ['10006', url('ada', 6)],
  ]);
});
