// The one way in which e-mails leave: one at a time, with a pause that a person would need for the next. Each
// is read again at its turn, and goes out only if it is still approved.

import { setTimeout as pause } from 'node:timers/promises';
import { createPacedQueue, TEXT_OPEN } from '../../engine/engine.ts';
import { type EmailSendProgress, messageOf, SENDING_STOPPED } from '../../shared/shared.ts';
import { type Host, isoTime } from '../../store/store.ts';
import { isInboxRead } from '../inbox/eligibility.ts';
import { type AddressedEmail, type EmailStore, loginOf, type StoredEmailAccount } from '../store/store.ts';
import type { EmailSendResult } from './delivery.ts';
import type { HeldBack } from './held-back.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import { emailFailureCode } from './problems.ts';
import { inferZone, sameHourLater } from './send-time.ts';
import type { Sender } from './sender.ts';

export interface Waiting {
  agentId: string;
  messageId: string;
  /** The user has sent this very one, and waits for it. */
  isAsked?: boolean;
}

export interface EmailQueueServices {
  db: EmailStore;
  sender: Pick<Sender, 'sendOne'>;
  mailboxes: MailboxChoice;
  heldBack: HeldBack;
}

export type EmailSendQueue = ReturnType<typeof createEmailSendQueue>;

/** How long a mailbox sends nothing by itself after its server let nobody in, took nothing or broke off. */
const MAILBOX_REST = 15 * 60_000;

const LONGEST_PAUSE_MS = 90_000;

export function createEmailSendQueue(host: Host, services: EmailQueueServices) {
  const { db, sender, mailboxes, heldBack } = services;
  const queue = createPacedQueue<Waiting>(({ messageId }) => messageId);
  let isDraining = false;
  /** The next e-mail leaves no earlier, also when the queue was empty in between. */
  let restsUntil = 0;
  let underWay: Promise<unknown> | undefined;
  let isEnding = false;
  const resting = new Map<string, { state: string; until: number; trouble: string }>();
  /** When an e-mail was the last one before its mailbox had to rest. */
  const failedAt = new Map<string, number>();

  const tell = (progress: EmailSendProgress) =>
    host.emit('outreach-email-progress', { ...progress, remaining: queue.waiting().length });

  async function drain(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    let isDone = false;
    try {
      // A longer rest was begun before the clock was set back.
      const rest = Math.min(restsUntil - Date.now(), LONGEST_PAUSE_MS);
      if (rest > 0) {
        tellOfPause(rest);
        await pause(rest);
      }
      await queue.workOff(sendNext);
      isDone = true;
    } catch (error) {
      console.error(`[email] The send queue stopped: ${messageOf(error)}`);
    } finally {
      isDraining = false;
      host.emit('outreach-email-progress', { phase: 'idle' });
    }
    // Some e-mails may have come while the queue was ending.
    if (isDone && queue.waiting().length > 0) await drain();
  }

  function tellOfPause(waitMs: number): void {
    const [next] = queue.waiting();
    if (!next) return;
    const email = db.getMessage(next.messageId)?.email ?? undefined;
    tell({ phase: 'waiting', ...idsOf(next), email, waitMs, resumeAt: Date.now() + waitMs });
  }

  /** Sends one e-mail, and gives the pause after it. */
  async function sendNext(entry: Waiting): Promise<number> {
    const { agentId, messageId } = entry;
    const message = db.getMessage(messageId);
    if (message?.status !== 'approved') return 0;
    const reason = heldBack(message, entry.isAsked);
    if (reason) {
      giveBack([entry], reason);
      return 0;
    }
    // A planned e-mail joins the queue again after its mailbox's rest.
    if (message.scheduled_at && restOf(accountOf(messageId))) return 0;
    const email = message.email ?? undefined;
    tell({ phase: 'sending', agentId, messageId, email });
    const sending = sender
      .sendOne(messageId, entry.isAsked)
      .catch((error): EmailSendResult => ({ ok: false, error: messageOf(error) }));
    underWay = sending;
    const result = await sending;
    if (result.ok) enterSent(entry, message, result);
    else enterFailure(entry, message, result);
    host.emit('outreach-email-updated', { agentId, messageId });
    // An e-mail that may be out counts as sent: a pause follows.
    if (!result.ok && !result.isUncertain) return 0;
    const waitMs = 30_000 + Math.floor(Math.random() * (LONGEST_PAUSE_MS - 30_000));
    restsUntil = Date.now() + waitMs;
    tellOfPause(waitMs);
    return waitMs;
  }

  function enterSent({ agentId, messageId }: Waiting, message: AddressedEmail, result: EmailSendResult) {
    if (result.warning) host.sendLog({ level: 'warn', msg: result.warning, agentId });
    tell({ phase: 'sent', agentId, messageId, email: message.email ?? undefined });
    host.trackEvent('email_sent', { agent_id: agentId });
    host.trackEvent('outreach_send_succeeded', {
      ...campaignOf(message),
      send_mode: message.scheduled_at ? 'scheduled' : 'manual',
    });
    if (message.scheduled_at) host.emit('calendar-updated', {});
  }

  function enterFailure(entry: Waiting, message: AddressedEmail, result: EmailSendResult): void {
    const { error = 'The email could not be sent.' } = result;
    const account = mailboxes.resolveSendingAccount(message);
    const ofAccount = () =>
      account ? queue.withdraw(({ messageId }) => accountOf(messageId)?.id === account.id) : [];
    if (result.capReached) {
      const kept = [entry, ...ofAccount()];
      for (const { messageId } of kept) postpone(messageId);
      host.emit('calendar-updated', {});
      giveBack(kept, error);
      return;
    }
    if (result.isKeptForPlanned) {
      const isLikeIt = ({ messageId, isAsked }: Waiting) =>
        !isAsked && accountOf(messageId)?.id === account?.id && !db.getMessage(messageId)?.scheduled_at;
      giveBack([entry, ...queue.withdraw(isLikeIt)], error);
      return;
    }
    if (result.protectionBlocked) {
      const isInboxAway = account?.inbox_enabled && !isInboxRead(account);
      if (isInboxAway) block([entry, ...ofAccount()], error);
      else giveBack([entry], error);
      return;
    }
    tell({ phase: 'failed', ...idsOf(entry), email: message.email ?? undefined, error });
    if (!result.isMailboxFault) db.endAsking(entry.messageId, error);
    host.trackEvent('outreach_send_failed', {
      ...campaignOf(message),
      error_code: emailFailureCode(error),
    });
    if (!account || !(result.isMailboxFault || result.isUncertain)) return;
    // The mailbox's other e-mails would fail alike or be in doubt, too, and many refused logins lock it.
    const trouble = result.isMailboxFault ? error : 'The mail server broke off.';
    const until = result.isLoginRefused ? Number.POSITIVE_INFINITY : Date.now() + MAILBOX_REST;
    resting.set(account.id, { state: stateOf(account), until, trouble });
    failedAt.set(entry.messageId, Date.now());
    if (result.isMailboxFault) block(ofAccount(), error);
  }

  /** What went wrong with a mailbox a moment ago, if the user has changed nothing since. */
  function restOf(account: StoredEmailAccount | null): string | undefined {
    const rest = account && resting.get(account.id);
    if (!rest || rest.until <= Date.now() || rest.state !== stateOf(account)) return undefined;
    return Number.isFinite(rest.until)
      ? `Your mailbox is tried again every 15 minutes. Last time: ${rest.trouble}`
      : `Your mailbox is tried again once its login is changed. Last time: ${rest.trouble}`;
  }

  /** Takes e-mails back that the user has to send again, and says why, unless the reason passes by itself. */
  function giveBack(entries: Waiting[], error: string): void {
    if (!isEnding && !PASSING.includes(error))
      for (const { messageId } of entries) db.endAsking(messageId, error);
    block(entries, error);
  }

  function block(entries: Waiting[], error: string): void {
    for (const entry of entries) tell({ phase: 'blocked', ...idsOf(entry), error });
  }

  const accountOf = (messageId: string) => {
    const message = db.getMessage(messageId);
    return message && mailboxes.resolveSendingAccount(message);
  };

  /** Moves a planned e-mail to the same time of another day. */
  function postpone(messageId: string): void {
    const message = db.getMessage(messageId);
    if (message?.status !== 'approved' || !message.scheduled_at) return;
    const { recipientTimezone } = db.getCampaign(message.campaign_id)?.settings ?? {};
    const zone = recipientTimezone === false ? null : inferZone(message.location);
    db.setSchedule(messageId, isoTime(sameHourLater(Date.parse(message.scheduled_at), zone)));
  }

  return {
    /** Stops all e-mails, also the one in hand if its text has not left. Gives the number of the others. */
    cancel(): number {
      const current = queue.inHand();
      const dropped = queue.stop();
      db.forgetAsked();
      const taken = new Set((current ? [current, ...dropped] : dropped).map(({ messageId }) => messageId));
      // Planned e-mails that are due are stopped, too, or the next look would send them after all.
      for (const messageId of taken.union(new Set(db.dueScheduled(isoTime()).map(({ id }) => id)))) {
        const message = db.getMessage(messageId);
        if (!message?.scheduled_at || !['approved', 'sending'].includes(message.status)) continue;
        if (taken.has(messageId) || !heldBack(message)) {
          db.stopPlanned(messageId, SENDING_STOPPED);
        }
      }
      return dropped.length;
    },
    /**
     * Before the application ends: nothing more leaves, and what is on its way learns whether it has arrived.
     */
    async close(): Promise<void> {
      isEnding = true;
      queue.stop();
      await underWay;
    },
    /** False when the e-mail waits already or is being sent. */
    add(entry: Waiting): boolean {
      const known = [queue.inHand(), ...queue.waiting()].find((one) => one?.messageId === entry.messageId);
      if (known && entry.isAsked) known.isAsked = true;
      return queue.add(entry);
    },
    tellQueued({ agentId, messageId }: Waiting, email: string | null): void {
      tell({ phase: 'queued', agentId, messageId, email: email ?? undefined });
    },
    /** For a page that was not open when the e-mails were sent. */
    tellSends(): void {
      if (!isDraining) return;
      for (const entry of queue.waiting()) tell({ phase: 'queued', ...idsOf(entry) });
      const current = queue.inHand();
      if (current) tell({ phase: 'sending', ...idsOf(current) });
      else tellOfPause(Math.max(0, restsUntil - Date.now()));
    },
    /** Begins to send, unless that goes on already. */
    start: () => void drain(),
    withdraw: (messageId: string) => void queue.withdraw((entry) => entry.messageId === messageId),
    /** The user has paused or ended the campaign: nothing more of it leaves, not even what they sent. */
    withdrawCampaign(campaignId: string): void {
      const isOfIt = ({ messageId }: Waiting) => db.getMessage(messageId)?.campaign_id === campaignId;
      const current = queue.inHand();
      if (current && isOfIt(current)) current.isAsked = false;
      const ofIt = db.askedEmails().map(({ id, agent_id }) => ({ agentId: agent_id, messageId: id }));
      for (const { messageId } of ofIt.filter(isOfIt)) db.endAsking(messageId, CAMPAIGN_ENDED);
      block(queue.withdraw(isOfIt), CAMPAIGN_ENDED);
    },
    isInHand: (messageId: string) => queue.inHand()?.messageId === messageId,
    /** Why the e-mail in hand must not leave any more. */
    heldBack(message: AddressedEmail): string | undefined {
      if (isEnding) return ENDING;
      return queue.isStopped() ? SENDING_STOPPED : heldBack(message, queue.inHand()?.isAsked);
    },
    /** Pauses included. */
    isSending: () => isDraining,
    restOf,
    postpone,
    holds: (messageId: string) =>
      [queue.inHand(), ...queue.waiting()].some((entry) => entry?.messageId === messageId),
    /** Failed e-mails come last, the latest at the end: its mail server may never take it. */
    byFailure: (a: { id: string }, b: { id: string }) =>
      (failedAt.get(a.id) ?? 0) - (failedAt.get(b.id) ?? 0),
  };
}

/** Planned and sent e-mails go out after the next start. */
const ENDING = 'The application was closed before this email left.';
const CAMPAIGN_ENDED = 'The campaign of this email was paused or ended.';
/** Reasons that end by themselves. */
const PASSING: readonly string[] = [ENDING, TEXT_OPEN];

const idsOf = ({ agentId, messageId }: Waiting) => ({ agentId, messageId });

/** This changes as well when the user finds out that the same login works again. */
const stateOf = (account: StoredEmailAccount) => `${loginOf(account)} ${account.verified_at}`;

const campaignOf = (message: AddressedEmail) => ({
  agent_id: message.agent_id,
  campaign_id: message.campaign_id,
  sequence_step: message.sequence_step ?? 0,
});
