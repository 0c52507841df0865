/*
 * Checks what programs outside the app may change about a mailbox and what they may see of it.
 * `stored` saves a mailbox in a temporary database and reads it back, so the rules get a real row.
 * `configure` combines that row with a change and returns the complete settings, or throws;
 * `publicAccount` makes the view without secrets. The last table checks how a host name is reduced
 * to its domain.
 */
import { expect, test } from 'vitest';
import { registrableDomain } from '../../../src/email/accounts/known-hosts.ts';
import { configure, publicAccount } from '../../../src/email/accounts/outside-rules.ts';
import type { PublicAccountChange } from '../../../src/shared/shared.ts';
import { MAILBOX, temporaryEmails } from '../store/temporary.ts';

function stored(more = {}) {
  const db = temporaryEmails();
  const id = db.saveAccount({
    ...MAILBOX,
    smtpHost: 'smtp.shop.example',
    username: 'ada',
    secretEnc: 'sealed',
    ...more,
  });
  const account = db.getAccount(id);
  // `getAccount` may return nothing, and this check narrows the type for the callers.
  if (!account) throw new Error('It was not saved.');
  return account;
}

test('settings that are not named do not change', () => {
  const account = stored({ imapHost: 'imap.shop.example', signatureText: 'Ada\nPots' });
  expect(configure(account, {})).toMatchObject({
    id: account.id,
    fromName: 'Ada',
    smtpHost: 'smtp.shop.example',
    smtpPort: 465,
    imapPort: 993,
    imapSecure: true,
    inboxEnabled: false,
    signatureText: 'Ada\nPots',
    dailyCap: 50,
    unsubscribeEnabled: true,
    clearInboxPassword: false,
  });
  // The address is put in lower case, and 250 is the highest cap that is still accepted. The text
  // 'true' is not the value true, so it turns `smtpSecure` off.
  const change = { fromEmail: 'ADA@Shop.example', dailyCap: 250, smtpSecure: 'true' as never };
  expect(configure(account, change)).toMatchObject({
    fromEmail: 'ada@shop.example',
    dailyCap: 250,
    smtpSecure: false,
  });
});

test('a value that only the window can set does not prevent other changes', () => {
  // A cap of 400 and an address with a line break are refused when a change names them. Here they
  // are already stored and the change names only `label`, so they are carried over as they are.
  const own = { dailyCap: 400, fromEmail: 'ada@töpferei.example', physicalAddress: '1 Main Street\nTown' };
  expect(configure(stored(own), { label: 'Pots' })).toMatchObject({ ...own, label: 'Pots' });
});

const ELSEWHERE = 'Change the mail server in Tarvo locally.';

// `toThrow` looks for a part of the message, so a path or the start of a sentence is enough.
// Secrets are found at any depth, and the position in a list is part of the path, as in
// "inboxFolders.0.accessToken". The last host begins with the stored one but lies under
// "evil.example", so comparing only the beginnings would let it through. A sender address at the
// new domain does not help either.
test.each<[unknown, string]>([
  [{ smtp: { password: 'x' } }, '(smtp.password)'],
  [{ inboxFolders: [{ accessToken: 'x' }] }, '(inboxFolders.0.accessToken)'],
  [{ 'refresh-token': 'x' }, '(refresh-token)'],
  [{ enabled: true }, 'Unknown settings: enabled. Known are label, '],
  [{ fromEmail: 'ada' }, 'fromEmail must be a valid email address'],
  [{ dailyCap: 0 }, 'dailyCap must be between 1 and 250'],
  [{ dailyCap: 2.5 }, 'dailyCap must be between 1 and 250'],
  [{ smtpPort: 0 }, 'smtpPort must be between 1 and 65535'],
  [{ smtpPort: true }, 'smtpPort must be between 1 and 65535'],
  [{ imapPort: 70_000 }, 'imapPort must be between 1 and 65535'],
  [{ inboxFolders: ['INBOX', ' '] }, 'inboxFolders must contain at most 100 folder names'],
  [{ physicalAddress: '1 Main Street\nTown' }, 'physicalAddress is invalid'],
  [{ username: ' ' }, 'username is required'],
  [{ fromName: '' }, 'fromName is required'],
  [{ unsubscribeText: 'Have a nice day' }, 'unsubscribeText must ask people to reply'],
  [{ inboxEnabled: true }, 'imapHost is required when reply protection is enabled'],
  [{ smtpHost: 'smtp.evil.example' }, ELSEWHERE],
  [{ imapHost: 'imap.evil.example', fromEmail: 'ada@evil.example' }, ELSEWHERE],
  [{ smtpHost: 'smtp.shop.example.evil.example' }, ELSEWHERE],
])('%j is refused', (change, error) => {
  expect(() => configure(stored(), change as PublicAccountChange)).toThrow(error);
});

test('a mailbox without a password may move to another server', () => {
  // Without a stored password, there is nothing that a new server could receive.
  expect(configure(stored({ secretEnc: '' }), { smtpHost: 'mail.other.example' }).smtpHost).toBe(
    'mail.other.example',
  );
  // Using the SMTP password for IMAP requires that there is one. If so, `clearInboxPassword` is
  // set, so that no separate password remains beside it.
  const change = { inboxEnabled: true, imapHost: 'imap.shop.example', reuseSmtpPasswordForImap: true };
  expect(() => configure(stored({ secretEnc: '' }), change)).toThrow('No stored SMTP password is available');
  expect(configure(stored(), change).clearInboxPassword).toBe(true);
});

test('other programs see whether there is a password, but never the password', () => {
  const account = stored();
  // A separate inbox password comes first, then the SMTP password; "missing" means that there is
  // neither.
  const sources = [
    [account, 'smtp'],
    [{ ...account, inbox_secret_enc: 'sealed' }, 'separate'],
    [{ ...account, secret_enc: '' }, 'missing'],
  ] as const;
  for (const [each, credentialSource] of sources) {
    const view = publicAccount(each, each);
    expect(view.imap.credentialSource).toBe(credentialSource);
    expect(JSON.stringify(view)).not.toContain('sealed');
  }
});

// Under "co.uk" and "duckdns.org" different people have their own names, so one more part is kept.
// Case and a final dot do not count. An IP address stays whole, since its last two numbers would
// match unrelated servers.
test.each([
  ['smtp.shop.example', 'shop.example'],
  ['SMTP.web.de.', 'web.de'],
  ['mail.shop.co.uk', 'shop.co.uk'],
  ['smtp.ada.duckdns.org', 'ada.duckdns.org'],
  ['localhost', 'localhost'],
  ['10.0.0.1', '10.0.0.1'],
])('%s belongs to the domain %s', (host, domain) => {
  expect(registrableDomain(host)).toBe(domain);
});
