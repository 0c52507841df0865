/*
 * Checks the requests with which the pages connect, test, read, disconnect and release inboxes,
 * and what is stored afterwards. ask() sends a request by name and gives its answer, while inbox
 * and db are used directly for saving and for looking at the result. Connecting to Google takes
 * two steps: the request yields a connectionId, and saveGoogleAccount() turns it into an account.
 * The last two tests need no server, since they only record decisions about an address and release
 * them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { IN_DOUBT } from '../../../src/email/store/store.ts';
import { type GoogleDouble, startGoogle } from '../../doubles/google/google.ts';
import { type MailServer, startMailServer } from '../../doubles/mail/mail.ts';
import { at, MAILBOX } from '../store/temporary.ts';
import { answerTo } from './letters.ts';
import { inboxOf } from './setup.ts';

let google: GoogleDouble;
let mail: MailServer;
beforeAll(async () => {
  // The double signs in as this mailbox, whichever account a test wants to connect.
  google = await startGoogle('ada@shop.example');
  mail = await startMailServer();
});
afterAll(async () => {
  await google.close();
  await mail.close();
});

/**
 * The capital letter is deliberate. The address still has to match the Google mailbox, and it is
 * stored in lower case.
 */
const FORM = { ...MAILBOX, fromEmail: 'Ada@shop.example' };

test('a mailbox at Google is connected first, then saved, and its answers count', async () => {
  const { db, inbox, ask, campaign } = inboxOf({ google });
  const connected = await ask('email-google-connect', {});
  expect(connected).toMatchObject({ ok: true, email: 'ada@shop.example' });
  const { connectionId: googleConnectionId } = connected as { connectionId: string };
  // A function, because toThrow() has to make the call itself. The refused attempt must not use up
  // the connection, which is saved with the right address below.
  const wrong = () => inbox.saveGoogleAccount({ ...FORM, fromEmail: 'eve@shop.example', googleConnectionId });
  expect(wrong).toThrow('Use the authenticated Google mailbox address.');
  // Without a connection and without the id of an account there is nothing for Google to save, and
  // null says so.
  expect(inbox.saveGoogleAccount(FORM)).toBeNull();

  const id = inbox.saveGoogleAccount({ ...FORM, googleConnectionId }) ?? '';
  const saved = db.getAccount(id);
  expect(saved).toMatchObject({
    auth_type: 'google',
    from_email: 'ada@shop.example',
    username: 'ada@shop.example',
    inbox_enabled: 1,
    inbox_status: 'syncing',
  });
  // Neither the database nor the answer contains a readable token.
  expect(JSON.stringify([connected, db.listAccounts()])).not.toMatch(/secret|token/);
  expect(saved?.oauth_secret_enc).toMatch(/^sealed /);
  // The connection can be used for only one account.
  expect(inbox.saveGoogleAccount({ ...FORM, googleConnectionId })).toBeNull();

  const sent = campaign.send('bob@cafe.example', { accountId: id });
  // The answer refers to the Message-ID of the sent e-mail, which consists of the id of the
  // message and the domain of the sender.
  google.receive(answerTo(`<${sent.id}@shop.example>`));
  expect(await ask('email-inbox-sync', { accountId: id })).toEqual({ ok: true });
  expect(db.replyProtection('bob@cafe.example')?.kind).toBe('replied');

  google.revoke(true);
  const reconnect = 'Reconnect Google to restore inbox access.';
  // Lost access is reported twice, in the answer and in the stored status, where the pages can
  // still find it later.
  expect(await ask('email-inbox-sync', { accountId: id })).toEqual({ ok: false, error: reconnect });
  expect(inbox.status(id)).toMatchObject({ status: 'reconnect', error: reconnect });
  // With the id of an account, the connection goes straight to that account. The sync that follows
  // works without saving a form.
  expect(await ask('email-google-connect', { accountId: id })).toMatchObject({ ok: true, accountId: id });
  expect(await inbox.sync(id)).toEqual({ ok: true });

  expect(await ask('email-inbox-disconnect', { accountId: id })).toEqual({ ok: true });
  // Saving other settings of a disconnected account keeps its id and must not switch the inbox on
  // again.
  expect(inbox.saveGoogleAccount({ ...FORM, id })).toBe(id);
  expect(db.getAccount(id)).toMatchObject({ inbox_enabled: 0, inbox_status: 'disconnected' });
});

test('a connection can be saved within ten minutes', async () => {
  const { db, inbox, ask } = inboxOf({ google });
  const { connectionId: googleConnectionId } = (await ask('email-google-connect', {})) as {
    connectionId: string;
  };
  // Eleven minutes is one more than a connection lasts. The attempt must fail without leaving a
  // half-made account behind.
  at(Date.now() + 11 * 60_000);
  expect(() => inbox.saveGoogleAccount({ ...FORM, googleConnectionId })).toThrow(
    'Google connection expired. Connect again.',
  );
  expect(db.listAccounts()).toEqual([]);
});

test('an account can be connected again only with its own mailbox', async () => {
  const { account, ask, db } = inboxOf({ google });
  // The account belongs to Eve, but Google signs in as Ada. The comparison with the earlier row
  // proves that a refused connection changes nothing.
  const accountId = account('eve@shop.example');
  const before = db.getAccount(accountId);
  const answer = await ask('email-google-connect', { accountId });
  expect(answer).toEqual({ ok: false, error: 'Select the same Google mailbox to reconnect.' });
  expect(db.getAccount(accountId)).toEqual(before);
  expect(await ask('email-google-connect', { accountId: 'gone' })).toEqual({
    ok: false,
    error: 'Account not found.',
  });
});

test('an inbox is tested with the values in the form', async () => {
  const { account, ask, db } = inboxOf({ mail });
  const accountId = account();
  const form = { imapHost: mail.host, imapPort: mail.ports.imaps, username: 'new@shop.example' };
  const folders = { ok: true, folders: ['INBOX', 'Junk', 'Trash'] };
  // With only an id, the stored values are tested.
  expect(await ask('email-inbox-test', { accountId })).toEqual(folders);
  // Without an id the form has to bring everything, here with the password beside it.
  expect(await ask('email-inbox-test', { account: form, password: mail.password })).toEqual(folders);
  // A password in the form goes before the stored one. Otherwise this login would succeed.
  const refused = await ask('email-inbox-test', { accountId, account: { ...form, inboxPassword: 'wrong' } });
  expect(refused).toEqual({
    ok: false,
    error:
      'Inbox login failed. Check IMAP access and credentials. Some providers require OAuth or an app password.',
  });
  // The request to clear the password outweighs the one typed in: 'wrong' is not used, and the
  // login succeeds.
  const cleared = { ...form, inboxPassword: 'wrong', clearInboxPassword: true };
  expect(await ask('email-inbox-test', { accountId, account: cleared })).toEqual(folders);
  // The form names another host and has no password. The stored one must not be sent to a server
  // for which it was not entered.
  expect(
    await ask('email-inbox-test', { accountId, account: { ...form, imapHost: 'evil.example' } }),
  ).toEqual({
    ok: false,
    error: 'Enter the password again: it was entered for another mail server.',
  });
  // A host of blanks counts as missing.
  expect(await ask('email-inbox-test', { accountId, account: { ...form, imapHost: ' ' } })).toEqual({
    ok: false,
    error: 'Add an IMAP host to connect the inbox.',
  });
  // None of these tests has stored an account from the form.
  expect(db.listAccounts()).toHaveLength(1);
  expect(await ask('email-inbox-test', {})).toEqual({ ok: false, error: 'Account not found.' });
});

test('after any change of its settings, an inbox is read again from the beginning', () => {
  const { account, inbox, db } = inboxOf({ mail });
  const id = account();
  const stored = () => db.getAccount(id);
  db.updateInboxAccount(id, { inbox_state_json: '{"folders":{}}' });
  const paths = Array.from({ length: 150 }, (_, i) => `Folder ${i}`);
  // Of the 151 entries the number is dropped first, and then the list is cut to 100, which leaves
  // Folder 0 to Folder 99. In the reverse order only 99 names would remain. The blanks around the
  // user name are removed too.
  inbox.configureInbox(id, {
    inboxPassword: 'p',
    inboxUsername: ' ada ',
    inboxFolders: [1 as never, ...paths],
  });
  expect(stored()).toMatchObject({ inbox_enabled: 1, inbox_username: 'ada', inbox_state_json: '{}' });
  expect(JSON.parse(stored()?.inbox_folders_json ?? '')).toEqual(paths.slice(0, 100));
  // Switching the inbox off keeps the user name and the password, unlike disconnecting it.
  inbox.configureInbox(id, { inboxEnabled: false });
  expect(stored()).toMatchObject({ inbox_status: 'disconnected', inbox_username: 'ada' });
  expect(stored()?.inbox_secret_enc).toMatch(/^sealed/);
  // Clearing wins over a new password in the same form.
  inbox.configureInbox(id, { inboxPassword: 'q', clearInboxPassword: true, inboxUsername: '' });
  expect(stored()).toMatchObject({ inbox_secret_enc: null, inbox_username: null });
});

test("only an address that waits for the user's decision can be released", async () => {
  const { ask, db, campaign, emit } = inboxOf();
  const { id: messageId, prospectId } = campaign.draft('bob@cafe.example');
  const { campaignId } = campaign;
  const decision = {
    email: 'bob@cafe.example',
    campaignId,
    messageId,
    prospectId,
    until: null,
    reason: 'Look',
  };
  db.recordReplyDecision({ ...decision, kind: 'held' });
  expect(await ask('email-release-reply-hold', { messageId })).toEqual({ ok: true });
  expect(emit).toHaveBeenCalledWith('outreach-email-updated', { agentId: 'a' });
  // The same address now has a real reply. A plain release must leave it alone, and only
  // isNoReply, the user's statement that it was no reply, lifts the protection.
  db.recordReplyDecision({ ...decision, kind: 'replied' });
  expect(await ask('email-release-reply-hold', { messageId })).toEqual({ ok: false });
  expect(db.replyProtection('bob@cafe.example')?.kind).toBe('replied');
  expect(await ask('email-release-reply-hold', { messageId, isNoReply: true })).toEqual({ ok: true });
  expect(db.replyProtection('bob@cafe.example')).toBeNull();
  expect(await ask('email-release-reply-hold', { messageId: 'gone' })).toEqual({
    ok: false,
    error: 'Message not found.',
  });
});

test('an e-mail that may have been sent is shown and resolved wherever it stops another one, even if its campaign was deleted', async () => {
  const { ask, db, campaign } = inboxOf();
  const email = 'bob@cafe.example';
  const unconfirmed = campaign.draft(email).id;
  db.setStatus(unconfirmed, 'failed');
  // IN_DOUBT supplies the kind and the reason of the hold. The message is the one that may have
  // been sent, not the one that is held back.
  const hold = { ...IN_DOUBT, email, messageId: unconfirmed };
  db.recordReplyDecision({ ...hold, campaignId: campaign.campaignId });
  const campaignId = db.createCampaign({ agentId: 'a', name: 'Cups' });
  const { id: messageId } = campaign.draft(email, { campaignId });
  // Deleted only after the hold was recorded. The hold has to outlive its campaign, or the second
  // e-mail would leave although the first may have arrived.
  db.deleteCampaign(campaign.campaignId);
  const shown = () => db.listQueue('a').find(({ id }) => id === messageId)?.replyProtection;
  expect(shown()).toMatchObject({ kind: 'held', reason: IN_DOUBT.reason });
  // The request names the waiting e-mail of the other campaign. The hold has to be found through
  // the address, since it was recorded for a different message.
  expect(await ask('email-release-reply-hold', { messageId })).toEqual({ ok: true });
  // Both views must agree: the queue shows no protection, and holdOn() finds nothing that stops
  // this campaign.
  expect([shown(), db.holdOn(email, campaignId)]).toEqual([null, undefined]);
});
