/*
 * Checks when the store proposes the next e-mail of a sequence, and to whom. The tests start from
 * one e-mail sent at a fixed moment, move the clock with `dueAfter` and compare the pairs of
 * message id and step index that come back. Within a test the order of lines matters, because the
 * clock and the store keep what earlier lines did. The last test counts e-mails instead.
 */
import { expect, test } from 'vitest';
import { type EmailStatus, HOUR } from '../../../src/shared/shared.ts';
import { at, campaignIn, temporaryEmails } from './temporary.ts';

const SENT = Date.parse('2026-03-01T10:00:00.000Z');

/** Sends an e-mail to somebody. `dueAfter` returns the follow-ups that are due after this many hours. */
function sentTo(email = 'bo@pots.example') {
  const store = temporaryEmails();
  at(SENT);
  const campaign = campaignIn(store);
  const first = campaign.send(email);
  // The hours count from `SENT`, not from the previous call, so a smaller number turns the clock
  // back. The clock then stays there, and later calls on `store` rely on that.
  const dueAfter = (hours: number) => {
    at(SENT + hours * HOUR);
    return store.dueFollowUps('a').map(({ id, next_step_index }) => [id, next_step_index]);
  };
  return { store, ...campaign, first, dueAfter };
}

test('a follow-up is due exactly when its days have passed', () => {
  const { store, first, dueAfter } = sentTo();
  // This is one millisecond short of 72 hours. At 72 hours the 3 days of step 1 are over.
  expect(dueAfter(72 - 1 / HOUR)).toEqual([]);
  expect(dueAfter(72)).toEqual([[first.id, 1]]);
  expect(store.dueFollowUps('a')).toMatchObject([
    {
      email: 'bo@pots.example',
      prospect_name: 'Bo',
      subject: 'Pots',
      next_wait_days: 3,
      next_prompt_hint: 'gentle bump, reference the first email briefly',
    },
  ]);
  expect(store.dueFollowUps('b')).toEqual([]);
  store.archiveResolved();
  expect(store.dueFollowUps('a')).toHaveLength(1);
});

test('a skipped step stays skipped, and the next one comes at its time', () => {
  const { store, first, draft, dueAfter } = sentTo();
  dueAfter(80);
  store.setStatus(draft('bo@pots.example', { sequenceStep: 1, parentMessageId: first.id }).id, 'skipped');
  // Skipping step 1 does not restart the wait. Step 2 waits 7 days after the 3 of step 1, so it is
  // due 72 + 168 = 240 hours after the first e-mail, and not 168 hours after the skip at 80.
  expect(dueAfter(239)).toEqual([]);
  expect(store.sequenceOverview('a').upcoming).toMatchObject([
    { next_step_index: 2, due_date: '2026-03-11' },
  ]);
  expect(dueAfter(240)).toEqual([[first.id, 2]]);
  store.setStatus(draft('bo@pots.example', { sequenceStep: 2, parentMessageId: first.id }).id, 'skipped');
  expect(dueAfter(10_000)).toEqual([]);
});

// Any draft for step 1 blocks a new one, even if it failed or was cancelled.
test.each<EmailStatus>(['pending_review', 'approved', 'sending', 'failed', 'cancelled'])(
  'a follow-up that is %s is not drafted again',
  (status) => {
    const { store, draft, dueAfter } = sentTo();
    store.setStatus(draft('bo@pots.example', { sequenceStep: 1 }).id, status);
    expect(dueAfter(10_000)).toEqual([]);
  },
);

test("people who answered, bounced, unsubscribed or wait for the user's decision get no follow-up", () => {
  const { store, campaignId, first, send, dueAfter } = sentTo();
  const isDue = () => dueAfter(72).length > 0;
  const email = 'BO@pots.example';
  store.addSuppression({ email, reason: 'manual' });
  expect(isDue()).toBe(false);
  store.removeSuppression(email);

  store.recordReplyDecision({ email, campaignId: 'another', kind: 'held', reason: 'Look first' });
  expect(isDue()).toBe(true);
  store.recordReplyDecision({ email, campaignId, kind: 'held', reason: 'Look first' });
  expect(isDue()).toBe(false);
  store.releaseReplyHold(email, campaignId);

  store.updateCampaign(campaignId, { status: 'paused' });
  expect(isDue()).toBe(false);
  expect(store.sequenceOverview('a')).toMatchObject({ upcoming: [], inSequence: 0, nextDue: null });
  store.updateCampaign(campaignId, { status: 'active' });
  expect(isDue()).toBe(true);

  store.addEvent({ type: 'complained', prospectId: first.prospectId });
  expect(isDue()).toBe(false);
  // Cy must be written to at the same moment as Bo, otherwise the 72 hours in `isDue` would not be
  // over for Cy.
  at(SENT);
  send('cy@pots.example');
  expect(isDue()).toBe(true);
  store.replaceSteps(campaignId, [{ waitDays: 0 }]);
  expect(isDue()).toBe(false);
});

test('the overview lists the next 30 and counts the drafts', () => {
  const { store, campaignId, draft, send } = sentTo();
  // The callback runs at once: the 45 people below are these 44 and Bo, who still counts while a
  // draft waits.
  store.getDb().transaction(() => {
    for (let i = 0; i < 44; i++) send(`p${i}@pots.example`);
  });
  draft('bo@pots.example', { sequenceStep: 1 });
  const overview = store.sequenceOverview('a', campaignId);
  expect(overview.upcoming).toHaveLength(30);
  expect(overview).toMatchObject({ pendingFollowUps: 1, inSequence: 45, nextDue: '2026-03-04' });
  expect(store.sequenceOverview('a', 'another').inSequence).toBe(0);
});

test('a step that is added later does not apply to people written to long ago', () => {
  const { store, campaignId, dueAfter } = sentTo();
  store.replaceSteps(campaignId, [{ waitDays: 0 }]);
  dueAfter(300 * 24);
  store.replaceSteps(campaignId, [{ waitDays: 0 }, { waitDays: 3 }]);
  // Step 1 would have been due on day 3, which is 297 days ago by now.
  expect(store.dueFollowUps('a')).toEqual([]);
  expect(store.sequenceOverview('a').inSequence).toBe(0);
});

test('the last e-mail is not sent twice when the one before it is removed and added again', () => {
  const { store, campaignId, first, send, dueAfter } = sentTo();
  const [opening, bump, closing] = ['hello', 'bump', 'last'].map((promptHint) => ({
    promptHint,
    waitDays: 1,
  }));
  store.replaceSteps(campaignId, [opening, closing]);
  dueAfter(30);
  send('bo@pots.example', { sequenceStep: 1, parentMessageId: first.id, stepHint: 'last' });
  store.replaceSteps(campaignId, [opening, bump, closing]);
  // 'last' went out as step 1 but is now step 2. Going by the index alone, step 2 would come next
  // and repeat it. The `stepHint` saved with the e-mail shows that this text was already sent.
  expect(dueAfter(100)).toEqual([]);
  // Two steps may have the same subject.
  store.replaceSteps(campaignId, [opening, closing, closing]);
  // Step 1 is 'last' again, as it was when sent, so the second 'last' is a step of its own and is
  // due.
  expect(dueAfter(100)).toHaveLength(1);
});

test('a follow-up that could not be written is tried again the next day, and counted', () => {
  const { store, first, dueAfter } = sentTo();
  expect(dueAfter(72)).toHaveLength(1);
  // Both calls happen at hour 72, so the delay does not add up: the follow-up returns at 72 + 24 =
  // 96, while `tries` becomes 2.
  for (let tries = 0; tries < 2; tries++) store.putOffFollowUp(first);
  expect(dueAfter(95)).toEqual([]);
  expect(store.sequenceOverview('a').upcoming).toMatchObject([{ tries: 2 }]);
  expect(dueAfter(96)).toHaveLength(1);
});

test('sent e-mails are counted by state, by event and by day', () => {
  const { store, campaignId, first, draft, send } = sentTo();
  store.setStatus(draft('cy@pots.example').id, 'approved');
  // Three answers to one e-mail still give `replied: 1` below.
  for (let i = 0; i < 3; i++) store.addEvent({ type: 'replied', messageId: first.id });
  at(SENT + 24 * HOUR);
  send('bo@pots.example', { sequenceStep: 1 });
  expect(store.funnel('a', campaignId)).toEqual({
    discovered: 2,
    drafted: 3,
    pending: 0,
    approved: 1,
    sent: 2,
    skipped: 0,
    failed: 0,
    opened: 0,
    replied: 1,
    bounced: 0,
    unsubscribed: 0,
    byStatus: { approved: 1, sent: 2 },
  });
  expect(store.funnel('b')).toMatchObject({ drafted: 0, byStatus: {} });
  expect(store.sentActivity('a')).toEqual([
    { day: '2026-03-01', first_touch: 1, follow_ups: 0 },
    { day: '2026-03-02', first_touch: 0, follow_ups: 1 },
  ]);
  at(SENT + 48 * HOUR);
  // The clock is at 10:00 on 3 March, so a window of one day leaves out the e-mail of 1 March.
  expect(store.sentActivity('a', 1)).toMatchObject([{ day: '2026-03-02' }]);
  expect(store.listSentForAnalytics()).toMatchObject([{ id: first.id }, { sequence_step: 1 }]);
  expect(store.listSentForAnalytics('2026-03-02')).toHaveLength(1);
  // The cast gets the unknown type past TypeScript, so that the constraint in the database has to
  // refuse it.
  expect(() => store.addEvent({ type: 'lost' as 'sent' })).toThrow('CHECK');
});
