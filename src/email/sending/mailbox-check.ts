// Whether e-mails could leave a mailbox now, and whose fault it is when they cannot.

import { isOutOfReach } from '../gmail/http.ts';
import { isNoSuchMailbox } from '../inbox/delivery-report.ts';
import type { EmailStore } from '../store/store.ts';
import { friendlySmtpError } from './problems.ts';
import type { MailboxLogin, WaysOut } from './ways-out.ts';

export type MailboxCheckResult =
  { ok: true } | { ok: false; error: string; isMailboxFault: true; isLoginRefused: boolean };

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
        return {
          ok: false,
          error: friendlySmtpError(error),
          isMailboxFault: true,
          isLoginRefused: isLoginRefused(error),
        };
      }
    },
  };
}

/** Whether the mailbox is at fault, so that all its e-mails would fail. Never for one that may be out. */
export function isMailboxFault(error: unknown): boolean {
  const failure = (error ?? {}) as SmtpFailure;
  return (
    !failure.uncertain && (MAILBOX_FAULTS.has(failure.code) || hadEnough(failure) || isOutOfReach(error))
  );
}

/** Whether a login is refused for good, as with a wrong password, and not just for a moment. */
export function isLoginRefused(error: unknown): boolean {
  const { code, responseCode = 0 } = (error ?? {}) as SmtpFailure;
  return code === 'EAUTH' && responseCode >= 500;
}

/** The server has refused the recipient at once, as others do by mail an hour later. */
export function isBounce(error: unknown): boolean {
  const { command, response = '' } = (error ?? {}) as SmtpFailure;
  const [, status] = /^55\d[ -](\d\.\d+\.\d+)?/.exec(response) ?? [];
  if (command !== 'RCPT TO') return false;
  return status
    ? isNoSuchMailbox(status)
    : /^55\d.*(?:no such (?:user|mailbox|recipient)|user unknown)/i.test(response);
}

interface SmtpFailure {
  code?: string;
  responseCode?: number;
  /** What the server was told before it refused. */
  command?: string;
  response?: string;
  uncertain?: boolean;
}

/** The server takes nothing for now. It may say so at any point, also of the text. */
const hadEnough = ({ command, response = '' }: SmtpFailure) =>
  FOR_NOW.test(response) && (command === 'MAIL FROM' || !OF_RECIPIENT.test(response));

/** Some servers call the limits of an hour or a day final. */
const FOR_NOW =
  /^4\d\d|^5\d\d[ -]5\.4\.5|\b(?:hourly|daily) [\w ]*(?:limit|quota)|\be?mails per (?:hour|day)\b/i;

/** Refusals of one recipient: others get their e-mails all the same. */
const OF_RECIPIENT = /^45\d[ -](?:4\.1\.[1-6]|4\.2\.|.*mailbox.*(?:full|unavailable)|.*over ?quota)/i;

/** The server was not reached or not willing to talk, or it refused the login. */
const MAILBOX_FAULTS: ReadonlySet<string | undefined> = new Set([
  'EAUTH',
  'ECONNECTION',
  'EDNS',
  'EPROTOCOL',
  'ESOCKET',
  'ETIMEDOUT',
  'ETLS',
]);
