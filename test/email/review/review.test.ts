/*
 * Puts e-mails into chosen states in the database and then sends them the requests of the review
 * queue: approve, unapprove, edit, skip, schedule and list. The answers are checked together with
 * the stored rows, because a refused request must also leave its row as it was. The mailbox
 * details are made up, since these tests stop before any delivery.
 */
import { expect, test } from 'vitest';
import type { MailServer } from '../../doubles/mail/mail.ts';
import { senderAt } from '../sending/setup.ts';

/** Nothing is sent here. */
const review = () => senderAt({ host: 'localhost', password: 'x', ports: { smtps: 1 } } as MailServer);

test('each e-mail in a list is approved, or returned with the reason why not', async () => {
  const { ask, db, draft, events, send } = review();
  // Six drafts, one for each letter, named after the state they get below. The last belongs to
  // agent 'other', and the first stays as drafted.
  const [pending, approved, failed, planned, failedPlan, strange] = 'abcdef'
    .split('')
    .map((name) => draft(`${name}@pots.example`, { agentId: name === 'f' ? 'other' : 'a' }).id);
  const sent = send('g@pots.example').id;
  db.setStatus(approved, 'approved');
  db.setStatus(failed, 'failed', { error: 'Login failed' });
  db.setSchedule(planned, '2099-01-01T10:00:00.000Z');
  // The plan comes first and the failure second, so this row is failed but still carries its old
  // time.
  db.setSchedule(failedPlan, '2020-01-01T10:00:00.000Z');
  db.setStatus(failedPlan, 'failed');
  const messageIds = [
    pending,
    ` ${pending}`,
    approved,
    failed,
    planned,
    failedPlan,
    strange,
    sent,
    'none',
    '',
  ];
  // Ten ids give four approved and four skipped. The pending one is given twice, once with a space
  // in front, and counts once; the empty id is dropped without a reason. An e-mail that is already
  // approved counts as approved again.
  expect(await ask('email-approve', { agentId: 'a', messageIds })).toEqual({
    ok: true,
    approved: [pending, approved, failed, failedPlan],
    skipped: [
      { id: planned, reason: 'already scheduled' },
      { id: strange, reason: 'belongs to another agent' },
      { id: sent, reason: 'already sent' },
      { id: 'none', reason: 'not found' },
    ],
  });
  // Approving a failed e-mail also clears its error, or the queue would go on showing a failure
  // that no longer holds.
  expect(db.getMessage(failed)).toMatchObject({ status: 'approved', error: null });
  // Its time is long past, so it would be sent at once.
  expect(db.getMessage(failedPlan)).toMatchObject({ status: 'approved', scheduled_at: null });
  // One event covers the whole list, however many e-mails were approved.
  expect(events).toEqual([['outreach-email-updated', { agentId: 'a', status: 'approved' }]]);

  expect(await ask('email-unapprove', { agentId: 'a', messageIds: [approved, planned, sent] })).toEqual({
    ok: true,
    unapproved: [approved],
    skipped: [
      { id: planned, reason: 'is scheduled' },
      { id: sent, reason: 'is sent' },
    ],
  });
  // With a single id that is skipped nothing is approved, so the request as a whole fails, unlike
  // the mixed list above.
  expect(await ask('email-approve', { agentId: 'a', messageId: sent })).toMatchObject({
    ok: false,
    error: 'No drafts were approved',
  });
  expect(await ask('email-approve', { agentId: 'a', messageIds: [] })).toEqual({
    ok: false,
    error: 'No message ids given',
  });
});

test('an e-mail that was sent, or is being sent, cannot be changed', async () => {
  const { ask, db, draft, send } = review();
  const sending = draft('a@pots.example').id;
  db.setStatus(sending, 'sending');
  for (const messageId of [sending, send('b@pots.example').id]) {
    // The row is kept from before the requests and compared as a whole at the end, so a refusal
    // that still wrote one column would be noticed.
    const before = db.getMessage(messageId);
    const one = { agentId: 'a', messageId };
    expect(await ask('email-update-draft', { ...one, bodyText: 'New' })).toMatchObject({ ok: false });
    expect(await ask('email-update-recipient', { ...one, email: 'c@pots.example' })).toMatchObject({
      ok: false,
    });
    expect(await ask('email-skip', one)).toMatchObject({ ok: false });
    expect(await ask('email-send-now', one)).toEqual({ ok: false, error: `Draft is ${before?.status}` });
    expect(await ask('email-schedule-send', { ...one, whenMs: 0 })).toMatchObject({ ok: false });
    expect(db.getMessage(messageId)).toEqual(before);
  }
});

test('texts and recipients are changed only by their own agent, and not to suppressed addresses', async () => {
  const { ask, db, draft } = review();
  const { id: messageId } = draft('a@pots.example');
  draft('b@pots.example');
  db.addSuppression({ email: 'never@pots.example', reason: 'manual' });
  const one = { agentId: 'a', messageId };
  expect(await ask('email-update-draft', { ...one, subject: 'Cups' })).toEqual({ ok: true });
  expect(db.getMessage(messageId)).toMatchObject({ subject: 'Cups', body_text: 'Hello' });
  // A request with neither a subject nor a text is an error, not a change that succeeds without
  // effect.
  expect(await ask('email-update-draft', one)).toMatchObject({
    error: 'Nothing to update: pass subject and/or bodyText.',
  });
  expect(await ask('email-skip', { ...one, agentId: 'other' })).toEqual({
    ok: false,
    error: 'Draft does not belong to this agent',
  });
  const to = (email: string) => ask('email-update-recipient', { ...one, email });
  // The list is compared without regard to capitals, but the message repeats the address as it was
  // typed.
  expect(await to('Never@pots.example')).toMatchObject({
    error: 'Never@pots.example is on your suppression list (unsubscribed or bounced).',
  });
  expect(await to('b@pots.example')).toMatchObject({
    error: 'b@pots.example already belongs to another prospect in your queue.',
  });
  expect(await to(' New@pots.example')).toEqual({ ok: true, email: 'new@pots.example' });
});

test('the queue shows each e-mail with its footer', async () => {
  const { ask, draft, mailbox } = review();
  const accountId = mailbox();
  const signed = draft('a@pots.example', { accountId }).id;
  const open = draft('b@pots.example', { agentId: 'b' }).id;
  const answer = await ask('get-email-queue', {});
  // No agent was named, so e-mails of both agents come back, the later draft first. The second
  // line of the footer is the name, and it is there with a mailbox as well as without one.
  expect(answer.messages?.map(({ id, footerText }) => [id, footerText.split('\n')[1]])).toEqual([
    [open, 'Ada'],
    [signed, 'Ada'],
  ]);
});
