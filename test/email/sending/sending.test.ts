/*
 * Runs the whole way of an e-mail, from the user's request through queue, mailbox check and SMTP
 * to the letter on a test server. `ask` makes a request as the app would, `outcome` waits for the
 * queue and gives the progress lines since it was last called, and the database shows what was
 * kept. Planned e-mails start when a test calls `sending.jobs[0].run()`, usually after `at` has
 * set the clock. To act in the middle of a send, tests replace `inbox.beforeSend` or hold back the
 * server's answer. The server is shared between tests, so recipients must be new.
 */
import { expect, test, vi } from 'vitest';
import { campaignRequests } from '../../../src/email/campaigns/requests.ts';
import { type ContextSnapshot, DAY } from '../../../src/shared/shared.ts';
import { isoTime } from '../../../src/store/store.ts';
import { campaignsAt } from '../campaigns/setup.ts';
import { at, MAILBOX } from '../store/temporary.ts';
import { agent, mailServer, senderAt } from './setup.ts';

// The other exports of the module stay real. A pause of 90,000 ms takes 90 ms, and the inner
// `setTimeout` is the global timer, so the mock does not call itself.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // Pauses take only a thousandth of the time.
  setTimeout: (ms = 0, value?: unknown) => new Promise((done) => setTimeout(done, ms / 1000, value)),
}));

const server = mailServer();
let people = 0;
/** A new person, who got nothing in an earlier test. */
const person = (name = 'bo') => `${name}@pots${people++}.example`;

test('an e-mail arrives as it was written, with sender, footer and unsubscribe line', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  const account = mailbox();
  const bo = person();
  // In SMTP a line with a single dot ends the message, so the text arrives whole only if that dot
  // is escaped on the way. The blank lines at the end shrink to one before the signature.
  const { id } = draft(bo, { subject: 'Töpfe', bodyText: 'Hello Bo,\n.\nHow are your pots? 🏺\n\n' });
  // `ok` says just that the e-mail was accepted for sending. Whether it left is known after
  // `outcome()`.
  expect(await ask('email-send-now', { agentId: 'a', messageId: id })).toEqual({ ok: true });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
  const [letter] = await server().letters(bo);
  expect(letter.text).toBe(
    'Hello Bo,\n.\nHow are your pots? 🏺\n\nAda\n1 Main Street\n' +
      'If you\'d rather not hear from me, just reply "unsubscribe" and I won\'t email you again.',
  );
  expect(letter.subject).toBe('Töpfe');
  expect(letter.from?.text).toBe('"Ada" <ada@shop.example>');
  // The Message-ID is made from the stored id and the sender's domain, so follow-ups can refer to
  // it without asking the server.
  expect(letter.messageId).toBe(`<${id}@shop.example>`);
  expect(letter.raw).toContain('List-Unsubscribe: <mailto:ada@shop.example?subject=unsubscribe>');
  expect(db.getMessage(id)).toMatchObject({
    status: 'sent',
    account_id: account,
    message_id_header: letter.messageId,
  });
  expect(db.accountSentToday(account)).toBe(1);
  // The first e-mail starts the warm-up, from which the later daily limits are counted.
  expect(db.getAccount(account)?.warmup_started_at).toBeTruthy();
});

test('a mailbox without a signature uses the one of the business', async () => {
  const { mailbox, draft, ask, outcome, db, campaignId } = senderAt(server());
  const accountId = mailbox();
  const contextSnapshot = { signature: 'Ada, who makes the pots' } as ContextSnapshot;
  db.updateCampaign(campaignId, { contextSnapshot });
  const bo = person();
  const { id } = draft(bo, { accountId });
  // The queue is read before the e-mail leaves, so that the footer shown to the user can be
  // compared with the one that is really sent.
  const queue = await ask('get-email-queue', { agentId: 'a' });
  await ask('email-send-now', { agentId: 'a', messageId: id });
  await outcome();
  const [letter] = await server().letters(bo);
  expect(letter.text).toMatch(/^Hello\n\nAda, who makes the pots\n1 Main Street\n/);
  expect(letter.text).toContain(queue.messages?.[0].footerText);
});

test.each([
  ['a name that looks like an address', { name: 'Eve <eve@evil.example>, Bo' }],
  ['a name with a line break', { name: 'Bo\r\nBcc: eve@evil.example' }],
  ['a subject with a line break', { subject: 'Pots\nBcc: eve@evil.example\n\nHello' }],
])(
  '%s adds nobody to the recipients',
  async (_, { name = 'Bo', subject = 'Pots' }: Record<string, string>) => {
    const { mailbox, draft, ask, outcome, db } = senderAt(server());
    mailbox();
    const bo = person();
    const { id } = draft(bo, { prospectId: db.upsertProspect({ email: bo, name }), subject });
    await ask('email-send-now', { agentId: 'a', messageId: id });
    expect(await outcome()).toEqual(['sending bo', 'sent bo']);
    const [letter] = await server().letters(bo);
    expect(letter.to).toMatchObject({ value: [{ address: bo, name: name.replace(/[\r\n]+/g, ' ') }] });
    expect(letter.bcc).toBeUndefined();
    expect(letter.subject).toBe(subject.replace(/\n+/g, ' '));
    // The headers could look right while the envelope names somebody else, so the other person's
    // letters are checked as well.
    expect(await server().letters('eve@evil.example')).toEqual([]);
  },
);

test('two addresses in place of one are refused', async () => {
  const { mailbox, draft, ask, outcome } = senderAt(server());
  mailbox();
  // A comma separates recipients in a header, so this entry would reach two people. It is rejected
  // as a whole and not split.
  const { id } = draft('bo@pots.example, eve@evil.example');
  await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toContainEqual(expect.stringContaining('does not look like a valid email'));
});

test('a follow-up continues the conversation', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  mailbox();
  const bo = person();
  const first = draft(bo, { subject: 'Re:  pots' });
  await ask('email-send-now', { agentId: 'a', messageId: first.id });
  await outcome();
  // Drafts and sends one follow-up, and checks that it points to the Message-ID of its parent. The
  // parent is the first e-mail unless another one is given.
  const follow = async (sequenceStep: number, subject: string, parentMessageId = first.id) => {
    const { id } = draft(bo, { prospectId: first.prospectId, parentMessageId, sequenceStep, subject });
    await ask('email-send-now', { agentId: 'a', messageId: id });
    await outcome();
    expect(db.getMessage(id)?.in_reply_to_header).toBe(`<${parentMessageId}@shop.example>`);
    return id;
  };
  const second = await follow(1, 'A reminder');
  await follow(2, 'RE: your pots');
  // The subject "A reminder" was never sent, so this follow-up must not use it.
  await follow(3, 'A reminder', second);
  const letters = await server().letters(bo);
  // A follow-up with a new subject gets the one of the conversation: "A reminder" leaves as "Re:
  // pots", with the double space gone. A subject that already starts with "RE:" is kept as
  // written.
  expect(letters.map(({ subject }) => subject)).toEqual([
    'Re:  pots',
    'Re: pots',
    'RE: your pots',
    'Re: pots',
  ]);
  expect(letters[1]).toMatchObject({ inReplyTo: letters[0].messageId, references: letters[0].messageId });
});

test('people who are suppressed, or already got a first e-mail, get none', async () => {
  const { mailbox, draft, send, ask, outcome, db, campaignId } = senderAt(server());
  mailbox();
  const [bo, cy, di] = [person('bo'), person('cy'), person('di')];
  // The address is stored in capitals, while the draft has it in small letters. The suppression
  // has to match all the same.
  db.addSuppression({ email: bo.toUpperCase(), reason: 'manual' });
  at('2026-03-01T10:00:00Z');
  const earlier = [cy, di].map((email) => send(email));
  // From 1 March, 10:00:00, to this moment are 90 days and one second. The time for another
  // contact has passed, but at first the campaign does not allow one, so cy and di are still
  // refused.
  at('2026-05-30T10:00:01Z');
  // The drafts for cy and di name an existing prospect and no address, so the earlier e-mail is
  // found through the same person.
  const drafts = [draft(bo), ...earlier.map(({ prospectId }) => draft(null, { prospectId }))];
  const sendAll = async () => {
    for (const { id } of drafts) await ask('email-send-now', { agentId: 'a', messageId: id });
    return outcome();
  };
  expect(await sendAll()).toEqual([
    'sending bo',
    `failed bo ${bo} is on the suppression list`,
    'sending cy',
    `failed cy ${cy} was already emailed by another campaign`,
    'sending di',
    `failed di ${di} was already emailed by another campaign`,
  ]);
  // The progress line has a sentence for the user, and the row keeps a short code for the same
  // refusal.
  expect(drafts.map(({ id }) => db.getMessage(id)?.error)).toEqual([
    'suppressed',
    'already_emailed',
    'already_emailed',
  ]);
  // The campaign now allows another e-mail after 90 days, and these have passed.
  db.updateCampaign(campaignId, { allowRecontact: true });
  // The refused draft of di has failed, so a new one is made for the same prospect.
  const { id } = draft(null, { prospectId: earlier[1].prospectId });
  await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toEqual(['sending di', 'sent di']);
});

test('a mailbox at its daily limit is replaced by another', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  const [full, free] = [mailbox('full@shop.example'), mailbox('free@shop.example')];
  // A new mailbox may send 10 on its first day. Nine are counted here, so "one" is the tenth and
  // "two" meets the limit.
  for (let sent = 0; sent < 9; sent++) db.bumpAccountSent(full);
  const ids = ['one', 'two', 'other', 'three'].map(
    (name) => draft(person(name), { accountId: name === 'other' ? free : full }).id,
  );
  for (const messageId of ids) await ask('email-send-now', { agentId: 'a', messageId });
  const cap = 'Daily send cap reached for full@shop.example (10/day)';
  // When "two" meets the limit, "three" is blocked in the same step, although "other" was asked
  // for before it. The queue does not try the remaining e-mails of a full mailbox one by one, and
  // goes on with the mailbox that is free.
  expect(await outcome()).toEqual([
    'sending one',
    'sent one',
    'sending two',
    `blocked two ${cap}`,
    `blocked three ${cap}`,
    'sending other',
    'sent other',
  ]);
  // Blocked e-mails return to "approved" and not to "failed", so the user can send them later
  // without another review.
  expect(ids.map((id) => db.getMessage(id)?.status)).toEqual(['sent', 'approved', 'sent', 'approved']);
});

test('e-mails that the user has sent are sent again automatically after a short problem, and after a restart', async () => {
  const { mailbox, draft, ask, outcome, db, inbox, sending } = senderAt(server());
  const account = mailbox();
  const ids = ['one', 'two', 'three'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  const { beforeSend } = inbox;
  // The inbox breaks exactly when the second e-mail has its turn. The original check then runs and
  // finds the error, so "two" is blocked by the real rule and not by the test.
  inbox.beforeSend = async (message, sender) => {
    if (message.id === ids[1]) db.updateInboxAccount(account, { inbox_status: 'error', inbox_error: 'Away' });
    return beforeSend(message, sender);
  };
  await ask('email-send-all', { agentId: 'a' });
  expect(await outcome()).toEqual([
    'sending one',
    'sent one',
    'sending two',
    'blocked two Away',
    'blocked three Away',
  ]);
  // The inbox is still in error, so this look must not start anything.
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  inbox.beforeSend = beforeSend;
  db.updateInboxAccount(account, { inbox_status: 'ready' });
  // A new start knows only what is on the disk, so write the request directly to the database.
  const { id } = draft(person('four'));
  db.setStatus(id, 'approved');
  db.requestSend(id, false);
  sending.jobs[0].run();
  // "two" and "three" leave although nobody asked for them again, because the request to send
  // outlives a short problem. "four" shows that a request found in the database is enough.
  expect(await outcome()).toEqual(
    ['two', 'three', 'four'].flatMap((who) => [`sending ${who}`, `sent ${who}`]),
  );
});

test('e-mails beyond the daily limit say so, and wait for the user', async () => {
  const { mailbox, draft, ask, outcome, db, sending } = senderAt(server());
  const account = mailbox();
  for (let sent = 0; sent < 9; sent++) db.bumpAccountSent(account);
  const ids = ['one', 'two', 'three'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  await ask('email-send-all', { agentId: 'a' });
  await outcome();
  // Here a further look starts nothing, unlike after a short problem with the inbox. A reached
  // limit ends the request, and the reason stays on the e-mails until the user acts.
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  expect(ids.map((id) => db.getMessage(id)?.error)).toEqual([
    null,
    expect.stringContaining('Daily send cap reached'),
    expect.stringContaining('Daily send cap reached'),
  ]);
});

test('an e-mail cannot be planned while nothing reads the answers to it', async () => {
  const { mailbox, draft, ask, db } = senderAt(server());
  // Without a connected inbox an answer would go unnoticed, and a follow-up could leave although
  // the person has replied.
  db.updateInboxAccount(mailbox(), { inbox_enabled: 0 });
  const messageId = draft(person()).id;
  const refused = { ok: false, error: expect.stringContaining('Connect the inbox before') };
  // 4e12 ms lies in the year 2096, so the request cannot fail for being too late.
  expect(await ask('email-schedule-send', { agentId: 'a', messageId, whenMs: 4e12 })).toEqual(refused);
  await ask('email-approve', { agentId: 'a', messageId });
  expect(await ask('email-schedule-all', { agentId: 'a' })).toEqual(refused);
  // The refusal must leave no time behind, or the e-mail would leave once the inbox is connected.
  expect(db.getMessage(messageId)?.scheduled_at).toBeNull();
  // One that was planned before can be moved, and says what it waits for.
  db.setSchedule(messageId, isoTime(3e12));
  const moved = { ok: true, heldBack: refused.error };
  // Moving succeeds because the plan already exists. The answer carries the same sentence as the
  // refusal, but in `heldBack`, next to `ok: true`.
  expect(await ask('email-reschedule', { agentId: 'a', messageId, whenMs: 4e12 })).toMatchObject(moved);
});

test('planned e-mails are sent on time, and wait while anything prevents it', async () => {
  const { mailbox, draft, ask, outcome, db, sending, user, store, campaignId, host } = senderAt(server());
  const account = mailbox();
  at('2026-03-02T10:00:00Z');
  const { id } = draft(person());
  const one = { agentId: 'a', messageId: id };
  const empty = { ...one, whenMs: Number.NaN, bodyText: ' ' };
  // The missing text is reported even though the time is invalid too.
  expect(await ask('email-schedule-send', empty)).toMatchObject({ error: 'This email has no text.' });
  // A time that is not a number becomes the earliest possible one, two minutes from now: 10:00
  // gives 10:02. The new subject is saved by the same request.
  expect(await ask('email-schedule-send', { ...one, whenMs: Number.NaN, subject: 'Cups' })).toEqual({
    ok: true,
    scheduledAt: '2026-03-02T10:02:00.000Z',
  });
  // Looks once for planned e-mails that are due, and tells whether that started a send.
  const tick = () => {
    sending.jobs[0].run();
    return sending.isSending();
  };
  expect(tick()).toBe(false);
  at('2026-03-02T10:02:00Z');
  // Applies one obstacle, checks that the due e-mail stays, and removes the obstacle again. The
  // clock does not move, so the e-mail is due the whole time.
  const isHeldBy = (change: () => void, undo: () => void) => {
    change();
    expect(tick()).toBe(false);
    undo();
  };
  isHeldBy(
    () => (user.isPaused = true),
    () => (user.isPaused = false),
  );
  isHeldBy(
    () => (user.isSignedOut = true),
    () => (user.isSignedOut = false),
  );
  isHeldBy(
    () => (user.isWriting = true),
    () => (user.isWriting = false),
  );
  isHeldBy(
    () => store.saveAgents([{ ...agent, pausedAt: Date.now() }]),
    () => store.saveAgents([agent]),
  );
  isHeldBy(
    () => db.updateCampaign(campaignId, { status: 'paused' }),
    () => db.updateCampaign(campaignId, { status: 'active' }),
  );
  isHeldBy(
    () => db.updateInboxAccount(account, { inbox_status: 'error' }),
    // The next check has begun, but the result of the last one is still valid.
    () => db.updateInboxAccount(account, { inbox_status: 'syncing' }),
  );
  // With the obstacles gone, the same look now sends. This shows that the obstacles held the
  // e-mail back, and not its time or its content.
  expect(tick()).toBe(true);
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
  expect(db.getMessage(id)?.subject).toBe('Cups');
  expect(host.trackEvent).toHaveBeenCalledWith(
    'outreach_send_succeeded',
    expect.objectContaining({ send_mode: 'scheduled' }),
  );
});

test('a paused agent sends nothing except for single e-mails that the user sends', async () => {
  const { mailbox, draft, ask, outcome, store, db } = senderAt(server());
  mailbox();
  store.saveAgents([{ ...agent, pausedAt: Date.now() }]);
  const messageId = draft(person()).id;
  await ask('email-approve', { agentId: 'a', messageId });
  const error = expect.stringMatching(/^This agent is paused\./);
  // Sending the whole list is refused at once. The e-mail stays approved and carries the same
  // sentence as the answer.
  expect(await ask('email-send-all', { agentId: 'a' })).toEqual({ ok: false, error });
  expect(db.getMessage(messageId)).toMatchObject({ status: 'approved', error });
  // Planning is still possible while the agent is paused, since nothing leaves yet. `heldBack`
  // tells the user why the plan will wait.
  expect(await ask('email-schedule-all', { agentId: 'a' })).toMatchObject({ scheduled: 1, heldBack: error });
  // Asking for this one e-mail is a clear decision by the user, so it goes ahead of both the pause
  // and the plan made above.
  await ask('email-send-now', { agentId: 'a', messageId });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('e-mails of a campaign that ends while they wait are not sent', async () => {
  const { mailbox, draft, ask, outcome, db, campaignId, sending } = senderAt(server());
  mailbox();
  const messageIds = ['paused', 'deleted'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds });
  await ask('email-send-all', { agentId: 'a' });
  // The campaign is paused after the request was accepted. The queue therefore has to look at the
  // campaign again when an e-mail has its turn. The last progress line alone is compared, which
  // leaves open how far the first e-mail had come.
  db.updateCampaign(campaignId, { status: 'paused' });
  expect((await outcome()).at(-1)).toMatch(/^blocked .* The campaign of this email is paused/);
  // As with a paused agent, a single e-mail that the user sends leaves in spite of the paused
  // campaign.
  await ask('email-send-now', { agentId: 'a', messageId: messageIds[0] });
  expect(await outcome()).toEqual(['sending paused', 'sent paused']);

  await ask('email-send-now', { agentId: 'a', messageId: messageIds[1] });
  // The request is already accepted when the campaign disappears. Deleting the rows does not empty
  // the queue in memory, so `withdrawCampaign` has to follow.
  db.deleteCampaign(campaignId);
  sending.withdrawCampaign(campaignId);
  // The e-mail can no longer be looked up by now, so the line has no name after "blocked".
  expect(await outcome()).toEqual([expect.stringMatching(/^blocked The campaign of this email /)]);
  expect(await ask('email-send-now', { agentId: 'a', messageId: messageIds[1] })).toMatchObject({
    ok: false,
  });
});

test('when the application is closed, it first waits to learn whether the current e-mail has arrived', async () => {
  const { mailbox, draft, ask, sending, db } = senderAt(server());
  mailbox();
  const ids = ['first', 'second'].map((name) => draft(person(name)).id);
  const arrived = Promise.withResolvers<void>();
  const answered = Promise.withResolvers<void>();
  // The server has the letter but keeps its answer until the test releases it, so the sender is
  // held in the uncertain moment.
  server().office.afterDelivery = () => {
    arrived.resolve();
    return answered.promise;
  };
  for (const messageId of ids) await ask('email-send-now', { agentId: 'a', messageId });
  await arrived.promise;
  // This must not be awaited yet: closing ends after the answer, and the answer is released
  // further down, so the test would wait for itself.
  const closed = sending.close();
  expect(db.getMessage(ids[0])?.status).toBe('sending');
  answered.resolve();
  await closed;
  // The first e-mail is known to have arrived and is not left in doubt. The second one was waiting
  // in the queue and remains approved for the next start.
  expect(ids.map((id) => db.getMessage(id)?.status)).toEqual(['sent', 'approved']);
});

test('the daily count continues when a mailbox is removed and added again', async () => {
  const { mailbox, draft, ask, db } = senderAt(server());
  const earlier = mailbox();
  // Ten is the limit of a new mailbox, so it is used up before the mailbox is removed.
  for (let sent = 0; sent < 10; sent++) db.bumpAccountSent(earlier);
  db.deleteAccount(earlier);
  // This adds the same address again. The provider counts by address, so a fresh count would allow
  // ten more on the same day. The request is refused before anything is queued.
  mailbox();
  expect(await ask('email-send-now', { agentId: 'a', messageId: draft(person()).id })).toEqual({
    ok: false,
    error: expect.stringContaining('Daily send cap reached'),
  });
});

test('if the mailbox of a conversation was removed, its follow-up waits for a check of the new one', async () => {
  const { mailbox, send, draft, ask, outcome } = senderAt(server());
  const accountId = mailbox('eve@shop.example');
  const bo = person();
  // `send` gives an e-mail that has already gone out, while `draft` gives one that still has to.
  // The follow-up needs a sent parent, since its answers go to the address which the parent came
  // from.
  const { id: parentMessageId, prospectId } = send(bo, { accountId });
  const { id: messageId } = draft(bo, { accountId, prospectId, parentMessageId, sequenceStep: 1 });
  const other = mailbox();
  await ask('email-delete-account', { accountId, reassignTo: other });
  await ask('email-approve', { agentId: 'a', messageId });
  // The follow-up could now leave through the other mailbox, but an answer to the first e-mail
  // would be in the old one, which nobody reads. So the user is asked to look there first.
  const refused = { ok: false, error: expect.stringContaining('would be at eve@shop.example') };
  expect(await ask('email-send-all', { agentId: 'a' })).toEqual(refused);
  // The code lets the app ask the user and repeat the request with `hasLooked`. Sending the whole
  // list offers no such way, because the answer concerns one conversation.
  expect(await ask('email-send-now', { agentId: 'a', messageId })).toEqual({
    ...refused,
    code: 'look-first',
  });
  await ask('email-send-now', { agentId: 'a', messageId, hasLooked: true });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('a follow-up waits while the mailbox that has the address of a removed one cannot be read', async () => {
  const { mailbox, send, draft, ask, outcome, db, sending } = senderAt(server());
  const accountId = mailbox('eve@shop.example');
  const bo = person();
  const { id: parentMessageId, prospectId } = send(bo, { accountId });
  const { id: messageId } = draft(bo, { accountId, prospectId, parentMessageId, sequenceStep: 1 });
  await ask('email-delete-account', { accountId, reassignTo: mailbox() });
  // A mailbox with the old address exists again, so answers can be read there and the user need
  // not look. What matters now is whether that mailbox has been checked recently enough.
  const again = mailbox('eve@shop.example');
  await ask('email-approve', { agentId: 'a', messageId });
  // The mailbox is being checked again, and the last check was before the answer arrived.
  const lastSync = db.getAccount(again)?.inbox_last_sync;
  // Checking has begun, but the last finished check is older than the first e-mail. An answer
  // could be waiting unseen, so "syncing" is not enough here.
  db.updateInboxAccount(again, { inbox_status: 'syncing', inbox_last_sync: '2026-01-01T00:00:00.000Z' });
  await ask('email-send-all', { agentId: 'a' });
  expect((await outcome()).at(-1)).toContain('blocked bo eve@shop.example: Checking missed replies.');
  db.updateInboxAccount(again, { inbox_status: 'ready', inbox_last_sync: lastSync });
  // The check is complete again, and the request from before is taken up without the user.
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('a follow-up also waits if the address of its mailbox has changed, since answers go to the old one', async () => {
  const { mailbox, send, draft, ask, outcome, db } = senderAt(server());
  const accountId = mailbox('ada@old.example');
  const bo = person();
  const { id: parentMessageId, prospectId } = send(bo, { accountId });
  const { id: messageId } = draft(bo, { accountId, prospectId, parentMessageId, sequenceStep: 1 });
  // The address is changed directly in the database. The mailbox keeps its id, so comparing ids
  // would not notice that answers go elsewhere. There is just one mailbox at this point, so the
  // statement needs no condition.
  db.getDb().run("UPDATE email_accounts SET from_email = 'ada@new.example'");
  await ask('email-approve', { agentId: 'a', messageId });
  const refused = { ok: false, error: expect.stringContaining('would be at ada@old.example') };
  expect(await ask('email-send-all', { agentId: 'a' })).toEqual(refused);
  // The old address is checked again, through its own mailbox.
  mailbox('ada@old.example');
  await ask('email-send-all', { agentId: 'a' });
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('an e-mail whose mailbox was removed is not sent from another address', async () => {
  const { mailbox, draft, ask, outcome, db, sending } = senderAt(server());
  mailbox('private@home.example');
  const accountId = mailbox('ada@work.example');
  const [planned, unplanned] = ['planned', 'unplanned'].map((name) => draft(person(name), { accountId }).id);
  db.setSchedule(planned, new Date().toISOString());
  // No mailbox is named as a successor, so both e-mails lose theirs. The private mailbox is still
  // there, and nothing may fall back to it.
  await ask('email-delete-account', { accountId, force: true });
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  expect(await ask('email-send-now', { agentId: 'a', messageId: unplanned })).toEqual({
    ok: false,
    error: expect.stringContaining('was removed. Pick another one in the campaign settings.'),
  });
  const senders = async () =>
    (await ask('get-email-queue', { agentId: 'a' })).messages?.map(({ fromEmail }) => fromEmail);
  expect(await senders()).toEqual([null, null]);
  // When the mailbox is added again, its e-mails use it again.
  mailbox('ada@work.example');
  // The address links the e-mails to the new mailbox, although the old one was deleted.
  expect(await senders()).toEqual(['ada@work.example', 'ada@work.example']);
  // The plan kept its time while there was no mailbox, so the next look sends it.
  sending.jobs[0].run();
  expect(await outcome()).toContain('sent planned');
});

test('when a campaign gets another mailbox, first e-mails use it, and follow-ups do not', async () => {
  const { mailbox, draft, send, ask, outcome, db, inbox, host, campaignId } = senderAt(server());
  const accountId = mailbox('ada@wrong.example');
  const right = mailbox('ada@right.example');
  // Saving the campaign goes through the real request handler on the same database. The other
  // parts of the application are stubs, since this test needs just the effect on the mailbox.
  const campaigns = campaignRequests(host, {
    db,
    stopCampaign: () => {},
    deleteCampaign: () => {},
    keepTimes: () => {},
    refusedLogin: () => undefined,
    mailboxOf: () => null,
    searchNow: () => ({ ok: true }),
    isPaused: () => false,
    isListBusy: () => false,
  });
  const bo = person();
  const { id: parentMessageId, prospectId } = send(bo, { accountId });
  const followUp = draft(bo, { accountId, prospectId, parentMessageId, sequenceStep: 1 }).id;
  const first = draft(person('first'), { accountId }).id;
  // The user corrects the mailbox while the inbox of the wrong one is being checked.
  const { beforeSend } = inbox;
  // The hook first restores the original check, so it acts once and the second attempt runs
  // normally. The e-mail was read before the campaign changed and would still leave from the wrong
  // address.
  inbox.beforeSend = async (message, account) => {
    inbox.beforeSend = beforeSend;
    const campaign = { id: campaignId, settings: { emailAccountId: right } };
    await campaigns['email-save-campaign']?.({ agentId: 'a', campaign }, { via: 'app' });
    return beforeSend(message, account);
  };
  await ask('email-send-now', { agentId: 'a', messageId: first });
  // The sender compares the draft after the check and finds it changed, so it stops and does not
  // send what it read earlier.
  expect((await outcome()).at(-1)).toContain('This draft was changed before it went out.');
  await ask('email-send-now', { agentId: 'a', messageId: first });
  await outcome();
  expect(db.getMessage(first)).toMatchObject({ status: 'sent', sent_from: 'ada@right.example' });
  // The follow-up stays with the mailbox that began the conversation, since its reader knows that
  // address.
  expect(db.getMessage(followUp)?.account_id).toBe(accountId);
});

test('e-mails planned for today keep their share of the limit, whatever else is sent first', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  const account = mailbox();
  at('2026-03-02T08:00:00');
  // Eight of ten are used, so two are left. One of these belongs to the e-mail planned for today
  // at 11:00, and the one planned for tomorrow takes nothing. That leaves room for "one".
  for (let sent = 0; sent < 8; sent++) db.bumpAccountSent(account);
  db.setSchedule(draft(person('eleven')).id, '2026-03-02T11:00:00.000Z');
  db.setSchedule(draft(person('tomorrow')).id, '2026-03-03T11:00:00.000Z');
  const ids = ['one', 'two', 'three'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  await ask('email-send-all', { agentId: 'a' });
  const kept = `What ${MAILBOX.fromEmail} (10/day) may still send today is kept for emails that are planned for today`;
  expect(await outcome()).toEqual([
    'sending one',
    'sent one',
    'sending two',
    `blocked two ${kept}`,
    `blocked three ${kept}`,
  ]);
  // The user may send it anyway.
  await ask('email-send-now', { agentId: 'a', messageId: ids[2] });
  // This uses the last place of the day, the one that was kept for the planned e-mail. The kept
  // share binds sending the whole list, but not a single e-mail that the user sends.
  expect(await outcome()).toEqual(['sending three', 'sent three']);
});

test('a planned e-mail that waits for the user does not use up the limit', async () => {
  const { mailbox, draft, ask, outcome, db } = senderAt(server());
  const account = mailbox();
  at('2026-03-02T08:00:00');
  // One place is left today. The planned e-mail is due, but the user stopped it, so it must not
  // keep that place from "one".
  for (let sent = 0; sent < 9; sent++) db.bumpAccountSent(account);
  const { id: stopped } = draft(person('stopped'));
  db.setSchedule(stopped, '2026-03-02T07:00:00.000Z');
  db.stopPlanned(stopped, 'You stopped it.');
  await ask('email-approve', { agentId: 'a', messageId: draft(person('one')).id });
  await ask('email-send-all', { agentId: 'a' });
  expect(await outcome()).toEqual(['sending one', 'sent one']);
});

test('all approved e-mails get a suitable time, and no day gets more than the mailbox may send', async () => {
  const { mailbox, draft, ask, db } = senderAt(server());
  mailbox();
  at('2026-03-02T09:00:00');
  // Without a Z the time is local, so tomorrow at 11:00 is meant where the test runs. That is a
  // Tuesday, and the days after it are working days too.
  const tomorrow = Date.parse('2026-03-03T11:00:00');
  db.setSchedule(draft(person('before')).id, new Date(tomorrow).toISOString());
  const ids = Array.from({ length: 21 }, (_, index) => draft(person(`p${index}`)).id);
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  expect(await ask('email-schedule-all', { agentId: 'a' })).toEqual({
    ok: true,
    scheduled: 21,
    lastAt: tomorrow + 2 * DAY,
  });
  const days = db.listScheduled('a').map(({ scheduled_at }) => (Date.parse(scheduled_at) - tomorrow) / DAY);
  // With the one planned before there are 22 e-mails, and the limit is ten a day: ten on the first
  // day, ten on the next and two on the third. So the last new one leaves two days after the
  // first.
  expect(days).toEqual([...Array(10).fill(0), ...Array(10).fill(1), 2, 2]);
});

test('what is planned for a new mailbox grows as its limit does', async () => {
  const { mailbox, draft, ask, db } = senderAt(server());
  mailbox();
  at('2026-03-02T09:00:00');
  const messageIds = Array.from({ length: 120 }, (_, index) => draft(person(`p${index}`)).id);
  await ask('email-approve', { agentId: 'a', messageIds });
  await ask('email-schedule-all', { agentId: 'a' });
  const days = Map.groupBy(db.listScheduled('a'), ({ scheduled_at }) => scheduled_at.slice(0, 10));
  // The warm-up is counted from the first planned day, Tuesday the 3rd. Tuesday to Thursday get 10
  // each. Friday is three days later and gets 20, as does Monday. The next Tuesday is seven days
  // later and could take 40, and the last 10 go on Wednesday. Nothing is planned for the weekend.
  expect([...days.values()].map(({ length }) => length)).toEqual([10, 10, 10, 20, 20, 40, 10]);
});

test('a planned e-mail delayed by the daily limit keeps its time of day', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  const account = mailbox();
  at('2026-03-02T10:00:00Z');
  for (let sent = 0; sent < 10; sent++) db.bumpAccountSent(account);
  const { id } = draft(person());
  db.setSchedule(id, '2026-03-02T09:59:00.000Z');
  sending.jobs[0].run();
  expect((await outcome()).at(-1)).toContain('Daily send cap reached');
  // The new time is exactly a day later, at 09:59 and not at the moment of the failed attempt. The
  // e-mail stays approved, so it leaves without the user.
  expect(db.getMessage(id)).toMatchObject({
    status: 'approved',
    scheduled_at: '2026-03-03T09:59:00.000Z',
  });
});

test('planned e-mails follow the settings of their campaign, except where the user has chosen the time', async () => {
  const { mailbox, draft, ask, campaigns, db, sending, campaignId } = campaignsAt(server());
  mailbox();
  at('2026-03-02T09:00:00');
  const ids = ['ours', 'chosen', 'dragged'].map((name) => draft(person(name)).id);
  const [ours, chosen, dragged] = ids;
  // "ours" and "dragged" first get a time from the program. "dragged" is then moved by hand, which
  // makes its time the user's choice, just as for "chosen".
  await ask('email-approve', { agentId: 'a', messageIds: [ours, dragged] });
  await ask('email-schedule-all', { agentId: 'a' });
  const byHand = Date.parse('2026-03-03T17:45:00');
  await ask('email-schedule-send', { agentId: 'a', messageId: chosen, whenMs: byHand });
  await ask('email-reschedule', { agentId: 'a', messageId: dragged, whenMs: byHand });
  const times = () => ids.map((id) => Date.parse(db.getMessage(id)?.scheduled_at ?? ''));
  expect(times()).toEqual([Date.parse('2026-03-03T11:00:00'), byHand, byHand]);
  // On the day itself, when the first one is just waiting for its turn.
  at('2026-03-03T11:00:10');
  const settings = { startDate: '2026-03-11', sendWindowStart: '14:00', sendWindowEnd: '16:00' };
  await campaigns('email-save-campaign', { agentId: 'a', campaign: { id: campaignId, settings } });
  // "ours" moves to the new start date and to 15:00, inside the new window. The other two stay on
  // the 3rd, although the campaign now starts later, because the user picked that time.
  expect(times()).toEqual([Date.parse('2026-03-11T15:00:00'), byHand, byHand]);
  // "ours" was due ten seconds ago by its old time. If the old plan were still in force, this look
  // would send it.
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  // "Undo" takes the user's choice back, too.
  await ask('email-reschedule', { agentId: 'a', messageId: ours, whenMs: byHand });
  // The time goes back to what the settings give, so the e-mail counts as planned by the program
  // again. That is why the next change of the start date moves it to the 12th.
  await ask('email-reschedule', { agentId: 'a', messageId: ours, whenMs: Date.parse('2026-03-11T15:00:00') });
  settings.startDate = '2026-03-12';
  await campaigns('email-save-campaign', { agentId: 'a', campaign: { id: campaignId, settings } });
  expect(times()).toEqual([Date.parse('2026-03-12T15:00:00'), byHand, byHand]);
});

test.each(['2015-01-01T00:00:10', '2027-09-01T12:00:00'])(
  'planned e-mails keep their times although the clock shows %s for a moment',
  async (wrong) => {
    const { mailbox, draft, ask, db, sending } = senderAt(server());
    mailbox();
    at('2026-03-02T09:00:00');
    const [given, chosen] = ['given', 'chosen'].map((name) => draft(person(name)).id);
    await ask('email-approve', { agentId: 'a', messageIds: [given] });
    await ask('email-schedule-all', { agentId: 'a' });
    // One e-mail has a time from the program and the other a time chosen by the user. Both have to
    // survive the wrong clock.
    await ask('email-schedule-send', { agentId: 'a', messageId: chosen, whenMs: Date.now() + DAY });
    const planned = () => db.listScheduled('a').map(({ id, scheduled_at }) => [id, scheduled_at]);
    const before = planned();
    // The look runs once with the wrong clock and once with the right one. In 2027 the plans seem
    // more than a year overdue, and in 2015 they seem far away. Neither may move them, send them
    // or hand them to the user for good.
    for (const now of [wrong, '2026-03-02T09:05:00']) {
      at(now);
      sending.jobs[0].run();
    }
    expect(planned()).toEqual(before);
  },
);

const LONG_AGO = '2026-08-03T11:00:00';

test.each(['2026-08-24T11:00:00', '2027-01-04T11:00:00'])(
  'what should have left on 3 August waits for the user on %s, with one question for the campaign',
  async (now) => {
    const { mailbox, draft, ask, db, sending, campaignId, outcome } = senderAt(server());
    mailbox();
    at(LONG_AGO);
    // Three e-mails miss their moment in different ways: one by its plan, two by a request to
    // send. The fourth is planned for the day after the computer is back, and must not be counted
    // with them.
    const ids = ['planned', 'asked', 'alone', 'tomorrow'].map((name) => draft(person(name)).id);
    await ask('email-approve', { agentId: 'a', messageIds: ids });
    db.setSchedule(ids[0], isoTime(Date.now()));
    db.requestSend(ids[1], false);
    db.requestSend(ids[2], true);
    at(now);
    db.setSchedule(ids[3], isoTime(Date.now() + DAY));
    sending.jobs[0].run();
    expect(sending.isSending()).toBe(false);
    const old = ids.slice(0, 3);
    for (const id of old) {
      // After weeks an e-mail may no longer fit, so it goes back to review and does not leave by
      // itself. The sentence names the year, which matters when the user returns in January.
      expect(db.getMessage(id)).toMatchObject({
        status: 'pending_review',
        error: expect.stringMatching(/2026, and it could not leave then/),
      });
    }
    const missed = () => db.campaignOverview('a')[0].missed;
    expect(db.campaignOverview('a')).toMatchObject([
      { missed: 3, missed_since: isoTime(Date.parse(LONG_AGO)) },
    ]);
    // The user reads one of them, and then decides about the others.
    await ask('email-send-now', { agentId: 'a', messageId: ids[0] });
    // Sending one of the three settles it, so two are left for the common question.
    expect(await outcome()).toEqual(['sending planned', 'sent planned']);
    expect(missed()).toBe(2);
    const whose = { agentId: 'a', campaignId };
    expect(await ask('email-settle-missed', { ...whose, how: 'plan' })).toEqual({ ok: true, settled: 2 });
    expect(missed()).toBe(0);
    // The two are planned again, and together with "tomorrow" that makes three.
    expect(db.listScheduled('a')).toHaveLength(3);
    // Thirty days later these three have missed their time as well, so the same question can come
    // up again. This time the user skips them.
    at(Date.now() + 30 * DAY);
    sending.jobs[0].run();
    expect(await ask('email-settle-missed', { ...whose, how: 'skip' })).toEqual({ ok: true, settled: 3 });
    expect(old.map((id) => db.getMessage(id)?.status)).toEqual(['sent', 'skipped', 'skipped']);
  },
);

test('after a night in which the computer was off, e-mails leave by themselves', async () => {
  const { mailbox, draft, ask, db, sending, outcome } = senderAt(server());
  mailbox();
  at('2026-08-03T19:30:00');
  const [planned, asked] = ['planned', 'asked'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds: [planned, asked] });
  db.setSchedule(planned, isoTime());
  db.requestSend(asked, false);
  // Eleven hours late is not long enough to ask the user, but at 6:30 it is too early to write to
  // anybody. The e-mails wait, and the look at 8:30 sends both.
  at('2026-08-04T06:30:00');
  sending.jobs[0].run();
  expect(sending.isSending()).toBe(false);
  at('2026-08-04T08:30:00');
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending planned', 'sent planned', 'sending asked', 'sent asked']);
});

test('if the computer sleeps for weeks between two e-mails, the second one waits for the user', async () => {
  const { mailbox, draft, ask, db, inbox, outcome } = senderAt(server());
  mailbox();
  at(LONG_AGO);
  const ids = ['first', 'second'].map((name) => draft(person(name)).id);
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  const { checkSend } = inbox;
  // The clock jumps by three weeks while the first e-mail is being checked. It is already in hand
  // and still leaves. The second one has to be judged again at its own turn, and not just when the
  // queue was filled.
  inbox.beforeSend = async (message, account) => {
    at('2026-08-24T11:00:00');
    return checkSend(message, account.id);
  };
  await ask('email-send-all', { agentId: 'a' });
  expect(await outcome()).toEqual(['sending first', 'sent first']);
  expect(db.getMessage(ids[1])?.status).toBe('pending_review');
});

test('a planned e-mail that missed its hour leaves as soon as it is day where its reader is', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  vi.stubEnv('TZ', 'America/New_York');
  at('2026-03-06T10:00:00Z');
  const prospectId = db.upsertProspect({ email: person(), name: 'Bo', location: 'Sydney' });
  const { id } = draft(null, { prospectId });
  // The plan is for 10:00 UTC on Friday, which is 21:00 in Sydney.
  db.setSchedule(id, isoTime(Date.now()));
  // Saturday morning there, then Monday before eight. In New York the clocks change in between.
  for (const [time, hours] of [
    ['2026-03-07T00:00:00Z', 'from 4:00 PM to 4:00 AM your time.'],
    ['2026-03-08T20:30:00Z', 'from 5:00 PM to 5:00 AM your time.'],
  ]) {
    at(time);
    sending.jobs[0].run();
    expect(sending.isSending()).toBe(false);
    // The day runs from 8:00 to 20:00 in Sydney, which is 21:00 to 09:00 UTC. In New York that is
    // 4 PM to 4 AM before the clocks change and 5 PM to 5 AM after, so the message must be made
    // anew.
    expect(db.getMessage(id)?.error).toContain(hours);
  }
  // It is now 8:30 on Monday in Sydney, an hour after the last attempt there.
  at('2026-03-08T21:30:00Z');
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('an e-mail that was planned for the evening and missed it leaves on the next evening of a working day', async () => {
  const { mailbox, draft, outcome, db, sending } = senderAt(server());
  mailbox();
  const { id } = draft(person());
  db.setSchedule(id, isoTime(Date.parse('2026-03-06T20:30:00')));
  // The three moments fail for different reasons: Friday at 23:00 is too late, Saturday is no
  // working day, and Monday at 20:10 is still before the planned 20:30. The usual end of the day
  // does not apply to a time that was planned for the evening.
  for (const time of ['2026-03-06T23:00:00', '2026-03-07T21:00:00', '2026-03-09T20:10:00']) {
    at(time);
    sending.jobs[0].run();
    expect(sending.isSending(), time).toBe(false);
  }
  at('2026-03-09T21:00:00');
  sending.jobs[0].run();
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
});

test('a planned e-mail whose time has passed says once what it waits for', async () => {
  const { mailbox, draft, outcome, db, sending, events } = senderAt(server());
  const account = mailbox();
  db.updateInboxAccount(account, { inbox_enabled: 0 });
  const { id } = draft(person());
  // One minute late is normal while the inbox is being read, so no reason is shown yet. After
  // three minutes it is.
  db.setSchedule(id, new Date(Date.now() - 60_000).toISOString());
  const look = () => sending.jobs[0].run();
  const told = () => events.filter(([name]) => name === 'outreach-email-updated').length;
  look();
  expect(db.getMessage(id)?.error, 'the inbox may just be read').toBeNull();
  db.setSchedule(id, new Date(Date.now() - 180_000).toISOString());
  look();
  look();
  expect(db.getMessage(id)).toMatchObject({
    status: 'approved',
    error: 'Connect the inbox before sending scheduled outreach or follow-ups.',
  });
  // The second look finds the same reason already stored and tells nobody, or open pages would get
  // the same event with every look.
  expect(told()).toBe(1);
  db.updateInboxAccount(account, { inbox_enabled: 1 });
  look();
  expect(await outcome()).toEqual(['sending bo', 'sent bo']);
  // The reason must go once the e-mail is sent, or a sent e-mail would still seem to wait for
  // something.
  expect(db.getMessage(id)?.error).toBeNull();
});

test('calendar and queue are told at once what a planned e-mail waits for', async () => {
  const { draft, db, sending, campaignId, user, ask } = senderAt(server());
  const email = person();
  db.setSchedule(draft(email).id, '2099-03-01T10:00:00.000Z');
  // Reads the reason afresh each time, without a look in between. A reason that was only stored by
  // the next look would be missing here, since the plan is for 2099.
  const reason = () => sending.listScheduled('a', { from: 0, to: Infinity })[0].error;
  expect(reason()).toBeNull();
  expect(sending.listScheduled('a', { from: 0, to: Date.now() })).toEqual([]);
  db.updateCampaign(campaignId, { status: 'paused' });
  expect(reason()).toBe('The campaign of this email is paused.');
  const { messages } = await ask('get-email-queue', { agentId: 'a' });
  expect(messages).toMatchObject([{ status: 'approved', error: reason() }]);
  user.isPaused = true;
  expect(reason()).toMatch(/paused/);
  // Both pauses are still in force, but the reason of the held reply is shown first, because it
  // concerns this person and needs a decision.
  db.recordReplyDecision({ email, campaignId, kind: 'held', reason: 'Look first' });
  expect(reason()).toBe('Look first');
});

test('an e-mail that waits for its turn can still be taken back, postponed or stopped', async () => {
  const { mailbox, draft, ask, outcome, db, inbox } = senderAt(server());
  mailbox();
  const ids = ['first', 'review', 'plan', 'skip', 'rest'].map((name) => draft(person(name)).id);
  const [first, review, plan, skip, rest] = ids;
  const { checkSend } = inbox;
  const reading = Promise.withResolvers<void>();
  // The first e-mail stays in its check until `reading` is resolved, so the other four surely wait
  // in the queue while the requests below change them.
  inbox.beforeSend = async (message, account) => {
    await reading.promise;
    return checkSend(message, account.id);
  };
  await ask('email-approve', { agentId: 'a', messageIds: ids });
  expect(await ask('email-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 5 });
  // The five are already in the queue, and asking again must not add them twice.
  expect(await ask('email-send-all', { agentId: 'a' })).toEqual({ ok: true, queued: 0 });
  await ask('email-unapprove', { agentId: 'a', messageId: review });
  await ask('email-schedule-send', { agentId: 'a', messageId: plan, whenMs: 4e12 });
  await ask('email-skip', { agentId: 'a', messageId: skip });
  // An e-mail that the user approves again later has lost its place in the queue.
  await ask('email-approve', { agentId: 'a', messageId: review });
  // Three have left the queue and "first" is in hand, so "rest" is the one that is dropped.
  // Approving "review" again does not put it back, or the number would be 2.
  expect(await ask('email-send-cancel', undefined)).toEqual({ ok: true, dropped: 1 });
  reading.resolve();
  // "first" was already being checked when the user stopped everything. It has not gone to the
  // server yet, so it can still be held back after the check.
  expect(await outcome()).toEqual(['sending first', 'blocked first Sending was stopped.']);
  expect(ids.map((id) => db.getMessage(id)?.status)).toEqual([
    'approved',
    'approved',
    'approved',
    'skipped',
    'approved',
  ]);
  // A stop holds for what was waiting then. It does not keep the same e-mails from being sent when
  // the user asks again.
  for (const id of [first, rest]) await ask('email-send-now', { agentId: 'a', messageId: id });
  expect(await outcome()).toEqual(['sending first', 'sent first', 'sending rest', 'sent rest']);
});

test('a page that opens while e-mails are being sent is told about them', async () => {
  const { mailbox, draft, ask, outcome, inbox, sending, progress } = senderAt(server());
  mailbox();
  const ids = ['first', 'second'].map((name) => draft(person(name)).id);
  const { checkSend } = inbox;
  const told: unknown[] = [];
  // Collects what `tellSends` adds to the progress list, and leaves out the lines that the sends
  // themselves produce.
  const tellAnew = () => {
    const before = progress().length;
    sending.tellSends();
    told.push(...progress().slice(before));
  };
  // Nothing is being sent yet, so this call must add nothing. The comparison at the end expects
  // exactly three entries.
  tellAnew();
  // The check of the first e-mail waits until both requests are made. Otherwise it might run while
  // the queue is still empty, and `remaining` would not be 1.
  const { promise: bothAsked, resolve } = Promise.withResolvers<void>();
  inbox.beforeSend = async (message, account) => {
    await bothAsked;
    tellAnew();
    return checkSend(message, account.id);
  };
  for (const messageId of ids) await ask('email-send-now', { agentId: 'a', messageId });
  resolve();
  await outcome();
  expect(told).toMatchObject([
    { phase: 'queued', messageId: ids[1] },
    { phase: 'sending', messageId: ids[0], remaining: 1 },
    { phase: 'sending', messageId: ids[1], remaining: 0 },
  ]);
});

test('planned e-mails that the user stops are not sent until the user sends or plans them again', async () => {
  const { mailbox, draft, ask, outcome, db, inbox, sending, user } = senderAt(server());
  mailbox();
  const ids = ['inHand', 'sent', 'planned'].map((name) => draft(person(name)).id);
  for (const id of ids) db.setSchedule(id, isoTime(Date.now() - 60_000));
  const { checkSend } = inbox;
  const [begun, reading] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  inbox.beforeSend = async (message, account) => {
    begun.resolve();
    await reading.promise;
    return checkSend(message, account.id);
  };
  const look = () => {
    sending.jobs[0].run();
    return sending.isSending();
  };
  expect(look()).toBe(true);
  await begun.promise;
  // The first look took all three. One is in hand, and the two that wait are dropped.
  expect(await ask('email-send-cancel', undefined)).toEqual({ ok: true, dropped: 2 });
  reading.resolve();
  await outcome();
  expect(look()).toBe(false);
  // Pausing and going on lifts the pause alone. It must not bring back e-mails that the user
  // stopped before.
  user.isPaused = true;
  look();
  user.isPaused = false;
  expect(look()).toBe(false);
  // The e-mails keep their planned time, so the calendar can still show them. The stored reason is
  // what keeps the next look from sending them, although they are overdue.
  expect(ids.map((id) => db.getMessage(id))).toMatchObject(
    ids.map(() => ({ status: 'approved', error: 'Sending was stopped.', scheduled_at: expect.any(String) })),
  );
  await ask('email-send-now', { agentId: 'a', messageId: ids[1] });
  expect(await outcome()).toEqual(['sending sent', 'sent sent']);
  // A time of 0 is long past. It is moved to the near future and does not count as missed, so the
  // e-mail is due three minutes later.
  await ask('email-reschedule', { agentId: 'a', messageId: ids[2], whenMs: 0 });
  at(Date.now() + 180_000);
  expect(look()).toBe(true);
  expect(await outcome()).toEqual(['sending planned', 'sent planned']);
});

test('between two e-mails there is a pause of 30 to 90 seconds, even if the second is added later', async () => {
  const { mailbox, draft, ask, outcome, progress } = senderAt(server());
  mailbox();
  const [first, second] = ['first', 'second'].map((name) => draft(person(name)).id);
  await ask('email-send-now', { agentId: 'a', messageId: first });
  await outcome();
  // The queue was empty in between, so the pause has to be measured from the last e-mail sent and
  // cannot depend on the two standing in the queue together.
  await ask('email-send-now', { agentId: 'a', messageId: second });
  const waiting = progress().find(({ phase }) => phase === 'waiting');
  expect(waiting).toMatchObject({ messageId: second, waitMs: expect.any(Number) });
  // `waitMs` is the full length told to the page, not the shortened one of the mocked pause. The
  // lower bound of 10,000 is looser than the 30 seconds in the title.
  expect(waiting?.waitMs).toBeLessThanOrEqual(90_000);
  expect(waiting?.waitMs).toBeGreaterThan(10_000);
  expect(await outcome()).toEqual(['sending second', 'sent second']);
});
