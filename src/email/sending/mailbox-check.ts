// Whether e-mails could leave a mailbox now, and whose fault it is when they cannot.

import { isOutOfReach } from '../gmail/http.ts';
import type { EmailStore } from '../store/store.ts';
import { friendlySmtpError } from './problems.ts';
import type { MailboxLogin, WaysOut } from './ways-out.ts';

export type MailboxCheckResult = { ok: true } | { ok: false; error: string; isMailboxFault: true };

export type MailboxCheck = ReturnType<typeof createMailboxCheck>;

export interface MailboxCheckServices {
  db: Pick<EmailStore, 'setAccountVerified'>;
  ways: WaysOut;
}

export function createMailboxCheck({ db, ways }: MailboxCheckServices) {
  return {
    /** Notes the success on a stored mailbox. */
    async verifyAccount(account: MailboxLogin, password?: string): Promise<MailboxCheckResult> {
      try {
        await ways[account.auth_type ?? 'password'].verify(account, password);
        if (account.id) db.setAccountVerified(account.id);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: friendlySmtpError(error), isMailboxFault: true };
      }
    },
  };
}

/** Nothing is wrong with the e-mail: every other one of the mailbox would fail alike. One that may be out is no such thing. */
export function isMailboxFault(error: unknown): boolean {
  const failure = (error ?? {}) as { code?: string; responseCode?: number; uncertain?: boolean };
  const { code, responseCode, uncertain } = failure;
  return !uncertain && (MAILBOX_FAULTS.has(code) || responseCode === CLOSED || isOutOfReach(error));
}

/** "Service not available": the server takes nothing for now, and says so at any point. */
const CLOSED = 421;

/** Server not reached, or not willing to talk, and login refused. */
const MAILBOX_FAULTS: ReadonlySet<string | undefined> = new Set([
  'EAUTH',
  'ECONNECTION',
  'EDNS',
  'EPROTOCOL',
  'ESOCKET',
  'ETIMEDOUT',
  'ETLS',
]);
