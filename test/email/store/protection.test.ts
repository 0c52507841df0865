/*
 * Checks who may still get e-mails after sending, answers, bounces, holds and suppressions, and
 * how such a stop ends. The tests write to people through campaignIn, then pass incoming mail to
 * commitInboxPage or store a decision with recordReplyDecision. The effect is read from message
 * statuses, replyProtection, isSuppressed and dueScheduled. An answer is tied to its e-mail by the
 * message id in its references, which has the same form as the header that send stores.
 */
import { expect, test } from 'vitest';
import type { EmailStore } from '../../../src/email/store/store.ts';
import { at, campaignIn, MAILBOX, temporaryEmails } from './temporary.ts';

const NOW = '2026-03-02T10:00:00.000Z';
const LATER = '2026-03-05T00:00:00.000Z';

const statusOf = (store: EmailStore, { id }: { id: string }) => store.getMessage(id)?.status;

/** An answer as it is found in a mailbox. */
const answer = (from: string, messageId: string, text = 'Tell me more') => ({
  providerId: `${from} ${messageId} ${text}`,
  from,
  references: messageId ? [`<${messageId}@shop.example>`] : [],
  subject: 'Re: Pots',
  text,
  dsn: [],
  isReport: false,
});

test('an address that got an e-mail is remembered after its person has another one', () => {
  const store = temporaryEmails();
  const { send, draft } = campaignIn(store);
  // The e-mail stays tied to the address it went to, while the person moves on to a new one. Both
  // addresses must therefore lead to the same message. The other person only has a draft, which
  // does not count as an e-mail.
  const { id, prospectId } = send('Bo@pots.example');
  draft('cy@pots.example');
  expect(store.updateProspectEmail(prospectId, ' Bo.Li@Pots.example ')).toEqual({
    ok: true,
    email: 'bo.li@pots.example',
  });
  for (const address of ['bo@pots.example', 'BO.LI@pots.example']) {
    expect(store.anyAgentEmailed(address)).toMatchObject({ id });
  }
  expect(store.anyAgentEmailed('cy@pots.example')).toBeNull();
});

test('if several e-mails were sent to an address, the latest one that arrived counts', () => {
  const store = temporaryEmails();
  at('2026-01-01T10:00:00.000Z');
  campaignIn(store).send('bo@pots.example');
  at(NOW);
  const second = campaignIn(store, 'Others').send('bo@pots.example');
  at(LATER);
  // This is the newest message, but it failed, so the one sent at NOW must win over both this one
  // and the one from January.
  store.setStatus(campaignIn(store, 'Third').draft('bo@pots.example').id, 'failed');
  expect(store.anyAgentEmailed('bo@pots.example')).toMatchObject({ id: second.id, sent_at: NOW });
});

test('a company is recognised by its domain, but not by that of a free mail service', () => {
  const store = temporaryEmails();
  const { send } = campaignIn(store);
  at('2026-01-30T10:00:00.000Z');
  const people = ['old@pots.example', 'bo@pots.example', 'cy@gmail.com'].map((email) => {
    // The first e-mail is sent on 30 January, the other two on 2 February. Seen from 2 March these
    // are 31 and 28 days ago, so a period of 30 days finds one e-mail to the company and 31.9 days
    // finds two.
    if (email.startsWith('bo')) at('2026-02-02T10:00:00.000Z');
    store.upsertProspect({ email, domain: email.split('@')[1] });
    return send(email);
  });
  expect(people).toHaveLength(3);
  at(NOW);
  expect(store.domainSentCount(' HTTPS://www.Pots.example/about', 30)).toBe(1);
  expect(store.domainSentCount('pots.example', 31.9)).toBe(2);
  expect(store.domainSentCount('www.GMail.com', 365)).toBe(0);
  expect(store.domainSentCount('', 365)).toBe(0);
});

test('an answer stops all follow-ups in every campaign, but not a first e-mail of another one', () => {
  const store = temporaryEmails();
  at(NOW);
  const one = campaignIn(store);
  const other = campaignIn(store, 'Others');
  const [box] = [store.saveAccount(MAILBOX)];
  const sent = one.send('bo@pots.example', { accountId: box });
  // Both campaigns find the same person by the address. One follow-up gets planned, one stays a
  // draft, and a third has failed; the answer must turn all three into skipped messages without a
  // planned time.
  const followUps = [one, other].map(({ draft }) => draft('bo@pots.example', { sequenceStep: 1 }));
  const failed = other.draft('bo@pots.example', { sequenceStep: 2 });
  store.setStatus(failed.id, 'failed');
  const first = other.draft('bo@pots.example');
  store.setSchedule(followUps[0].id, NOW);
  const planned = campaignIn(store, 'Third').draft('bo@pots.example');
  store.setSchedule(planned.id, NOW);

  at(LATER);
  // 09:00 at +0100 is 08:00 UTC, the time expected for the protection below, although the page is
  // read two days later.
  const page = [{ ...answer('Bo@Pots.example', sent.id), date: 'Tue, 03 Mar 2026 09:00:00 +0100' }];
  expect(store.commitInboxPage(box, page, { uid: 5 })).toBe(1);
  for (const { id } of [...followUps, failed]) {
    expect(store.getMessage(id)).toMatchObject({
      status: 'skipped',
      scheduled_at: null,
      error: 'Recipient replied. Follow-ups stopped.',
    });
  }
  // First e-mails of other campaigns are not skipped, but even the planned one ends up waiting for
  // review.
  expect([first, planned].map((one) => statusOf(store, one))).toEqual(['pending_review', 'pending_review']);
  // An answer is as old as it says, however late it is read.
  expect(store.replyProtection('bo@pots.example', 'whichever')).toMatchObject({
    kind: 'replied',
    updated_at: '2026-03-03T08:00:00.000Z',
  });
  // Only a hold can be released. An answer is none, so nothing changes and the count is 0.
  expect(store.releaseReplyHold('bo@pots.example')).toBe(0);
  expect(store.funnel('a').replied).toBe(1);

  // The inbox is read again from the beginning.
  expect(store.commitInboxPage(box, page, {})).toBe(0);
  // The position is replaced by the one passed in, even if the page holds nothing new.
  expect(store.getAccount(box)?.inbox_state_json).toBe('{}');
  expect(store.funnel('a').replied).toBe(1);
});

test('people who unsubscribe get nothing, whatever is drafted, planned or stopped', () => {
  const store = temporaryEmails();
  const one = campaignIn(store);
  const box = store.saveAccount(MAILBOX);
  const sent = one.send('bo@pots.example', { accountId: box });
  const drafts = ['Others', 'Third'].map((name) => campaignIn(store, name).draft('BO@pots.example'));
  // One draft is planned and the other is not, because a request to unsubscribe must cancel both.
  store.setSchedule(drafts[1].id, NOW);
  store.commitInboxPage(box, [answer('bo@pots.example', sent.id, 'Please unsubscribe me!')], {});
  expect(drafts.map((draft) => statusOf(store, draft))).toEqual(['cancelled', 'cancelled']);
  // What was already sent keeps its status, since it remains the record of what the person got.
  expect(statusOf(store, sent)).toBe('sent');
  expect(store.isSuppressed(' BO@pots.example')).toMatchObject({
    reason: 'unsubscribed',
    domain: 'pots.example',
    source_message_id: sent.id,
  });
  expect(store.replyProtection('bo@pots.example', one.campaignId)).toMatchObject({
    kind: 'unsubscribed',
    reason: 'This address is on the suppression list.',
    blocked: true,
  });
  // After being removed from the list, the person may get e-mails again, and still counts as having answered.
  store.removeSuppression('bo@pots.example');
  expect(store.replyProtection('bo@pots.example')).toMatchObject({ kind: 'replied' });
  expect(store.funnel('a')).toMatchObject({ unsubscribed: 0, replied: 1 });
  const again = campaignIn(store, 'Fourth').draft('bo@pots.example').id;
  store.setSchedule(again, NOW);
  // The late date makes every planned time due, so only a stop could keep a message back. The new
  // first e-mail passes although the person has answered, and the cancelled drafts do not come
  // back with the removal from the list.
  expect(store.dueScheduled('2100-01-01').map(({ id }) => id)).toEqual([again]);
  // The user can add them again: their answer did ask for no more e-mails.
  store.markReplied('a', sent.prospectId, sent.id, true);
  expect(store.isSuppressed('bo@pots.example')).toMatchObject({ reason: 'unsubscribed' });
});

test('answers are recognised after the mailbox was removed and added again, or the address corrected', () => {
  const store = temporaryEmails();
  const { send, draft } = campaignIn(store);
  at('2026-01-01T10:00:00.000Z');
  const old = store.saveAccount(MAILBOX);
  const sent = send('bo@pots.example', { accountId: old });
  store.deleteAccount(old);
  at(NOW);
  const box = store.saveAccount({ ...MAILBOX, fromEmail: 'ADA@shop.example' });
  // The new account has the same address in another case, so reading begins at the first e-mail
  // sent from it and not at the time it was added. Otherwise answers that came while the mailbox
  // was missing would be lost. The address without history further down begins at NOW.
  expect(store.inboxSince(box)).toBe('2026-01-01T10:00:00.000Z');
  const { to, withId } = store.inboxSentMessages();
  expect(to('bo@pots.example')).toMatchObject([{ id: sent.id }]);
  // The id is found in capitals too, so the case of a reference does not matter.
  expect(withId(`<${sent.id.toUpperCase()}@shop.example>`)).toMatchObject([{ email: 'bo@pots.example' }]);
  expect(store.inboxSince(store.saveAccount({ ...MAILBOX, fromEmail: 'new@shop.example' }))).toBe(NOW);

  store.updateProspectEmail(sent.prospectId, 'bo.li@pots.example');
  const followUp = draft('bo.li@pots.example', { sequenceStep: 1 });
  // The answer comes from the old address, but the e-mail it refers to leads to the person. So the
  // follow-up to the new address is cancelled, and both addresses are suppressed.
  store.commitInboxPage(box, [answer('bo@pots.example', sent.id, 'stop emailing me')], {});
  expect(statusOf(store, followUp)).toBe('cancelled');
  for (const address of ['bo@pots.example', 'bo.li@pots.example']) {
    expect(store.isSuppressed(address)).toMatchObject({ reason: 'unsubscribed' });
  }
});

test('a released person is not stopped again by the same mail when its mailbox is added again', () => {
  const store = temporaryEmails();
  const { send, campaignId } = campaignIn(store);
  const old = store.saveAccount(MAILBOX);
  const sent = send('bo@pots.example', { accountId: old });
  const away = {
    ...answer('bo@pots.example', sent.id),
    autoSubmitted: 'auto-replied',
    messageId: '<1@pots>',
  };
  // An automatic answer only creates a hold in the campaign, which is why the next line can
  // release it.
  expect(store.commitInboxPage(old, [{ ...away, providerId: 'mid:<1@pots>' }], {})).toBe(1);
  expect(store.releaseReplyHold('bo@pots.example', campaignId)).toBe(1);
  store.deleteAccount(old);
  // The same e-mail through Google, where it has another id.
  const box = store.saveAccount(MAILBOX);
  // The account and the provider's id are both new, so the mail can only be recognised by its
  // Message-ID. If it counted as new, the hold that the user released would return.
  expect(store.commitInboxPage(box, [{ ...away, providerId: '18c0ffee' }], {})).toBe(0);
  const next = { ...away, providerId: '18c0fff0', messageId: '<2@pots>' };
  // Another Message-ID is another mail, so the earlier release does not cover it.
  expect(store.commitInboxPage(box, [next], {})).toBe(1);
});

test('a bounced address says nothing about the new one that the user found', () => {
  const store = temporaryEmails();
  const { send, draft } = campaignIn(store);
  const { id, prospectId } = send('bo@pots.example');
  store.updateProspectEmail(prospectId, 'bo.li@pots.example');
  const next = draft('bo.li@pots.example', { sequenceStep: 1 });
  const bounced = { kind: 'bounced', reason: 'No such mailbox', messageId: id, prospectId } as const;
  // The message and the person are the same for both addresses, so the address in the decision has
  // to decide. Only the old one is suppressed, and no message is stopped.
  expect(store.recordReplyDecision({ ...bounced, email: 'bo@pots.example' })).toBe(0);
  expect(statusOf(store, next)).toBe('pending_review');
  expect(store.isSuppressed('bo.li@pots.example')).toBeNull();
  expect(store.isSuppressed('bo@pots.example')).toMatchObject({ reason: 'bounced' });
});

test("a stop that needs the user's decision applies to its campaign until it ends or is released", () => {
  const store = temporaryEmails();
  at(NOW);
  const email = 'bo@pots.example';
  // Without an end, a hold lasts until it is released.
  const hold = (campaignId: string, reason: string, until: string | null = null) =>
    store.recordReplyDecision({ email, campaignId, kind: 'held', reason, until });
  const reasonIn = (campaignId: string) => store.replyProtection(email, campaignId)?.reason;

  hold('one', 'Away', '2026-03-03T00:00:00.000Z');
  hold('one', 'Away for longer', LATER);
  hold('two', 'Look first');
  hold('two', 'Away', LATER);
  // Of two holds with an end, the later end applies in campaign 'one'. In 'two' the hold without
  // an end is not shortened by one that has an end. Campaign 'three' has no hold, because holds do
  // not reach beyond their campaign.
  expect(['one', 'two', 'three'].map(reasonIn)).toEqual(['Away for longer', 'Look first', undefined]);
  at(LATER);
  // The clock now stands exactly at the end of the holds, and they no longer apply: the end itself
  // is not included.
  expect(['one', 'two'].map(reasonIn)).toEqual([undefined, 'Look first']);
  hold('one', 'Away again', '2026-04-01T00:00:00.000Z');
  expect(reasonIn('one')).toBe('Away again');

  store.recordReplyDecision({ email, kind: 'replied', reason: 'Answered' });
  hold('two', 'Later than the answer');
  // An answer applies in every campaign and goes before a hold, even one that is recorded later.
  expect(reasonIn('two')).toBe('Answered');
  hold('', 'Without a campaign');
  expect(reasonIn('three')).toBe('Answered');
  // The hold in 'two' still exists behind the answer, so one is released. Without a campaign there
  // is nothing to release, and the answer is not touched.
  expect([store.releaseReplyHold(' BO@pots.example', 'two'), store.releaseReplyHold(email)]).toEqual([1, 0]);
});

test('a first e-mail shows why it is stopped, but not an answer to another campaign', () => {
  const store = temporaryEmails();
  const { send, draft, campaignId } = campaignIn(store);
  const email = 'bo@pots.example';
  const { id: sent } = send(email);
  const { id: first } = draft(email);
  const { id: followUp } = draft(email, { sequenceStep: 1 });
  store.recordReplyDecision({ email, campaignId, kind: 'held', reason: 'Look first' });
  store.recordReplyDecision({ email, kind: 'replied', reason: 'Answered' });
  // The result is compared by id, so the order of the queue does not matter. For the first e-mail
  // the general answer is left out, and the hold that it would otherwise cover becomes visible.
  const shown = store.listQueue('a').map(({ id, replyProtection }) => [id, replyProtection?.kind]);
  expect(Object.fromEntries(shown)).toEqual({ [sent]: 'replied', [first]: 'held', [followUp]: 'replied' });
});

test('a page of answers is stored completely or not at all', () => {
  const store = temporaryEmails();
  const { send, draft } = campaignIn(store);
  const box = store.saveAccount(MAILBOX);
  const sent = send('bo@pots.example', { accountId: box });
  const next = draft('bo@pots.example', { sequenceStep: 1 });
  // The missing id makes the second mail fail after a valid first one. The work done for the first
  // must then be undone, and the position must not move, or its answer would be passed over at the
  // next reading.
  const broken = { ...answer('bo@pots.example', sent.id), providerId: undefined as unknown as string };
  const page = [answer('bo@pots.example', sent.id), broken];
  expect(() => store.commitInboxPage(box, page, { uid: 9 })).toThrow();
  expect(statusOf(store, next)).toBe('pending_review');
  expect(store.getAccount(box)?.inbox_state_json).toBe('{}');
  // Unrelated mail only updates the position up to which the inbox was read.
  expect(store.commitInboxPage(box, [answer('news@example.com', '')], { uid: 9 })).toBe(0);
  expect(store.getAccount(box)?.inbox_state_json).toBe('{"uid":9}');
});

test('planned e-mails wait while something prevents sending, and are sent afterwards', () => {
  const store = temporaryEmails();
  at('2026-03-01T10:00:00.000Z');
  const { campaignId, draft, send } = campaignIn(store);
  // The step becomes the hour: first e-mails are planned for 00:00 and follow-ups for 01:00 on 2
  // March, all before NOW.
  const scheduled = (email: string, sequenceStep = 0) => {
    const { id } = draft(email, { sequenceStep });
    store.setSchedule(id, `2026-03-02T0${sequenceStep}:00:00.000Z`);
    return id;
  };
  const free = scheduled('free@pots.example');
  const suppressed = scheduled('No@pots.example');
  // A manual entry does not cancel the planned e-mail, unlike a request to unsubscribe that
  // arrives as an answer. It only waits, and is due again once the entry is removed.
  store.addSuppression({ email: 'no@pots.example', reason: 'manual' });
  const held = scheduled('held@pots.example');
  store.recordReplyDecision({ email: 'held@pots.example', campaignId, kind: 'held', reason: 'Look first' });
  send('answered@pots.example');
  store.recordReplyDecision({ email: 'answered@pots.example', kind: 'replied', reason: 'Answered' });
  // Both e-mails to this person are planned after the answer. Only the follow-up is kept back by
  // it, the first e-mail is due.
  const followUp = scheduled('answered@pots.example', 1);
  const first = scheduled('answered@pots.example', 0);
  const due = (now = NOW) => store.dueScheduled(now).map(({ id }) => id);

  // One millisecond before the earliest planned time nothing is due.
  expect(due('2026-03-01T23:59:59.999Z')).toEqual([]);
  // The first e-mails share one planned time, so both sides are sorted and no order among them is
  // promised.
  expect(due().sort()).toEqual([free, first].sort());
  store.removeSuppression('no@pots.example');
  store.releaseReplyHold('held@pots.example', campaignId);
  expect(due().sort()).toEqual([free, first, suppressed, held].sort());
  expect(due()).not.toContain(followUp);

  // A pause leaves the planned times alone: all four messages are due again as soon as the
  // campaign is active.
  store.updateCampaign(campaignId, { status: 'paused' });
  expect(due()).toEqual([]);
  store.updateCampaign(campaignId, { status: 'active' });
  expect(due()).toHaveLength(4);
  store.deleteCampaign(campaignId);
  expect(due()).toEqual([]);
});
