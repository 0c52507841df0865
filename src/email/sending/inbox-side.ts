// What sending needs of the side that reads mailboxes.

import type { EmailAccountForm } from '../../shared/shared.ts';
import type { AddressedEmail, StoredEmailAccount } from '../store/store.ts';
import type { Letter } from './letter.ts';

/** Whether an e-mail may go out, as far as answers, opt-outs, bounces and the state of the inbox tell. */
export type SendCheck = { ok: true } | { ok: false; protectionBlocked: true; error: string };

export interface InboxSide {
  /** Reads the mailbox first, where it is connected. */
  beforeSend(message: AddressedEmail, account: StoredEmailAccount): Promise<SendCheck>;
  checkSend(message: AddressedEmail, accountId: string): SendCheck;
  sync(accountId: string): Promise<{ ok: true } | { ok: false; error: string }>;
  disconnect(accountId: string): void;
  /** The id of the saved account; null when the form is none of a Google account. */
  saveGoogleAccount(form: EmailAccountForm): string | null;
  configureInbox(accountId: string, form: EmailAccountForm): void;
  gmail: Gmail;
}

export interface Gmail {
  profile(account: StoredEmailAccount): Promise<{ emailAddress: string }>;
  /**
   * `recheck` throws when the e-mail must stay, up to the moment of the request. An error with `uncertain` says that
   * it may have gone out.
   */
  send(
    account: StoredEmailAccount,
    message: Buffer,
    letter: Pick<Letter, 'gmailThreadId'>,
    recheck: () => void,
  ): Promise<{ id: string; threadId?: string | null }>;
}
