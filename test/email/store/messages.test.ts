/*
 * Checks the states of single e-mails and the views built from them. `campaignIn` supplies a
 * campaign with `draft` and `send`, `setStatus` moves an e-mail from state to state, and the tests
 * read the result from the message itself, the review queue, the full queue or the history. The
 * clock set with `at` decides the saved times and the order in the queues, so it has to be moved
 * before the e-mails that should count as later.
 */
import { expect, test } from 'vitest';
import type { EmailQueuePart, EmailStatus } from '../../../src/shared/shared.ts';
import { at, campaignIn, MAILBOX, temporaryEmails } from './temporary.ts';

const WHEN = '2026-03-02T10:00:00.000Z';

test('a person has only one open e-mail for each step', () => {
  const store = temporaryEmails();
  const { draft } = campaignIn(store);
  const first = draft('bo@pots.example');
  for (const status of ['pending_review', 'approved', 'sending'] as const) {
    store.setStatus(first.id, status);
    expect(() => draft('BO@pots.example')).toThrow('A newer draft of this email');
  }
  // The first e-mail is still in 'sending' here, so these two lines show that another step or
  // another campaign is not blocked by it.
  draft('bo@pots.example', { sequenceStep: 1 });
  campaignIn(store, 'Others').draft('bo@pots.example');
  for (const status of ['sent', 'skipped', 'failed', 'cancelled'] as const) {
    store.setStatus(first.id, status);
    // The new draft is closed at once. If it stayed open, it would block the draft of the next
    // round.
    store.setStatus(draft('bo@pots.example').id, 'skipped');
  }
});

test('a new state keeps what is known about an e-mail, except for its error', () => {
  const store = temporaryEmails();
  const { draft } = campaignIn(store);
  const accountId = store.saveAccount(MAILBOX);
  const { id } = draft('bo@pots.example');
  // The result is the number of e-mails changed, which is why an unknown id gives 0 below instead
  // of an error.
  expect(store.setStatus(id, 'sending', { messageIdHeader: '<1@shop>', accountId })).toBe(1);
  store.setStatus(id, 'failed', { error: 'No route' });
  expect(store.getMessage(id)).toMatchObject({
    message_id_header: '<1@shop>',
    error: 'No route',
    sent_at: null,
  });
  at(WHEN);
  // Only `inReplyToHeader` is passed, so the other header and the account must survive from the
  // call for 'sending', two states earlier.
  store.setStatus(id, 'sent', { inReplyToHeader: '<0@shop>' });
  expect(store.getMessage(id)).toMatchObject({
    message_id_header: '<1@shop>',
    in_reply_to_header: '<0@shop>',
    account_id: accountId,
    error: null,
    sent_at: WHEN,
    updated_at: WHEN,
    email: 'bo@pots.example',
    prospect_name: 'Bo',
  });
  expect([
    store.setStatus('none', 'sent'),
    store.updateDraft('none', {}),
    store.clearSchedule('none'),
  ]).toEqual([0, 0, 0]);
  expect(store.getMessage('none')).toBeNull();
});

test('the planned time can be set and changed, and is removed together with the approval', () => {
  const store = temporaryEmails();
  const { draft } = campaignIn(store);
  const { id } = draft('bo@pots.example');
  store.setStatus(id, 'failed', { error: 'No route' });
  // Planning a time also approves the e-mail, even one that failed, and removes its error.
  store.setSchedule(id, WHEN);
  expect(store.getMessage(id)).toMatchObject({ status: 'approved', scheduled_at: WHEN, error: null });
  expect(store.listScheduled('a')).toMatchObject([
    { id, subject: 'Pots', scheduled_at: WHEN, email: 'bo@pots.example', prospect_name: 'Bo' },
  ]);
  // If an e-mail was only delayed, it keeps its planned time. If it failed, the time is removed with the next
  // approval.
  store.setStatus(id, 'sending');
  store.setStatus(id, 'approved', { error: 'Look first' });
  expect(store.getMessage(id)?.scheduled_at).toBe(WHEN);
  store.setStatus(id, 'failed');
  store.setStatus(id, 'approved');
  expect(store.getMessage(id)?.scheduled_at).toBeNull();
  store.setSchedule(id, WHEN);
  // Without a time the approval goes too, so the user has to look at the e-mail again before it is
  // sent.
  store.setSchedule(id, null);
  expect(store.getMessage(id)).toMatchObject({ status: 'pending_review', scheduled_at: null });
  expect(store.listScheduled('a')).toEqual([]);
});

test('the review queue contains everything that waits for the user, however much was sent since, and counts it', () => {
  const store = temporaryEmails();
  const one = campaignIn(store);
  const other = campaignIn(store, 'Others');
  const whose = { agentId: 'a', campaignId: one.campaignId };
  at('2026-03-01T10:00:00.000Z');
  // State and step are part of the address, so each e-mail goes to a different person and the
  // limit of one open e-mail does not get in the way.
  const make = (status: EmailStatus, sequenceStep = 0) => {
    const { id } = one.draft(`${status}${sequenceStep}@pots.example`, { sequenceStep });
    store.setStatus(id, status);
    return id;
  };
  const [pending, bump, approved, failed] = [
    make('pending_review'),
    make('pending_review', 1),
    make('approved', 1),
    make('failed'),
  ];
  const planned = make('approved');
  store.setSchedule(planned, WHEN);
  for (const status of ['skipped', 'cancelled'] as const) make(status);
  at(WHEN);
  // These are newer than everything above and more than the 200 that `listQueue` returns, so a
  // queue that cut off by date before choosing the state would lose the waiting e-mails.
  for (let i = 0; i < 205; i++) other.send(`p${i}@pots.example`);
  const ids = (part?: EmailQueuePart) => store.reviewQueue(whose, part).map(({ id }) => id);
  // Pending e-mails come before approved and failed ones, and among the pending ones the follow-up
  // comes first. The planned e-mail is missing because it has a part of its own.
  expect(ids()).toEqual([bump, pending, approved, failed]);
  expect(ids('followup')).toEqual([bump, approved]);
  expect(ids('new')).toEqual([pending, failed]);
  expect(ids('planned')).toEqual([planned]);
  expect(store.reviewQueue({ agentId: 'a' }, 'all', 2).map(({ id }) => id)).toEqual([bump, pending]);
  // The four e-mails are counted twice, once by kind (2 new, 2 follow-ups) and once by state (2
  // pending, 1 approved, 1 failed). The planned one is approved too, but counts only as planned.
  const counts = { new: 2, followUps: 2, planned: 1, pending: 2, approved: 1, failed: 1 };
  expect(store.queueCounts(whose)).toEqual(counts);
  expect(store.queueCounts({ agentId: 'b' }).new).toBe(0);
  const overview = store.campaignOverview('a').find(({ id }) => id === one.campaignId);
  expect(overview?.awaiting_review).toBe(4);
  expect([store.toReview('a'), store.toReview('a', other.campaignId)]).toEqual([1, 0]);
  // Here the order is that of creation, unlike in the review queue, where the follow-up goes
  // first.
  expect(store.idsToReview(whose)).toEqual([pending, bump]);
  // The planned e-mail is also approved, but it waits for its time and so is not ready.
  expect(store.readyToSend(whose)).toMatchObject([{ id: approved }]);
  // Other programs see these e-mails before finished ones.
  expect(new Set(store.listQueue('a', null, 5).map(({ id }) => id))).toEqual(
    new Set([pending, bump, approved, failed, planned]),
  );
  expect(store.listQueue('a', ['skipped'])).toHaveLength(1);
});

test('the queue shows the latest 200, with the previous and the next e-mails', () => {
  const store = temporaryEmails();
  const { campaignId, draft, send } = campaignIn(store);
  at('2026-03-01T10:00:00.000Z');
  store.getDb().transaction(() => {
    for (let i = 0; i < 205; i++) draft(`p${i}@pots.example`);
  });
  at(WHEN);
  // Research and score are saved before the send, which must not overwrite them: the queue shows
  // both below.
  store.upsertProspect({ email: 'bo@pots.example', research: { news: 'A new kiln' }, icpScore: 80 });
  const parent = send('bo@pots.example');
  at('2026-03-05T10:00:00.000Z');
  draft('bo@pots.example', { sequenceStep: 1, parentMessageId: parent.id, subject: 'Re: Pots' });
  store.recordReplyDecision({ email: 'bo@pots.example', campaignId, kind: 'held', reason: 'Look first' });
  const queue = store.listQueue('a');
  expect(queue).toHaveLength(200);
  // The follow-up is the newest. It is step 1 of 3, so `nextWaitDays` is the 7 days before step 2,
  // while a first e-mail shows the 3 days before step 1.
  expect(queue[0]).toMatchObject({
    subject: 'Re: Pots',
    to: { email: 'bo@pots.example', name: 'Bo' },
    score: 80,
    research: { news: 'A new kiln' },
    parentSubject: 'Pots',
    parentBody: 'Hello',
    parentSentAt: WHEN,
    totalSteps: 3,
    nextWaitDays: 7,
    replyProtection: { kind: 'held', reason: 'Look first' },
  });
  // This one went to somebody else, so it has no previous e-mail, and the hold on Bo does not show
  // up here.
  expect(queue[2]).toMatchObject({
    research: {},
    parentSubject: null,
    nextWaitDays: 3,
    replyProtection: null,
  });
  expect(store.listQueue('a', ['sent'])).toMatchObject([{ id: parent.id }]);
  expect(store.listQueue('b')).toEqual([]);
  expect(store.listQueue('')).toHaveLength(200);
});

test('only finished e-mails leave the queue, and they stay in the history', () => {
  const store = temporaryEmails();
  const one = campaignIn(store);
  const other = campaignIn(store, 'Others');
  for (const status of ['pending_review', 'approved', 'sending', 'failed', 'cancelled', 'skipped'] as const) {
    store.setStatus(one.draft(`${status}@pots.example`).id, status);
  }
  const sent = other.send('bo@pots.example');
  expect(store.archiveResolved('a', other.campaignId)).toBe(1);
  expect(store.archiveResolved('b')).toBe(0);
  // Failed, cancelled and skipped e-mails are finished, which makes 3. The sent one was archived
  // two lines earlier and is not counted again.
  expect(store.archiveResolved()).toBe(3);
  expect(store.listQueue('a').map(({ status }) => status)).toEqual(['sending', 'approved', 'pending_review']);
  const history = store.listActivity('a', '2026-01-01', '2099-01-01');
  // The six e-mails of the first campaign and the sent one are all here, whether archived or not.
  expect(history).toHaveLength(7);
  expect(history.at(-1)).toMatchObject({
    id: sent.id,
    platform: 'email-outreach',
    handle: 'bo@pots.example',
  });
  expect(store.listActivity('', '2026-01-01', '2099-01-01')).toEqual([]);
});

test('an answer that the user reports stops the follow-ups, even of a person without an address', () => {
  const store = temporaryEmails();
  const { send, draft } = campaignIn(store);
  const { prospectId } = send('bo@pots.example');
  const followUp = draft('bo@pots.example', { sequenceStep: 1 });
  expect(store.markReplied('a', prospectId)).toEqual({ skippedDrafts: 1 });
  expect(store.getMessage(followUp.id)?.error).toBe('Reply confirmed by you. Follow-ups stopped.');
  expect(store.replyProtection('bo@pots.example')?.kind).toBe('replied');

  const first = draft(null);
  // Without an address only `prospectId` shows that both e-mails are for the same person. If it
  // were left out, the second draft would not be tied to the first.
  draft(null, { prospectId: first.prospectId, sequenceStep: 1 });
  // Agent 'b' has no e-mails to this person, so nothing is skipped and the follow-up is still open
  // for the next call.
  expect(store.markReplied('b', first.prospectId)).toEqual({ skippedDrafts: 0 });
  expect(store.markReplied('a', first.prospectId)).toEqual({ skippedDrafts: 1 });
  // Only the follow-up is skipped. The first e-mail was never sent and keeps waiting for the user.
  expect(store.getMessage(first.id)?.status).toBe('pending_review');
});
