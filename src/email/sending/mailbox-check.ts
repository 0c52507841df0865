// Whether the user's mail server takes the login of a mailbox, and its password for as long as that needs.

import type { Inbox } from '../inbox/inbox.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore, StoredEmailAccount } from '../store/store.ts';
import { friendlySmtpError } from './problems.ts';
import { type SmtpLogin, tryLogin } from './smtp.ts';

/** What a login needs: a stored mailbox, or what the user has typed so far. */
export type MailboxLogin = Pick<
  StoredEmailAccount,
  'smtp_host' | 'smtp_port' | 'smtp_secure' | 'username' | 'secret_enc'
> &
  Partial<StoredEmailAccount>;

export type MailboxCheckResult = { ok: true } | { ok: false; error: string; isMailboxFault: boolean };

export type MailboxCheck = ReturnType<typeof createMailboxCheck>;

export interface MailboxCheckServices {
  db: Pick<EmailStore, 'setAccountVerified'>;
  secrets: MailSecrets;
  inbox: Pick<Inbox, 'gmail'>;
}

export function createMailboxCheck({ db, secrets, inbox }: MailboxCheckServices) {
  const loginOf = (account: MailboxLogin, password?: string): SmtpLogin => ({
    host: account.smtp_host ?? '',
    port: Number(account.smtp_port) || 465,
    secure: Boolean(account.smtp_secure),
    username: account.username ?? '',
    password: password ?? secrets.decryptSecret(account),
  });

  return {
    loginOf,

    /** Notes the success on a stored mailbox. */
    async verifyAccount(account: MailboxLogin, password?: string): Promise<MailboxCheckResult> {
      try {
        if (account.auth_type === 'google') {
          const { emailAddress } = await inbox.gmail.profile(account as StoredEmailAccount);
          if (emailAddress.toLowerCase() !== account.from_email?.toLowerCase()) {
            throw new Error('Google mailbox identity does not match this sender.');
          }
        } else await tryLogin(loginOf(account, password));
        if (account.id) db.setAccountVerified(account.id);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: friendlySmtpError(error), isMailboxFault: isMailboxFault(error) };
      }
    },
  };
}

/** Nothing is wrong with the e-mail: every other one of the mailbox would fail alike. */
export const isMailboxFault = (error: unknown): boolean =>
  MAILBOX_FAULTS.has((error as { code?: string } | undefined)?.code);

/** Login refused, and server not reached. */
const MAILBOX_FAULTS: ReadonlySet<string | undefined> = new Set([
  'EAUTH',
  'ECONNECTION',
  'EDNS',
  'ESOCKET',
  'ETIMEDOUT',
  'ETLS',
]);
