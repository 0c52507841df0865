/*
 * Sends requests about mailboxes to the e-mail handlers, with a test mail server at the other end,
 * and checks the answers together with what the database holds afterwards. Each test calls
 * `senderAt` to get `ask` for the requests and `db` for the rows. Some tests first change a row
 * with SQL, to reach a state that the form alone would not bring about. Whether the saved login
 * has worked is read from `verified_at`, which is null when it has not.
 */
import { expect, test, vi } from 'vitest';
import type { EmailAccountForm } from '../../../src/shared/shared.ts';
import { mailServer, senderAt } from '../sending/setup.ts';

const server = mailServer();
/**
 * The server is asked for its host and port on each call, so they are read while a test runs and
 * not while the module loads. `more` is spread last and therefore replaces the defaults. Without
 * an `id`, the form describes a new mailbox.
 */
const form = (more: EmailAccountForm = {}): EmailAccountForm => ({
  fromName: 'Ada',
  fromEmail: 'ada@shop.example',
  physicalAddress: '1 Main Street',
  smtpHost: server().host,
  smtpPort: server().ports.smtps,
  smtpSecure: true,
  username: 'ada@shop.example',
  ...more,
});

test('a mailbox is saved with its password encrypted, and tested', async () => {
  const { ask, db, host } = senderAt(server());
  const { password } = server();
  const saved = await ask('email-save-account', { account: form(), password });
  expect(saved).toMatchObject({ ok: true, verified: true });
  // `id` exists only on a successful answer, so the type has to be narrowed. A failed answer does
  // not get this far, since the expectation above throws.
  const id = saved.ok ? saved.id : '';
  // Without a password, the stored one is kept.
  expect(await ask('email-save-account', { account: form({ id, label: 'Shop' }) })).toEqual({
    ok: true,
    id,
    verified: true,
  });
  const listed = await ask('email-list-accounts', undefined);
  expect(listed).toMatchObject({ accounts: [{ id, label: 'Shop', remainingToday: 10, unplannedToday: 10 }] });
  // What leaves the handlers is gathered here: the list for the app, the list for other programs,
  // and the tracked events. Searching it as JSON text finds a password at any depth and under any
  // key.
  const told = [
    listed,
    await ask('email-mcp-list-accounts', undefined),
    vi.mocked(host.trackEvent).mock.calls,
  ];
  const secret = db.getAccount(id)?.secret_enc;
  for (const text of [password, secret]) expect(JSON.stringify(told)).not.toContain(text);
  // Whole rows are searched, not just `secret_enc`, so a readable copy of the password in another
  // column would fail too.
  expect(JSON.stringify(db.getDb().all('SELECT * FROM email_accounts'))).not.toContain(password);

  // `ok` tells that the form was saved, `verified` that the login worked. With a wrong password
  // the first is true and the second false, and the earlier success must not vouch for the new
  // password.
  expect(await ask('email-save-account', { account: form({ id }), password: 'wrong' })).toMatchObject({
    ok: true,
    verified: false,
  });
  expect(db.getAccount(id)?.verified_at, 'the login that worked is gone').toBeNull();
});

test('a mailbox whose server is down while its signature is changed stays verified', async () => {
  const { ask, db, mailbox } = senderAt(server());
  const id = mailbox();
  // The row and the form below name the same port, so saving changes the signature but not the
  // connection. The failed attempt says nothing about the login: the answer has `verified: false`,
  // yet `verified_at` keeps its value, unlike after a wrong password.
  db.getDb().run('UPDATE email_accounts SET smtp_port = 1');
  const account = form({ id, smtpPort: 1, signatureText: 'Ada' });
  expect(await ask('email-save-account', { account })).toMatchObject({ verified: false });
  expect(db.getAccount(id)).toMatchObject({ signature_text: 'Ada', verified_at: expect.any(String) });
});

// Each change is laid over a valid form. The first one breaks two rules, with a blank address and
// no host, and the address is what gets reported.
test.each([
  [{ physicalAddress: ' ', smtpHost: '' }, 'x', 'A physical mailing address is required'],
  [{ username: '' }, 'x', 'From email, SMTP host, and username are required.'],
  [{}, undefined, 'Password is required for a new account.'],
  [{ id: 'gone' }, 'x', 'Email account not found'],
])('%j with the password %s is not saved', async (change, password, error) => {
  const { ask, db } = senderAt(server());
  const answer = await ask('email-save-account', { account: form(change), password });
  expect(answer).toEqual({ ok: false, error: expect.stringContaining(error) });
  expect(db.listAccounts()).toEqual([]);
});

test('a password is sent only to the server for which it was entered', async () => {
  const { ask, db, mailbox } = senderAt(server());
  const id = mailbox();
  // From here on the stored password belongs to "smtp.shop.example", so the server that the form
  // names is a foreign one.
  db.getDb().run("UPDATE email_accounts SET smtp_host = 'smtp.shop.example', inbox_enabled = 0");
  // Read before the refused requests and compared after them: none of them may have contacted the
  // server.
  const { calls } = server().wire;
  const refused = { ok: false, error: expect.stringContaining('Enter the password again') };
  // This server is not "smtp.shop.example".
  expect(await ask('email-save-account', { account: form({ id }) })).toEqual(refused);
  expect(await ask('email-verify-account', { accountId: id, account: form() })).toEqual(refused);
  // Another IMAP server does not get the password either.
  const elsewhere = form({ id, smtpHost: 'smtp.shop.example', imapHost: server().host });
  // The SMTP host matches the stored one here, so the IMAP host alone is the reason for the
  // refusal.
  expect(await ask('email-save-account', { account: elsewhere })).toEqual(refused);
  const config = { smtpHost: server().host };
  // Another program gets a different error, because the change of server has to be made in the
  // app.
  expect(await ask('email-mcp-configure-account', { accountId: id, config })).toEqual({
    ok: false,
    error: 'Change the mail server in Tarvo locally.',
  });
  expect(server().wire.calls).toBe(calls);
  expect(db.getAccount(id)?.smtp_host).toBe('smtp.shop.example');

  const { password } = server();
  // The same foreign server is accepted once the password comes with the request, since the stored
  // one is not needed then.
  expect(await ask('email-verify-account', { accountId: id, account: form(), password })).toEqual({
    ok: true,
  });
});

test('a login that was typed but never saved verifies no mailbox', async () => {
  const { ask, db, mailbox, host } = senderAt(server());
  const id = mailbox();
  db.getDb().run('UPDATE email_accounts SET verified_at = NULL');
  // This name hides the imported `test` inside this function. The login in it works, but it comes
  // from a form, so `verified_at` stays null. Only the request without `account` tests what is
  // stored, and may mark the mailbox as verified.
  const test = { account: form(), password: server().password };
  expect(await ask('email-verify-account', { ...test, accountId: id })).toEqual({ ok: true });
  expect(db.getAccount(id)?.verified_at).toBeNull();
  expect(await ask('email-verify-account', { accountId: id })).toEqual({ ok: true });
  expect(db.getAccount(id)?.verified_at).toBeTruthy();
  await ask('email-verify-account', { ...test, password: 'wrong' });
  // The arguments are compared completely, so an address or a host name added to this event would
  // fail the test.
  expect(host.trackEvent).toHaveBeenLastCalledWith('email_account_verification_failed', {
    provider_category: 'custom',
    error_code: 'authentication',
  });
});

test('a mailbox in use can be deleted once the user has decided about its e-mails', async () => {
  const { ask, db, mailbox, draft, campaignId, inbox } = senderAt(server());
  const [old, other] = [mailbox('old@shop.example'), mailbox('other@shop.example')];
  // The old mailbox is now used in two ways, by the settings of a campaign and, below, by a draft.
  // The refusal has to name both, so that the user can decide.
  db.updateCampaign(campaignId, { settings: { emailAccountId: old } });
  const { id } = draft('bo@pots.example', { accountId: old });
  const remove = (more = {}) => ask('email-delete-account', { accountId: old, ...more });
  const usage = { campaigns: [{ id: campaignId, name: 'Potters' }], draftCount: 1 };
  expect(await remove()).toEqual({ ok: false, code: 'in_use', ...usage });
  // E-mails cannot move to the mailbox that is being deleted, nor to one that does not exist. Both
  // requests must leave everything in place, or the valid one after them would fail.
  expect(await remove({ reassignTo: old })).toMatchObject({ ok: false });
  expect(await remove({ reassignTo: 'gone' })).toMatchObject({ ok: false });
  expect(await remove({ reassignTo: other })).toEqual({ ok: true, reassigned: true });
  expect(inbox.disconnect).toHaveBeenCalledWith(old);
  expect(db.listAccounts().map(({ id }) => id)).toEqual([other]);
  expect(db.getMessage(id)?.account_id).toBe(other);
  expect(db.getCampaign(campaignId)?.settings?.emailAccountId).toBe(other);
});

test('other programs change and test a mailbox without its password', async () => {
  const { ask, mailbox, db } = senderAt(server());
  const accountId = mailbox();
  // With the inbox off there is no IMAP login to test, which the next answer shows as `imap:
  // null`.
  db.updateInboxAccount(accountId, { inbox_enabled: 0 });
  expect(await ask('email-mcp-configure-account', { accountId, config: { dailyCap: 20 } })).toMatchObject({
    ok: true,
    account: { dailyCap: 20, smtp: { hasStoredCredential: true, verified: true } },
    tests: { smtp: true, imap: null },
  });
  // An empty list of services means both. SMTP works, but the disabled inbox counts as a failure
  // when it is asked for, and one failure makes the whole answer `ok: false`.
  expect(await ask('email-mcp-test-account', { accountId, services: [] })).toEqual({
    ok: false,
    accountId,
    smtp: { ok: true },
    imap: { ok: false, error: 'Reply protection is not enabled.' },
  });
  // `as never` gets a value past the type check that a program without these types could send.
  expect(await ask('email-mcp-test-account', { accountId, services: ['pop3' as never] })).toEqual({
    ok: false,
    error: 'services may contain smtp and imap only',
  });
});
