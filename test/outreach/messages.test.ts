/*
 * Follows drafts through an outreach database in a temporary folder: written, reviewed, sent or
 * skipped, and finally archived. `insertDraft` returns the id that the other calls need, and
 * `setStatus` moves a draft on, which also decides whether the person may get another draft and
 * what counts as sent today. Most checks compare what the lists return with the single row from
 * `getMessage`, whose columns partly keep their database names.
 */
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { DAY } from '../../src/shared/shared.ts';
import { at, temporaryFolder, temporaryOutreach } from './temporary.ts';

test('an agent has only one open draft per person, and may write another once that is resolved', () => {
  const { insertDraft, setStatus } = temporaryOutreach();
  const first = insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hi' });
  // Handles are compared without the @ and without regard to case, and the database itself refuses
  // the second open draft.
  expect(() => insertDraft({ agentId: 'a', handle: '@ALICE', draft: 'Again' })).toThrow(/UNIQUE/);
  insertDraft({ agentId: 'b', handle: 'alice', draft: 'Hi' });
  // A skipped draft is no longer open, so the same agent may write to this person again.
  setStatus(first, 'skipped');
  expect(insertDraft({ agentId: 'a', handle: 'alice', draft: 'Again' })).toBeGreaterThan(first);
  // An empty text is stored as null, so the column constraint rejects it.
  expect(() => insertDraft({ agentId: 'a', handle: 'bob', draft: '' })).toThrow(/NOT NULL/);
  // The cast gets an unknown status past the type check, to show that the database checks it as
  // well.
  expect(() => setStatus(first, 'lost' as 'sent')).toThrow(/CHECK/);
});

test('the review queue contains everything about a draft and its recipient', () => {
  const { insertDraft, upsertProspect, listMessages, getMessage } = temporaryOutreach();
  at('2026-03-01T10:00:00.000Z');
  const person = { handle: 'Alice', platform: 'instagram-dm', accountKey: '@Shop', agentId: 'a' };
  upsertProspect({ ...person, displayName: 'Alice A.', profile: { bio: 'Potter' }, score: 81, dmOpen: true });
  const crossAgentWarning = { agentId: 'b', agentName: 'B', text: 'Hi', status: 'sent', sentAt: 'then' };
  const id = insertDraft({
    ...person,
    draft: 'Hello',
    actionType: 'dm_reply',
    crossAgentWarning,
    relationshipSnapshot: { latestInboundText: 'Are you open?' },
    sourceTweetUrl: 'https://example.com/post',
  });
  // The whole object is compared, so a new field in the list must be added here too. `sourceUrl`
  // falls back to `sourceTweetUrl` when it is not given, and `prospect` is the parsed profile.
  expect(listMessages('a')).toEqual([
    {
      id,
      agentId: 'a',
      handle: 'alice',
      displayName: 'Alice A.',
      draft: 'Hello',
      finalSentText: null,
      status: 'pending_review',
      lastError: null,
      crossAgentWarning,
      sourceTweetUrl: 'https://example.com/post',
      conversationUrl: null,
      createdAt: '2026-03-01T10:00:00.000Z',
      sentAt: null,
      score: 81,
      reasoning: null,
      dmOpen: true,
      platform: 'instagram-dm',
      accountKey: 'shop',
      actionType: 'dm_reply',
      profileUrl: null,
      relationshipSnapshot: { latestInboundText: 'Are you open?' },
      sourceType: null,
      sourceUrl: 'https://example.com/post',
      sourceContext: null,
      followState: null,
      followedAt: null,
      nextFollowCheckAt: null,
      prospect: { bio: 'Potter' },
    },
  ]);
  // The stored handle contains site, account and agent, so the same person can be kept separately
  // for each of them.
  expect(getMessage(id)).toMatchObject({
    handle: 'alice',
    storage_handle: 'instagram:shop::a::alice',
    accountKey: 'shop',
  });
  expect(getMessage(id + 1)).toBeNull();

  insertDraft({ agentId: 'x', handle: 'bob', draft: 'Hi' });
  // Nothing is known about bob, so his handle serves as his name, and `dmOpen` is null for unknown
  // instead of false.
  expect(listMessages()).toMatchObject([{ displayName: 'bob', dmOpen: null, prospect: {} }, { id }]);
});

test('if the data of a recipient is damaged, the draft is shown without it, and so are all others', () => {
  const folder = temporaryFolder();
  const { insertDraft, upsertProspect, listMessages } = temporaryOutreach(folder);
  for (const handle of ['alice', 'bob']) {
    upsertProspect({ handle, profile: { bio: 'Potter' } });
    insertDraft({ agentId: 'a', handle, draft: 'Hi' });
  }
  // A second connection to the same file damages the JSON of one person, as no function of the
  // outreach would write it.
  const db = new DatabaseSync(join(folder, 'outreach.db'));
  db.exec(`UPDATE prospects SET profile_json = '{"bio' WHERE handle = 'alice'`);
  db.close();
  expect(listMessages('a')).toMatchObject([
    { prospect: { bio: 'Potter' } },
    { handle: 'alice', prospect: {} },
  ]);
});

test('open drafts are shown even if there are many newer resolved messages', () => {
  const { insertDraft, setStatus, listMessages, getDb } = temporaryOutreach();
  const open = insertDraft({ agentId: 'a', handle: 'first', draft: 'Hi' });
  // One transaction for all 205 messages, since otherwise SQLite would commit each write
  // separately, which is slow.
  getDb().transaction(() => {
    for (let i = 0; i < 205; i++) {
      setStatus(insertDraft({ agentId: 'a', handle: `p${i}`, draft: 'Hi' }), 'sent');
    }
  });
  const queue = listMessages('a');
  // 206 messages exist and the list stops at 200. The oldest one is still open, so it takes a
  // place from a newer resolved one.
  expect(queue).toHaveLength(200);
  expect(queue.at(-1)?.id).toBe(open);
  // Keeping open drafts must not disturb the order, newest first.
  expect(queue.map(({ id }) => id)).toEqual(queue.map(({ id }) => id).sort((a, b) => b - a));
  expect(listMessages('a', ['pending_review', 'approved']).map(({ id }) => id)).toEqual([open]);
  // Null stands for all agents. An empty list of statuses means no filter, and the limit of 200
  // does not apply.
  expect(listMessages(null, [])).toHaveLength(206);
});

test('a sent message keeps known facts, and outdated ones are removed', () => {
  const { insertDraft, setStatus, setFollowWait, getMessage, setLastError } = temporaryOutreach();
  at('2026-03-01T10:00:00.000Z');
  const id = insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hi' });
  setFollowWait(id);
  setStatus(id, 'skipped');
  // Skipping leaves the state of the follow wait as it is; only sending changes it to 'sent'.
  expect(getMessage(id)).toMatchObject({ follow_state: 'waiting', last_error: null });
  setStatus(id, 'sent', { finalText: 'Hi there', conversationUrl: 'https://x.com/messages/1' });
  setLastError(id, 'Not confirmed');
  at('2026-03-01T11:00:00.000Z');
  // The second call gives neither text nor address, so the known ones stay. The time of sending
  // moves to the new call, and the outdated error goes.
  expect(setStatus(id, 'sent')).toBe(1);
  expect(getMessage(id)).toMatchObject({
    status: 'sent',
    final_sent_text: 'Hi there',
    conversation_url: 'https://x.com/messages/1',
    sent_at: '2026-03-01T11:00:00.000Z',
    follow_state: 'sent',
    next_follow_check_at: null,
    last_error: null,
  });
  // An unknown id changes no row and gives 0 instead of an error.
  expect(setStatus(id + 1, 'sent')).toBe(0);
});

test('a message that may have been received counts once for its account, until the site refuses it', () => {
  const outreach = temporaryOutreach();
  const { insertDraft, recordSending, recordUnconfirmed, setStatus, accountBook } = outreach;
  const sent = {
    finalText: 'Hi',
    conversationUrl: 'https://x.com/i/chat/1',
    note: 'Who knows',
    account: '@Shop',
  };
  // Counts the messages of one account on one site. Drafts without a platform belong to Twitter,
  // hence the default.
  const today = (account = 'shop', site = 'twitter') => accountBook.sentToday({ site, account }, 'message');
  const [alice, bob, cleo] = ['alice', 'bob', 'cleo'].map((handle) =>
    insertDraft({ agentId: 'a', handle, draft: 'Hi' }),
  );
  // The message counts before its result is known, so a crash during sending cannot lose it. The
  // returned function takes it back once the site has refused.
  const undoSending = recordSending(alice, sent);
  expect(today()).toBe(1);
  undoSending('rate-limited');
  expect(today()).toBe(0);
  // Recorded as being sent and then as sent, this is still one message.
  recordSending(alice, sent);
  setStatus(alice, 'sent', sent);
  // Nobody knows whether bob received his, so it keeps counting: alice and bob make 2.
  recordSending(bob, sent);
  recordUnconfirmed(bob, sent);
  expect([today(), today('home')]).toEqual([2, 0]);
  // Its account is unknown, so it counts for all accounts.
  setStatus(cleo, 'sent');
  expect([today(), today('home')]).toEqual([3, 1]);

  // The draft names its account. The message does not prevent public replies to the same person.
  const on = { platform: 'instagram-dm', accountKey: 'studio', agentId: 'a', draft: 'Hi' };
  setStatus(insertDraft({ ...on, handle: 'alice' }), 'sent', sent);
  expect(today('studio', 'instagram')).toBe(1);
  // Another agent asks for the same person from the same account. A message is already taken by
  // the one just sent, a reply is not.
  const claim = { site: 'instagram', account: 'studio', agentId: 'b', draftId: 'x', person: 'alice' };
  expect(accountBook.holderOf({ ...claim, kind: 'reply' })).toBeUndefined();
  expect(accountBook.holderOf({ ...claim, kind: 'message' })).toMatchObject({
    stage: 'confirmed',
    text: 'Hi',
  });
});

test('a rewritten draft must be reviewed again', () => {
  const { insertDraft, setStatus, replaceDraftContext, updateDraft, getMessage } = temporaryOutreach();
  const id = insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hi' });
  setStatus(id, 'approved');
  // Changing only the text keeps the approval, in contrast to replacing the whole context below.
  expect(updateDraft(id, 'Hello')).toBe(1);
  expect(getMessage(id)).toMatchObject({ status: 'approved', draft: 'Hello' });
  const relationshipSnapshot = { state: 'inbound_only' };
  // The new text answers a different situation, so the earlier approval no longer holds and the
  // draft returns to review.
  replaceDraftContext(id, {
    draft: 'Thanks!',
    actionType: 'dm_reply',
    relationshipSnapshot,
    lastError: 'Wrote',
  });
  expect(getMessage(id)).toMatchObject({
    status: 'pending_review',
    draft: 'Thanks!',
    action_type: 'dm_reply',
    relationship_snapshot: '{"state":"inbound_only"}',
    last_error: 'Wrote',
  });
});

test('the wait for a follow-back is checked after a day, and starts only once', () => {
  const outreach = temporaryOutreach();
  const { insertDraft, setFollowWait, clearFollowWait, listDueFollowBacks, getMessage, setStatus } = outreach;
  const start = Date.parse('2026-03-01T10:00:00.000Z');
  at(start);
  // Twelve drafts are more than the largest number that one call returns, which is ten.
  const ids = Array.from({ length: 12 }, (_, i) =>
    insertDraft({ agentId: 'a', handle: `p${i}`, draft: 'Hi' }),
  );
  for (const id of ids) setFollowWait(id);
  expect(listDueFollowBacks('a')).toEqual([]);
  at(start + DAY);
  // No limit and 0 both give the default of 3, 50 is cut to 10, and -1 is raised to 1.
  expect([undefined, 0, 50, -1].map((limit) => listDueFollowBacks('a', limit).length)).toEqual([3, 3, 10, 1]);
  setStatus(ids[0], 'skipped');
  // A second wait moves the next check to 9 March, so the draft is not due now, but the time of
  // following stays the first one.
  setFollowWait(ids[1], '2026-03-09T10:00:00.000Z');
  clearFollowWait(ids[2]);
  // The first three have dropped out, each for another reason: skipped, postponed and cleared. The
  // fourth is therefore next.
  expect(listDueFollowBacks('a', 1)[0]).toMatchObject({ id: ids[3], handle: 'p3' });
  expect(getMessage(ids[1])?.followed_at).toBe('2026-03-01T10:00:00.000Z');
  expect(getMessage(ids[2])).toMatchObject({ follow_state: 'ready', last_error: null });
});

test('resolved messages leave the queue and stay in the calendar', () => {
  const { insertDraft, setStatus, archiveResolved, listMessages, listActivity, listSentForAnalytics } =
    temporaryOutreach();
  at('2026-03-01T10:00:00.000Z');
  const sent = insertDraft({ agentId: 'a', handle: 'alice', draft: 'Hi' });
  const open = insertDraft({ agentId: 'a', handle: 'bob', draft: 'Hi' });
  setStatus(insertDraft({ agentId: 'b', handle: 'bob', draft: 'Hi' }), 'skipped');
  at('2026-03-05T10:00:00.000Z');
  setStatus(sent, 'sent');
  // With an agent only its own resolved messages are archived. The call without one takes the
  // skipped draft of b, and the third finds nothing left.
  expect(archiveResolved('a')).toBe(1);
  expect(archiveResolved()).toBe(1);
  expect(archiveResolved()).toBe(0);
  expect(listMessages().map(({ id }) => id)).toEqual([open]);

  // Drafted before this range, but sent within it.
  const found = listActivity('a', '2026-03-05T10:00:00.000Z', '2026-03-06T00:00:00.000Z');
  expect(found).toMatchObject([{ id: sent, handle: 'alice', status: 'sent', platform: 'twitter-dm' }]);
  // Sorted by time, not by id: alice's message was sent on 5 March, bob's draft dates from 1
  // March.
  expect(
    listActivity('a', '2026-03-01T00:00:00.000Z', '2026-03-09T00:00:00.000Z').map(({ id }) => id),
  ).toEqual([sent, open]);
  // Without an agent the calendar is empty and does not show everyone's messages.
  expect(listActivity(undefined, '2026-01-01', '2027-01-01')).toEqual([]);
  // The archived message remains available for analytics. Its display name stays null here, with
  // no fallback to the handle.
  expect(listSentForAnalytics()).toMatchObject([{ id: sent, handle: 'alice', display_name: null }]);
});
