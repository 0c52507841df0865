// How to send from a mailbox, for each way in which mailboxes log in.

import type { Inbox } from '../inbox/inbox.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { StoredEmailAccount } from '../store/store.ts';
import type { Letter } from './letter.ts';
import { type SmtpLogin, type Submission, submit, tryLogin } from './smtp.ts';

/** The data for a login: from a stored mailbox, or from the form. */
export type MailboxLogin = Pick<
  StoredEmailAccount,
  'smtp_host' | 'smtp_port' | 'smtp_secure' | 'username' | 'secret_enc'
> &
  Partial<StoredEmailAccount>;

export interface MailReceipt {
  /** The new Message-ID, if the server replaced the e-mail's own. */
  messageIdHeader?: string;
  google?: { id: string; threadId?: string | null };
}

interface MailTransport {
  /**
   * Throws when the mailbox cannot send at the moment. A typed password is used instead of the stored one.
   */
  verify(account: MailboxLogin, password?: string): Promise<void>;
  /** An error with `uncertain` means that the e-mail may have been sent nevertheless. */
  handOver(
    account: StoredEmailAccount,
    letter: Letter,
    submission: Pick<Submission, 'message' | 'release' | 'signal'>,
  ): Promise<MailReceipt>;
}

export type MailTransports = Record<StoredEmailAccount['auth_type'], MailTransport>;

export interface MailTransportServices {
  secrets: MailSecrets;
  inbox: Pick<Inbox, 'gmail'>;
}

export function createMailTransports({ secrets, inbox }: MailTransportServices): MailTransports {
  const loginOf = (account: MailboxLogin, password?: string): SmtpLogin => ({
    host: account.smtp_host ?? '',
    port: Number(account.smtp_port) || 465,
    secure: Boolean(account.smtp_secure),
    username: account.username ?? '',
    password: password ?? secrets.decryptSecret(account),
  });

  return {
    password: {
      verify: (account, password) => tryLogin(loginOf(account, password)),

      async handOver(account, { from, to }, { message, release, signal }) {
        let isReleased = false;
        const submission = {
          from: from.address,
          to: to.address,
          message,
          signal,
          release() {
            release();
            isReleased = true;
          },
        };
        try {
          return { messageIdHeader: await submit(loginOf(account), submission) };
        } catch (failure) {
          const { responseCode, response = '' } = failure as { responseCode?: number; response?: string };
          const isRefused = responseCode && !LINE_LOST.test(response);
          if (signal.aborted || !isReleased || isRefused) throw failure;
          throw Object.assign(new Error(BROKEN, { cause: failure }), { uncertain: true });
        }
      },
    },

    google: {
      async verify(account) {
        const { emailAddress } = await inbox.gmail.profile(account as StoredEmailAccount);
        if (emailAddress.toLowerCase() !== account.from_email?.toLowerCase()) {
          throw new Error('Google mailbox identity does not match this sender.');
        }
      },

      async handOver(account, letter, { message, release, signal }) {
        const late = new Promise<never>((_, reject) => {
          signal.addEventListener('abort', () => reject(signal.reason));
        });
        const google = await Promise.race([inbox.gmail.send(account, message, letter, release), late]);
        // The e-mail has been sent, even if this request fails.
        const messageIdHeader = await inbox.gmail.messageIdOf(account, google).catch(() => undefined);
        return { google, messageIdHeader };
      },
    },
  };
}

/**
 * The server lost its connection to the next server, or closed ours without a reason. In both cases the
 * e-mail may have been sent.
 */
const LINE_LOST = /^(?:4\d\d[ -]4\.4\.|421(?![ -]4\.))/;

const BROKEN = 'The connection broke before the mail server confirmed this email.';
