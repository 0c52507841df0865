// Hands one e-mail over, and never twice: once its text may have reached the mail server, only the server's
// own refusal says that nothing went out. All else is for the user to look up.

import { messageOf, quietly } from '../../shared/shared.ts';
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
import { isBounce, isLoginRefused, isMailboxFault } from './mailbox-check.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import { friendlySmtpError } from './problems.ts';
import type { Handed, WaysOut } from './ways-out.ts';

export interface EmailSendResult {
  ok: boolean;
  /** A sentence for the user. */
  error?: string;
  /** The draft was cancelled: nobody at this address may get it. */
  cancelled?: boolean;
  capReached?: boolean;
  /** What the mailbox may still send today is kept for planned e-mails. */
  isKeptForPlanned?: boolean;
  /** Something else than the mail server keeps it back for now. */
  protectionBlocked?: boolean;
  /** The mail server refused the login, or could not be reached: every e-mail of the mailbox would fail. */
  isMailboxFault?: boolean;
  /** The login would be refused again: many refused logins lock a mailbox. */
  isLoginRefused?: boolean;
  /** The e-mail may have gone out all the same. */
  isUncertain?: boolean;
  messageIdHeader?: string;
  /** The e-mail is out, but not all of that could be noted. */
  warning?: string;
}

export interface DeliveryServices {
  db: EmailStore;
  inbox: Pick<Inbox, 'checkSend'>;
  ways: WaysOut;
  mailboxes: MailboxChoice;
  /** Why an e-mail must not leave, as things stand now. */
  heldBack(message: AddressedEmail): string | undefined;
}

/** The longest that a submission may take. */
const SEND_TIMEOUT_MS = 90_000;

/** Keeps an e-mail back without a fault of its own. */
class Withheld extends Error {}
/** The user or an answer has changed the e-mail meanwhile, and that counts. */
class Changed extends Withheld {}

export function createDelivery(services: DeliveryServices) {
  const { db, inbox, ways, mailboxes, heldBack } = services;

  /** Throws when an e-mail must not go out as it was when it was taken up. */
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
    const reason = heldBack(now);
    if (reason) throw new Withheld(reason);
    const answer = inbox.checkSend(now, account.id);
    if (!answer.ok) throw new Withheld(answer.error);
  }

  /** E-mails that left while the disk was full, with their Message-IDs, to be noted as sent later. */
  const unnoted = new Map<string, string>();

  function noteSent(): void {
    for (const [id, messageIdHeader] of unnoted) {
      const changes = quietly('an e-mail that is out', () => db.setStatus(id, 'sent', { messageIdHeader }));
      if (changes === undefined) return;
      unnoted.delete(id);
    }
  }

  /** The e-mail with the subject that it was sent with: the user may have given a follow-up another one. */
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
    let handed: Handed;
    try {
      recheck(taken, account);
      // Noted before the e-mail is handed over, so that an answer that comes at once is known as one.
      db.setStatus(id, 'sending', { accountId: account.id, messageIdHeader: letter.messageId });
      taken = { ...draft, status: 'sending' };
      handed = await handOver(letter, account, () => recheck(taken, account));
    } catch (failure) {
      return enterFailure(taken, account, failure);
    }

    const { messageIdHeader = letter.messageId, google } = handed;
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

  /** An error says with `uncertain` that the e-mail may have gone out. */
  async function handOver(letter: Letter, account: StoredEmailAccount, mayGo: () => void): Promise<Handed> {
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
      return await ways[account.auth_type].handOver(account, letter, { message, release, signal });
    } finally {
      clearTimeout(timer);
    }
  }

  function enterFailure(taken: AddressedEmail, account: StoredEmailAccount, failure: unknown) {
    const { id, campaign_id: campaignId, prospect_id: prospectId, status } = taken;
    const isChanged = failure instanceof Changed;
    const protectionBlocked = failure instanceof Withheld;
    const isUncertain = Boolean((failure as { uncertain?: boolean }).uncertain);
    const error = protectionBlocked ? failure.message : friendlySmtpError(failure);
    if (isUncertain) {
      // The hold is noted first: a failed e-mail without one could be sent again.
      db.recordReplyDecision({
        ...IN_DOUBT,
        email: normEmail(taken.email),
        campaignId,
        prospectId,
        messageId: id,
      });
      // The provider counts it if it arrived.
      db.bumpAccountSent(account.id);
    }
    const isOurs = db.getMessage(id)?.status === status && !(isChanged && status === 'approved');
    if (isOurs) {
      // An e-mail that the user has planned or sent waits until its mailbox works again.
      const waits = protectionBlocked || isMailboxFault(failure);
      // Nobody would find the e-mail again in a deleted campaign.
      const kept = db.getCampaign(campaignId) ? 'approved' : 'cancelled';
      // A hold is the better reason to show: the trouble of a mail server passes by itself.
      const reason = (waits && heldBack(taken)) || error;
      db.setStatus(id, waits ? kept : 'failed', { error: isChanged ? null : reason });
    }
    if (isBounce(failure)) {
      const bounce = { kind: 'bounced', reason: NO_SUCH_MAILBOX, messageId: id } as const;
      db.recordReplyDecision({ email: normEmail(taken.email), campaignId, prospectId, ...bounce });
    }
    return {
      ok: false,
      error,
      protectionBlocked,
      isUncertain,
      isMailboxFault: isMailboxFault(failure),
      isLoginRefused: isLoginRefused(failure),
    };
  }

  return { deliver, noteSent };
}

const NO_ANSWER = 'The mail server stopped responding while sending.';
const NOT_NOTED = 'Mail server accepted this email, but local bookkeeping needs attention.';
