// Sends one e-mail, and never twice. Once the mail server may have received the text, only the server's own
// refusal proves that it was not sent. In all other cases the user has to check.

import { messageOf, tryOrLog } from '../../shared/shared.ts';
import { NO_SUCH_MAILBOX } from '../inbox/delivery-report.ts';
import type { Inbox } from '../inbox/inbox.ts';
import {
  type AddressedEmail,
  type EmailStore,
  IN_DOUBT,
  normEmail,
  type StoredEmailAccount,
} from '../store/store.ts';
import { composeLetter, type Letter, subjectAfter, writeLetter } from './letter.ts';
import type { MailReceipt, MailTransports } from './mail-transports.ts';
import { isBounce, isLoginRefused, isMailboxFault } from './mailbox-check.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import { smtpTrouble } from './problems.ts';
import type { SendBlock } from './send-block.ts';

export interface EmailSendResult {
  ok: boolean;
  /** A message for the user. */
  error?: string;
  /** The same for usage events, which must not contain texts. */
  errorCode?: string;
  /** The draft was cancelled, since nobody with this address may get it. */
  cancelled?: boolean;
  capReached?: boolean;
  /** The rest of today's limit is reserved for planned e-mails. */
  isKeptForPlanned?: boolean;
  /** It is held back for now, for a reason that is not the mail server. */
  protectionBlocked?: boolean;
  /** The only reason is that an inbox cannot be read at the moment. */
  isInboxAway?: boolean;
  /** The reason goes away by itself, so the user need not send the e-mail again. */
  isPassing?: true;
  /** The mail server refused the login or could not be reached, so all e-mails of the mailbox would fail. */
  isMailboxFault?: boolean;
  /** There is no internet connection, so the mail server could not be asked. */
  isOffline?: boolean;
  /** The login would be refused again. It is not retried, since many refusals lock a mailbox. */
  isLoginRefused?: boolean;
  /** The e-mail may have been sent nevertheless. */
  isUncertain?: boolean;
  messageIdHeader?: string;
  /** The e-mail was sent, but this could not be stored completely. */
  warning?: string;
}

export interface DeliveryServices {
  db: EmailStore;
  inbox: Pick<Inbox, 'checkSend'>;
  transports: MailTransports;
  mailboxes: MailboxChoice;
  /** Why an e-mail must not be sent at the moment. */
  findBlock(message: AddressedEmail): SendBlock | undefined;
  hasNetwork(): Promise<boolean>;
}

/** The time limit for sending one e-mail. */
const SEND_TIMEOUT_MS = 90_000;

/** The e-mail was held back, although nothing is wrong with it. */
class Withheld extends Error {
  isInboxAway?: boolean;
  isPassing?: true;
}
/** The user or an answer has changed the e-mail in the meantime. That change is kept. */
class Changed extends Withheld {}

export function createDelivery(services: DeliveryServices) {
  const { db, inbox, transports, mailboxes, findBlock, hasNetwork } = services;

  /** Throws when the e-mail has changed since `taken` was read, or must not be sent any more. */
  function recheck(taken: AddressedEmail, account: StoredEmailAccount): void {
    const now = db.getMessage(taken.id);
    if (now?.status !== taken.status) throw new Changed('This draft was stopped while checking replies.');
    const isSame =
      now.subject === taken.subject &&
      now.body_text === taken.body_text &&
      now.scheduled_at === taken.scheduled_at &&
      normEmail(now.email) === normEmail(taken.email) &&
      mailboxes.resolveSendingAccount(now)?.id === account.id;
    if (!isSame) throw new Changed('This draft was changed before it went out.');
    const block = findBlock(now);
    if (block) throw Object.assign(new Withheld(block.reason), { isPassing: block.isPassing });
    const answer = inbox.checkSend(now, account.id);
    if (!answer.ok) throw Object.assign(new Withheld(answer.error), { isInboxAway: answer.isInboxAway });
  }

  /**
   * E-mails that were sent while the disk was full, with their Message-IDs. They are marked as sent later.
   */
  const unnoted = new Map<string, string>();

  function noteSent(): void {
    for (const [id, messageIdHeader] of unnoted) {
      const changes = tryOrLog('an e-mail that is out', () => db.setStatus(id, 'sent', { messageIdHeader }));
      if (changes === undefined) return;
      unnoted.delete(id);
    }
  }

  /**
   * The e-mail with the subject with which it was really sent. For a follow-up, that can differ from the
   * stored one.
   */
  function asSent(id: string | null): AddressedEmail | null {
    const message = id ? db.getMessage(id) : null;
    if (!message) return null;
    const before = asSent(message.parent_message_id);
    if (!before?.message_id_header) return message;
    return { ...message, subject: subjectAfter(before.subject, message.subject) };
  }

  async function deliver(draft: AddressedEmail, account: StoredEmailAccount): Promise<EmailSendResult> {
    const { id, prospect_id: prospectId } = draft;
    const parent = asSent(draft.parent_message_id);
    const letter = writeLetter(draft, account, parent, db.getCampaign(draft.campaign_id));
    let taken = draft;
    let receipt: MailReceipt;
    try {
      recheck(taken, account);
      // Stored before the e-mail is sent, so that even an immediate answer is recognised.
      db.setStatus(id, 'sending', { accountId: account.id, messageIdHeader: letter.messageId });
      taken = { ...draft, status: 'sending' };
      receipt = await handOver(letter, account, () => recheck(taken, account));
    } catch (failure) {
      const mayBeOffline = isMailboxFault(failure) && !isLoginRefused(failure);
      const isOffline = mayBeOffline && !(await hasNetwork());
      return recordFailure(taken, account, failure, isOffline ? OFFLINE : smtpTrouble(failure));
    }

    const { messageIdHeader = letter.messageId, google } = receipt;
    try {
      db.setStatus(id, 'sent', { messageIdHeader, inReplyToHeader: letter.inReplyTo });
      if (google) db.setGoogleDelivery(id, google);
      db.addEvent({ messageId: id, prospectId, type: 'sent' });
      db.bumpAccountSent(account.id);
      db.setAccountWarmupStarted(account.id);
      return { ok: true, messageIdHeader };
    } catch (failure) {
      console.warn(`[email] ${id} is out, but not all of it is noted: ${messageOf(failure)}`);
      unnoted.set(id, messageIdHeader);
      noteSent();
      return { ok: true, messageIdHeader, warning: NOT_NOTED };
    }
  }

  /** An error with `uncertain` means that the e-mail may have been sent nevertheless. */
  async function handOver(
    letter: Letter,
    account: StoredEmailAccount,
    mayGo: () => void,
  ): Promise<MailReceipt> {
    const giveUp = new AbortController();
    const { signal } = giveUp;
    let isReleased = false;
    const release = () => {
      signal.throwIfAborted();
      mayGo();
      isReleased = true;
    };
    const isLate = () =>
      giveUp.abort(Object.assign(new Error(NO_ANSWER), { code: 'ETIMEDOUT', uncertain: isReleased }));
    const timer = setTimeout(isLate, SEND_TIMEOUT_MS);
    try {
      const message = await composeLetter(letter);
      return await transports[account.auth_type].handOver(account, letter, { message, release, signal });
    } finally {
      clearTimeout(timer);
    }
  }

  function recordFailure(
    taken: AddressedEmail,
    account: StoredEmailAccount,
    failure: unknown,
    trouble: ReturnType<typeof smtpTrouble>,
  ) {
    const { id, campaign_id: campaignId, prospect_id: prospectId, status } = taken;
    const isChanged = failure instanceof Changed;
    const protectionBlocked = failure instanceof Withheld;
    const isUncertain = Boolean((failure as { uncertain?: boolean }).uncertain);
    const error = protectionBlocked ? failure.message : trouble.error;
    if (isUncertain) {
      // The hold is stored first. Without it, a failed e-mail could be sent again.
      db.recordReplyDecision({
        ...IN_DOUBT,
        email: normEmail(taken.email),
        campaignId,
        prospectId,
        messageId: id,
      });
      // The provider's daily limit includes this e-mail if it arrived.
      db.bumpAccountSent(account.id);
    }
    const isOurs = db.getMessage(id)?.status === status && !(isChanged && status === 'approved');
    if (isOurs) {
      // An e-mail that was planned or sent by the user waits until its mailbox works again.
      const waits = protectionBlocked || isMailboxFault(failure);
      // In a deleted campaign, nobody would find a waiting e-mail again.
      const kept = db.getCampaign(campaignId) ? 'approved' : 'cancelled';
      // If the e-mail is also held back, that reason is shown: it does not go away by itself, unlike a mail
      // server's error.
      const reason = (waits && findBlock(taken)?.reason) || error;
      db.setStatus(id, waits ? kept : 'failed', { error: isChanged ? null : reason });
    }
    if (isBounce(failure)) {
      const bounce = { kind: 'bounced', reason: NO_SUCH_MAILBOX, messageId: id } as const;
      db.recordReplyDecision({ email: normEmail(taken.email), campaignId, prospectId, ...bounce });
    }
    return {
      ok: false,
      error,
      errorCode: trouble.errorCode,
      protectionBlocked,
      isInboxAway: (failure as Withheld).isInboxAway,
      isPassing: (failure as Withheld).isPassing,
      isUncertain,
      isMailboxFault: isMailboxFault(failure),
      isOffline: trouble === OFFLINE,
      isLoginRefused: isLoginRefused(failure),
    };
  }

  return { deliver, noteSent };
}

const OFFLINE = { error: 'There is no internet connection.', errorCode: 'network' } as const;
const NO_ANSWER = 'The mail server stopped responding while sending.';
const NOT_NOTED = 'Mail server accepted this email, but local bookkeeping needs attention.';
