/*
 * Delivers raw e-mails to a test mail server and checks what they do to the next e-mail that is
 * due for the same person. Most tests call shop() for one sent message and two drafts, put an
 * e-mail into the mailbox with comesIn(), and then ask mayLeave(), which goes through beforeSend()
 * and yields true or the text of the refusal. Other tests call sync(), tick(), woken() or a job
 * directly, to check when the inbox is read and what is reported about it. The mail server is
 * started once and shared, so shop() can be called only inside a test, after beforeAll().
 */
import { createRequire } from 'node:module';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type MailServer, startMailServer } from '../../doubles/mail/mail.ts';
import { openWire } from '../../doubles/mail/wire.ts';
import { at, MAILBOX } from '../store/temporary.ts';
import { answerTo, bounce, letter } from './letters.ts';
import { inboxOf } from './setup.ts';

let mail: MailServer;
beforeAll(async () => {
  mail = await startMailServer();
});
afterAll(() => mail.close());

/**
 * Has to stay the address in the default sender of letter(). Otherwise the answers in these tests
 * would come from somebody else.
 */
const BOB = 'bob@cafe.example';
const CHECKING = 'Checking missed replies. Sending waits for a successful inbox sync.';

/**
 * Bob has received an e-mail, and there are two more drafts for him: the follow-up, and the first e-mail of
 * another campaign.
 */
function shop() {
  const setup = inboxOf({ mail });
  const { db, campaign, inbox } = setup;
  const accountId = setup.account();
  const { id: first, prospectId } = campaign.send(BOB, { accountId });
  // Depends on the first e-mail through parentMessageId, so an ordinary reply to that e-mail has
  // to stop it.
  const followUp = campaign.draft(BOB, { prospectId, accountId, sequenceStep: 1, parentMessageId: first }).id;
  const otherCampaign = db.createCampaign({ agentId: 'a', name: 'Bakers' });
  // Same person and same account, but another campaign. This draft tells the two kinds of stop
  // apart: a reply holds back only the follow-up, while a suppressed address holds back both.
  const other = campaign.draft(BOB, { prospectId, accountId, campaignId: otherCampaign }).id;
  const mayLeave = async (id: string) => {
    const message = db.getMessage(id);
    const account = db.getAccount(accountId);
    if (!message || !account) throw new Error('Nothing to ask about');
    const answer = await inbox.beforeSend(message, account);
    // Gives true or the error text, so one expected value covers both the decision and its reason.
    return answer.ok || answer.error;
  };
  const address = db.getAccount(accountId)?.from_email ?? '';
  return {
    ...setup,
    accountId,
    address,
    messageId: db.getMessage(first)?.message_id_header ?? '',
    followUp,
    other,
    mayLeave,
    // Only puts the e-mail into the mailbox. Nothing has read it until a sync or beforeSend()
    // does.
    comesIn: (letter: string) => mail.deliver(address, letter),
  };
}

// The table is built while the tests are collected, before there is a mail server or a message ID.
// The e-mails are therefore functions, called later with the ID of the sent message. The last
// column holds the answers for the follow-up and for the other campaign, in this order.
test.each([
  ['a reply', answerTo, {}, ['Recipient replied. Follow-ups stopped.', true]],
  [
    'a request to unsubscribe',
    answerTo,
    { body: 'Bitte keine E-Mails mehr.' },
    Array(2).fill('This address is on the suppression list.'),
  ],
  [
    'the unsubscribe button of a mail program',
    () => letter({ subject: 'unsubscribe', body: 'Sent by my mail program' }),
    {},
    Array(2).fill('This address is on the suppression list.'),
  ],
  [
    'an automatic answer',
    answerTo,
    { headers: { 'Auto-Submitted': 'auto-replied' } },
    ['Automatic reply. Review before resuming follow-ups.', true],
  ],
  [
    'a reply by a colleague',
    answerTo,
    { from: 'eve@cafe.example' },
    ['Thread matches, but the sender identity differs. Review it.', true],
  ],
  [
    'a newsletter of the contact',
    () =>
      letter({ headers: { 'List-Unsubscribe': '<mailto:out@cafe.example>' }, body: 'Cake!\n\nUnsubscribe' }),
    {},
    ['Message from this contact has no matching thread headers. Review it.', true],
  ],
  ['an e-mail from a stranger', () => letter({ from: 'eve@cafe.example' }), {}, [true, true]],
  [
    'a bounce',
    (messageId: string) => bounce({ messageId, to: BOB }),
    {},
    Array(2).fill('This address is on the suppression list.'),
  ],
])(
  '%s stops everything necessary before the next e-mail is sent',
  async (_, write, more, [followUpMay, otherMay]) => {
    const { messageId, followUp, other, mayLeave, comesIn } = shop();
    // Proves that nothing held the follow-up back before the e-mail came. It also means that the
    // inbox has just been read, so the next call has to look again and cannot rely on this result.
    expect(await mayLeave(followUp)).toBe(true);
    comesIn(write(messageId, more));
    expect([await mayLeave(followUp), await mayLeave(other)]).toEqual([followUpMay, otherMay]);
  },
);

test("an answer counts in any mailbox of the user, and the user's own e-mails never do", async () => {
  const { account, inbox, db, messageId, address, followUp, mayLeave } = shop();
  const other = account();
  const box = db.getAccount(other)?.from_email ?? '';
  // Delivers to the second mailbox and reads that one, although the first e-mail left from the
  // other account.
  const arrives = async (message: string) => {
    mail.deliver(box, message);
    await inbox.sync(other);
  };
  // Ada writes to Bob herself with a copy to her own address, and also receives a test e-mail that she sent
  // to herself.
  await arrives(answerTo(messageId, { from: address, body: 'One more thing.' }));
  // Carries the Message-ID of the e-mail that was sent, as a copy of it would. It is not an answer
  // to it.
  await arrives(letter({ from: address, messageId }));
  expect(await mayLeave(followUp)).toBe(true);
  // Comes from Bob without any thread headers. The request alone has to be enough to suppress his
  // address.
  await arrives(letter({ subject: 'Your e-mails', body: 'Please remove me from your list.' }));
  expect(await mayLeave(followUp)).toBe('This address is on the suppression list.');
});

test('the first check finds an answer although the clock was days ahead when the e-mail was sent', async () => {
  const { comesIn, messageId, mayLeave, followUp, db } = shop();
  // Puts the time of sending four days ahead, so the answer, dated now, seems to be older than the
  // e-mail it answers. A search that began at sent_at would miss it.
  db.getDb().run('UPDATE messages SET sent_at = ?', new Date(Date.now() + 4 * 86_400_000).toISOString());
  comesIn(answerTo(messageId));
  expect(await mayLeave(followUp)).toContain('Recipient replied');
});

test('an answer to the former address of a mailbox is read before the follow-up is sent', async () => {
  const { account, address, accountId, comesIn, messageId, mayLeave, followUp, db } = shop();
  const change = 'UPDATE email_accounts SET from_email = ?1, username = ?1 WHERE id = ?2';
  // After this the follow-up leaves from the new address, while the answer still goes to the old
  // one.
  db.getDb().run(change, `new-${address}`, accountId);
  // The former address now belongs to a second account. Reading only the account that sends would
  // not find the answer.
  account(address);
  comesIn(answerTo(messageId));
  expect(await mayLeave(followUp)).toContain('Recipient replied');
});

test('an answer counts that arrives while the inbox is being read for another reason', async () => {
  const { accountId, messageId, followUp, mayLeave, comesIn, inbox, db } = shop();
  const commit = db.commitInboxPage;
  // The answer arrives after the folder was read, but before the result is stored.
  const reading = inbox.sync(accountId);
  db.commitInboxPage = (...page) => {
    // Restores the real function first, so the answer is delivered once and later pages are stored
    // as usual.
    db.commitInboxPage = commit;
    comesIn(answerTo(messageId));
    return commit(...page);
  };
  // The running sync read the folder before the answer was there. Its result is too old for this
  // question, so beforeSend() must not settle for it.
  expect(await mayLeave(followUp)).toBe('Recipient replied. Follow-ups stopped.');
  expect(await reading).toEqual({ ok: true });
});

test('a person who asks by e-mail to be left alone is left alone on LinkedIn too, if the profile is known', async () => {
  const { campaign, db, inbox, messageId, comesIn, neverOnLinkedin } = shop();
  const url = 'https://www.linkedin.com/in/bob';
  const bob = { rowIndex: 0, contactEmail: BOB, contactName: 'Bob', linkedinUrl: url };
  const eve = {
    rowIndex: 1,
    contactEmail: 'eve@cafe.example',
    linkedinUrl: 'https://www.linkedin.com/in/eve',
  };
  // Links Bob's address to his profile. Eve is in the same list to show that only the person who
  // asked is affected.
  db.insertListRows(campaign.campaignId, 'a', [bob, eve]);
  comesIn(answerTo(messageId, { body: 'Please stop emailing me.' }));
  await inbox.jobs[0].run();
  // run() does not wait until the inbox has been read, hence the polling. The exact list also
  // fails if Eve's profile is passed on.
  await expect.poll(() => neverOnLinkedin.mock.calls).toEqual([[url, 'Bob']]);
});

test('the pages are told what an inbox is doing, and about every answer', async () => {
  const { accountId, messageId, inbox, emit, ask, comesIn } = shop();
  const [job] = inbox.jobs;
  await job.run();
  expect(inbox.status(accountId)).toMatchObject({ status: 'syncing', lastSync: null, enabled: true });
  // Wait for the end of the first sync. Its late events would otherwise appear among those that
  // are checked below.
  await expect.poll(() => inbox.status(accountId)?.status).toBe('ready');
  comesIn(answerTo(messageId));
  emit.mockClear();
  expect(await ask('email-inbox-sync', { accountId })).toEqual({ ok: true });
  const record = { accountId, status: 'syncing', lastSync: expect.any(String), error: null, enabled: true };
  // The order matters: the pages hear of the new data while the status is still syncing, and ready
  // comes last. The first sync has already set lastSync, so it is a string from the first event
  // on.
  expect(emit.mock.calls).toEqual([
    ['email-inbox-status', record],
    ['email-inbox-status', { ...record, changed: expect.any(Number) }],
    ['outreach-email-updated', {}],
    ['calendar-updated', {}],
    ['email-inbox-status', { ...record, status: 'ready' }],
  ]);
});

test('a check of the inbox is valid for two minutes', async () => {
  const { accountId, followUp, inbox, db } = shop();
  const message = db.getMessage(followUp);
  if (!message) throw new Error('No message');
  // checkSend() answers at once from the last check, whereas beforeSend() can wait for a new one.
  // With no check so far, the answer is no.
  expect(inbox.checkSend(message, accountId)).toMatchObject({ ok: false, error: CHECKING });
  await inbox.sync(accountId);
  expect(inbox.checkSend(message, accountId)).toEqual({ ok: true });
  // After the computer has slept, the last check no longer counts.
  inbox.woken();
  expect(inbox.checkSend(message, accountId)).toMatchObject({ error: CHECKING });
  await inbox.sync(accountId);
  expect(inbox.checkSend(message, accountId)).toEqual({ ok: true });
  // 121 seconds from now is one second past the limit of 120, so the check that was valid a moment
  // ago has run out.
  at(Date.now() + 121_000);
  expect(inbox.checkSend(message, accountId)).toMatchObject({ error: CHECKING });
});

// The first column is what hasNetwork() answers. The same failure is an error of the inbox if
// there is a network, but without one the inbox stays in syncing, because the user has nothing to
// correct.
test.each([
  [true, 'error', 'Inbox sync failed. Check the IMAP host, credentials, folder selection, and network.'],
  [false, 'syncing', 'There is no internet connection. This inbox is read when it is back.'],
])('an inbox that cannot be read stops its e-mails, and says why (network: %s)', async (is, status, text) => {
  const { accountId, followUp, mayLeave, db, hasNetwork } = shop();
  hasNetwork.mockResolvedValue(is);
  // The mail server is not reached at this port, so reading fails in both rows.
  db.getDb().run('UPDATE email_accounts SET imap_port = 1');
  expect(await mayLeave(followUp)).toBe(text);
  expect(db.getAccount(accountId)).toMatchObject({ inbox_status: status, inbox_error: text });
});

test('a refused password is tried again after a change, or when the user asks', async () => {
  const { accountId, followUp, mayLeave, inbox, db } = shop();
  const { inbox_secret_enc: right } = db.getAccount(accountId) ?? {};
  // The spy counts the logins and still passes them on, so the mail server itself refuses the
  // password.
  const logins = vi.spyOn(createRequire(import.meta.url)('imapflow').ImapFlow.prototype, 'connect');
  db.updateInboxAccount(accountId, { inbox_secret_enc: 'sealed d3Jvbmc=' });
  // Three ticks, waking up and a question before sending lead to a single login. Once a password
  // is refused, the automatic checks leave the server alone.
  for (let minute = 0; minute < 3; minute++) await inbox.tick();
  inbox.woken();
  expect(await mayLeave(followUp)).toMatch(/^The password was refused\./);
  expect(logins).toHaveBeenCalledTimes(1);
  // A direct sync stands for the user's request, and it may try the same password again.
  await inbox.sync(accountId);
  expect(logins).toHaveBeenCalledTimes(2);
  db.updateInboxAccount(accountId, { inbox_secret_enc: right });
  const response = '[ALERT] Too many simultaneous connections. (Failure)';
  // Flagged as a failed login, but the text of the server speaks of too many connections. This
  // must count as a passing failure: if it were taken for a refused password, the next tick would
  // not try again and the follow-up would stay blocked.
  const busy = Object.assign(new Error(), { authenticationFailed: true, response });
  logins.mockRejectedValueOnce(busy);
  expect(await mayLeave(followUp)).toMatch(/^Inbox sync failed\./);
  await inbox.tick();
  expect(await mayLeave(followUp)).toBe(true);
});

test('simultaneous requests share one check of the inbox, and disconnecting ends it at once', async () => {
  const { accountId, address, inbox, db } = shop();
  const wire = await openWire([mail.ports.imaps]);
  const { host: imapHost } = mail;
  // Saves the same account with the port of the wire in place of the server's, so that wire.calls
  // counts the connections.
  db.saveAccount({
    ...MAILBOX,
    id: accountId,
    fromEmail: address,
    username: address,
    imapHost,
    imapPort: wire.ports[0],
  });
  expect(await Promise.all([1, 2, 3].map(() => inbox.sync(accountId)))).toEqual(Array(3).fill({ ok: true }));
  expect(wire.calls).toBe(1);

  wire.onCall = wire.hush;
  const reading = inbox.sync(accountId);
  // Wait for the second connection, so that disconnect() meets a sync that is under way and not
  // one that has yet to start.
  await expect.poll(() => wire.calls).toBe(2);
  inbox.disconnect(accountId);
  expect(await reading).toMatchObject({ ok: false });
  // Disconnecting deletes the password but keeps the reading state of the folders.
  expect(db.getAccount(accountId)).toMatchObject({
    inbox_enabled: 0,
    inbox_status: 'disconnected',
    inbox_error: null,
    inbox_secret_enc: null,
    inbox_state_json: expect.stringContaining('INBOX'),
  });
  expect(await inbox.sync(accountId)).toEqual({
    ok: false,
    error: 'Connect the inbox to enable reply protection.',
  });
  await wire.close();
});
