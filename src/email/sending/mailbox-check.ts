// Checks whether a mailbox can send at the moment, and classifies the errors of mail servers.

import { isOutOfReach } from '../gmail/http.ts';
import { isNoSuchMailbox } from '../inbox/delivery-report.ts';
import type { EmailStore } from '../store/store.ts';
import type { MailboxLogin, MailTransports } from './mail-transports.ts';
import { smtpTrouble } from './problems.ts';

export type MailboxCheckResult =
  | { ok: true }
  | { ok: false; error: string; errorCode: string; isMailboxFault: true; isLoginRefused: boolean };

export type MailboxCheck = ReturnType<typeof createMailboxCheck>;

export interface MailboxCheckServices {
  db: Pick<EmailStore, 'setAccountVerified'>;
  transports: MailTransports;
}

export function createMailboxCheck({ db, transports }: MailboxCheckServices) {
  return {
    /** If the login works, this is stored for a saved mailbox. */
    async verifyAccount(account: MailboxLogin, password?: string): Promise<MailboxCheckResult> {
      try {
        await transports[account.auth_type ?? 'password'].verify(account, password);
        if (account.id) db.setAccountVerified(account.id);
        return { ok: true };
      } catch (error) {
        return {
          ok: false,
          ...smtpTrouble(error),
          isMailboxFault: true,
          isLoginRefused: isLoginRefused(error),
        };
      }
    },
  };
}

/**
 * Whether the error concerns the whole mailbox, so that all its e-mails would fail. Never true for an e-mail
 * that may have been sent.
 */
export function isMailboxFault(error: unknown): boolean {
  const failure = (error ?? {}) as SmtpFailure;
  return (
    !failure.uncertain && (MAILBOX_FAULTS.has(failure.code) || hadEnough(failure) || isOutOfReach(error))
  );
}

/** Whether a login is refused permanently, as with a wrong password, and not only for the moment. */
export function isLoginRefused(error: unknown): boolean {
  const { code, responseCode = 0 } = (error ?? {}) as SmtpFailure;
  return code === 'EAUTH' && responseCode >= 500;
}

/** The server refused the recipient immediately. Other servers report this later, with a bounce. */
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
  /** The SMTP command that the server refused. */
  command?: string;
  response?: string;
  uncertain?: boolean;
}

/** The server accepts no more e-mails for now. It can say so at any step, even after the text. */
const hadEnough = ({ command, response = '' }: SmtpFailure) =>
  FOR_NOW.test(response) && (command === 'MAIL FROM' || !OF_RECIPIENT.test(response));

/** Some servers report hourly or daily limits as permanent errors. */
const FOR_NOW =
  /^4\d\d|^5\d\d[ -]5\.4\.5|\b(?:hourly|daily) [\w ]*(?:limit|quota)|\be?mails per (?:hour|day)\b/i;

/** Errors that concern only one recipient. */
const OF_RECIPIENT = /^45\d[ -](?:4\.1\.[1-6]|4\.2\.|.*mailbox.*(?:full|unavailable)|.*over ?quota)/i;

/** Errors for which the server could not be reached, refused to talk, or refused the login. */
const MAILBOX_FAULTS: ReadonlySet<string | undefined> = new Set([
  'EAUTH',
  'ECONNECTION',
  'EDNS',
  'EPROTOCOL',
  'ESOCKET',
  'ETIMEDOUT',
  'ETLS',
]);
