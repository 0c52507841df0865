// Requests about the user's mailboxes. Passwords are never part of an answer, and are never sent to a server
// that they were not entered for.

import {
  answerTo,
  type EmailAccountForm,
  type Handlers,
  type IpcResult,
  orRefusal,
  type PublicAccountChange,
  type PublicEmailAccount,
  tryOrLog,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Inbox } from '../inbox/inbox.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import { effectiveCap, isOneAddress, type Sending, smtpProviderCategory } from '../sending/sending.ts';
import { type EmailStore, loginOf, type StoredEmailAccount } from '../store/store.ts';
import { isKnownHost, NEW_SERVER } from './known-hosts.ts';
import { configure, publicAccount } from './outside-rules.ts';

/**
 * Answers requests about mailboxes, both from the app's own page and from programs outside. Either
 * way of saving ends alike: the account is stored, its inbox is configured, and `isVerified` tests
 * the login and compares it with the account as it was before. The earlier account must therefore
 * be read before the save. A failed login does not undo a save, it only shows in the answer. The
 * store holds the state, so accounts are read from it again after they were saved.
 */
export interface AccountServices {
  db: EmailStore;
  secrets: MailSecrets;
  sending: Pick<Sending, 'verifyAccount' | 'remainingToday' | 'unplannedToday'>;
  inbox: Pick<Inbox, 'sync' | 'disconnect' | 'saveGoogleAccount' | 'configureInbox'>;
}

type Tested = { ok: true } | { ok: false; error: string; errorCode?: string };
type OutsideTests = { accountId: string; smtp?: Tested; imap?: Tested };

const refuse = (error: string) => ({ ok: false, error }) as const;

export function accountRequests(host: Host, services: AccountServices): Handlers {
  const { db, secrets, sending, inbox } = services;

  async function test(account: Parameters<Sending['verifyAccount']>[0], password?: string): Promise<Tested> {
    const result = await sending.verifyAccount(account, password);
    return result.ok ? { ok: true } : { ...refuse(result.error), errorCode: result.errorCode };
  }

  /** Tests a mailbox that has just been saved. It stays saved when its login fails. */
  async function isVerified(id: string, before: StoredEmailAccount | null): Promise<boolean> {
    const account = db.getAccount(id);
    // An account that is gone gives false and a passed test gives true; only a failed test goes on
    // to the check below.
    if (!account || (await test(account)).ok) return account !== null;
    // If the login has not changed, the server may just be unavailable, so the earlier success stays.
    if (!before || loginOf(before) !== loginOf(account)) db.setAccountVerified(id, false);
    return false;
  }

  // The sync is not awaited, so the answer to a save does not wait for it. The flag comes from the
  // store and thus reflects the settings just saved.
  const syncInBackground = (id: string) => {
    if (db.getAccount(id)?.inbox_enabled) void inbox.sync(id);
  };

  // An answer with `ok: true` and `verified: false` means that the mailbox is stored but its login
  // did not work. The checks come before the write, so a refused form changes nothing.
  async function save(
    form: EmailAccountForm,
    password?: string,
  ): Promise<IpcResult<{ id: string; verified: boolean }>> {
    const { physicalAddress = '', fromName, fromEmail, smtpHost, username } = form;
    if (!fromName?.trim()) return refuse('A From name is required: it also signs your emails.');
    if (!physicalAddress.trim()) {
      return refuse('A physical mailing address is required (CAN-SPAM). Add your business address.');
    }
    // Read before anything is written, because `isVerified` needs the old login to decide whether
    // a failed test removes the verified mark.
    const stored = db.getAccount(form.id);
    // An id means that the inbox module has already saved the account, so the checks of servers
    // and passwords below do not apply to it.
    const googleId = inbox.saveGoogleAccount(form);
    if (googleId) {
      const verified = await isVerified(googleId, stored);
      syncInBackground(googleId);
      return { ok: true, id: googleId, verified };
    }
    // These must be in the form even for an existing mailbox: unlike in `configure`, missing
    // values are not filled in from the stored account.
    if (!fromEmail?.trim() || !smtpHost?.trim() || !username?.trim()) {
      return refuse('From email, SMTP host, and username are required.');
    }
    if (!isOneAddress(fromEmail.trim())) return refuse('That does not look like a valid email address.');
    if (!form.id && !password) return refuse('Password is required for a new account.');
    if (form.id && !stored) return refuse('Email account not found');
    // This has to happen before the save, since `isVerified` then logs in at the new host at once.
    if (stored && !isForItsServers(stored, form, password)) return refuse(NEW_SERVER);

    const secretEnc = password ? secrets.encryptSecret(password) : '';
    const id = db.saveAccount({
      ...form,
      fromName,
      fromEmail,
      smtpHost: smtpHost.trim(),
      imapHost: form.imapHost?.trim(),
      physicalAddress,
      secretEnc,
    });
    inbox.configureInbox(id, form);
    // The event contains the provider's category, not the address. A missing port counts as 465
    // and is reported as `implicit_tls`, while 587 gives `starttls`.
    host.trackEvent('email_account_saved', {
      provider_category: smtpProviderCategory(smtpHost),
      tls_mode: (form.smtpPort || 465) === 465 ? 'implicit_tls' : 'starttls',
    });
    const verified = await isVerified(id, stored);
    syncInBackground(id);
    return { ok: true, id, verified };
  }

  // Tests the typed values if there is a form, and otherwise the stored mailbox. Nothing from the
  // form is saved.
  async function verify(
    payload: { accountId?: string; account?: EmailAccountForm; password?: string } = {},
  ): Promise<IpcResult> {
    const { accountId, account: form, password } = payload;
    const stored = db.getAccount(accountId);
    if (!form && !stored) return refuse('Account not found');
    const smtpHost = form ? form.smtpHost : stored?.smtp_host;
    // Without a typed password, `typed` fills in the stored one, so an unknown host is refused
    // before any connection. If both stored servers are in example.com, mail.example.com is
    // tested, but smtp.example.org is refused.
    const result: Tested =
      form && stored && !password && !isKnownHost(form.smtpHost, stored)
        ? refuse(NEW_SERVER)
        : await test(form ? typed(form, stored) : (stored as StoredEmailAccount), password || undefined);
    // Refusals for a new server are counted too; they have no code of their own and appear as
    // `unknown`.
    host.trackEvent(`email_account_verification_${result.ok ? 'succeeded' : 'failed'}`, {
      provider_category: smtpProviderCategory(smtpHost),
      error_code: result.ok ? null : (result.errorCode ?? 'unknown'),
    });
    return result.ok ? result : refuse(result.error);
  }

  async function configureFromOutside(
    accountId: string,
    config: PublicAccountChange,
  ): Promise<IpcResult<{ account: PublicEmailAccount; tests: { smtp: boolean; imap: boolean | null } }>> {
    const stored = db.getAccount(String(accountId));
    // Throws on an invalid change before anything is written, so the mailbox then stays as it was.
    const account = configure(stored, config);
    const { id } = account;
    db.saveAccount({ ...account, secretEnc: '' });
    inbox.configureInbox(id, account);
    const smtp = await isVerified(id, stored);
    // Null means that reply protection is off and no test took place; false means that the test
    // failed.
    const imap = db.getAccount(id)?.inbox_enabled ? (await inbox.sync(id)).ok : null;
    host.emit('outreach-email-updated', {});
    // Read again because the tests can change the stored status, and the account may have been
    // deleted while they ran.
    const saved = db.getAccount(id);
    if (!saved) return refuse('Email account not found');
    return { ok: true, account: publicAccount(saved, saved), tests: { smtp, imap } };
  }

  async function testFromOutside(
    accountId: string,
    services: unknown,
  ): Promise<IpcResult<OutsideTests, OutsideTests>> {
    const account = db.getAccount(accountId);
    if (!account) return refuse('Email account not found');
    // A missing or empty list asks for both tests.
    const named = Array.isArray(services) && services.length > 0 ? services : ['smtp', 'imap'];
    if (!named.every((name) => name === 'smtp' || name === 'imap')) {
      return refuse('services may contain smtp and imap only');
    }
    const smtp = named.includes('smtp') ? await test(account) : undefined;
    // If reply protection is off, a requested IMAP test counts as failed, not as skipped.
    const watch = () =>
      account.inbox_enabled ? inbox.sync(accountId) : refuse('Reply protection is not enabled.');
    const imap: Tested | undefined = named.includes('imap') ? await watch() : undefined;
    // A test that was not requested is undefined and does not count against the result: with only
    // `smtp` named, that test alone decides.
    const ok = smtp?.ok !== false && imap?.ok !== false;
    return { ok, accountId, smtp, imap };
  }

  return {
    'email-list-accounts': orRefusal(
      () => {
        // Called once for the whole list; the function it returns is then applied to each account.
        // Its result is cut off at zero below.
        const unplannedToday = sending.unplannedToday();
        const accounts = db.listAccounts().map((account) => ({
          ...account,
          remainingToday: sending.remainingToday(account),
          unplannedToday: Math.max(0, unplannedToday(account)),
          effectiveCap: effectiveCap(account),
        }));
        return { ok: true, accounts };
      },
      { accounts: [] },
    ),
    'email-save-account': ({ account, password }) => answerTo(save(account ?? {}, password)),
    'email-verify-account': (payload) => answerTo(verify(payload)),
    'email-account-usage': orRefusal(({ accountId }) => ({ ok: true, ...db.accountUsage(accountId) }), {
      campaigns: [],
      draftCount: 0,
    }),

    'email-delete-account': orRefusal(({ accountId, reassignTo, force }) => {
      // Read before anything is moved or deleted, since the event at the end still reports these
      // numbers.
      const usage = db.accountUsage(accountId);
      const isUsed = usage.campaigns.length > 0 || usage.draftCount > 0;
      // The usage goes along so that the page can offer a choice. A mailbox with no campaigns but
      // two drafts is refused here until the request has `force` or `reassignTo`.
      if (isUsed && !force && !reassignTo) return { ok: false, code: 'in_use', ...usage };
      // The move must precede the deletion. It also takes place when `force` is set, and an
      // invalid target stops the deletion.
      if (reassignTo) {
        if (reassignTo === accountId) return refuse('Pick a different mailbox to move them to.');
        if (!db.getAccount(reassignTo)) return refuse('That sending account no longer exists.');
        db.reassignAccount(accountId, reassignTo);
      }
      tryOrLog('the inbox of a deleted mailbox', () => inbox.disconnect(accountId));
      db.deleteAccount(accountId);
      host.trackEvent('email_account_deleted', {
        reassigned: Boolean(reassignTo),
        campaigns: usage.campaigns.length,
        drafts: usage.draftCount,
      });
      return { ok: true, reassigned: Boolean(reassignTo) };
    }),

    'email-mcp-list-accounts': orRefusal(
      () => ({
        ok: true,
        accounts: db.listAccounts().flatMap((listed) => {
          // The listed account supplies the visible values, the stored one only tells which
          // passwords exist. An account that is no longer found is left out.
          const stored = db.getAccount(listed.id);
          return stored ? [publicAccount(listed, stored)] : [];
        }),
        credentialPolicy: 'Passwords are entered locally in Tarvo and are never returned through MCP.',
      }),
      { accounts: [] },
    ),
    'email-mcp-configure-account': ({ accountId, config }) =>
      answerTo(configureFromOutside(accountId, config)),
    'email-mcp-test-account': ({ accountId, services }) => answerTo(testFromOutside(accountId, services)),
  };
}

/** Whether all stored passwords that are kept would still go to a server that this mailbox already had. */
function isForItsServers(stored: StoredEmailAccount, form: EmailAccountForm, password?: string): boolean {
  const { smtpHost, imapHost, inboxPassword, clearInboxPassword } = form;
  const staysForSending = stored.secret_enc && !password;
  if (staysForSending && !isKnownHost(smtpHost, stored)) return false;
  // Without a password of its own, the inbox uses the one for sending.
  const ownForInbox = clearInboxPassword ? null : inboxPassword || stored.inbox_secret_enc;
  // A separate inbox password that is kept ties the IMAP host to the known domains, even if a new
  // sending password was typed. Without a separate one, typing a new sending password frees both
  // hosts.
  const staysForInbox = ownForInbox ? !inboxPassword : staysForSending;
  // Without an IMAP host there is no server that could receive the password.
  return !staysForInbox || !imapHost || isKnownHost(imapHost, stored);
}

/**
 * The values of the form, with the stored password if none was typed. It has no id, so the result of a test
 * is not stored.
 */
const typed = (form: EmailAccountForm, stored: StoredEmailAccount | null) => ({
  smtp_host: form.smtpHost ?? '',
  smtp_port: form.smtpPort || 465,
  smtp_secure: form.smtpSecure === false ? 0 : 1,
  username: form.username ?? '',
  secret_enc: stored?.secret_enc ?? '',
});
