// The only way to send e-mails: one at a time, with pauses as if a person were writing them. Each is read
// again when its turn comes, and only sent if it is still approved.

import { setTimeout as pause } from 'node:timers/promises';
import { createPacedQueue } from '../../engine/engine.ts';
import {
  DELAYED,
  type EmailSendProgress,
  isTooOld,
  MINUTE,
  type Ms,
  mayLeaveLate,
  messageOf,
  SENDING_STOPPED,
  tooOldText,
} from '../../shared/shared.ts';
import { type Host, isoTime } from '../../store/store.ts';
import { isInboxRead } from '../inbox/eligibility.ts';
import { createRefusedLogins } from '../refused-logins.ts';
import { type AddressedEmail, type EmailStore, loginOf, type StoredEmailAccount } from '../store/store.ts';
import type { ComingTimes } from './coming-times.ts';
import type { EmailSendResult } from './delivery.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import type { FindBlock, SendBlock } from './send-block.ts';
import { dayIn, zoneFor } from './send-time.ts';
import type { Sender } from './sender.ts';

export interface Waiting {
  agentId: string;
  messageId: string;
  /** The user pressed "Send" on this e-mail and is waiting. */
  isAsked?: boolean;
}

export interface EmailQueueServices {
  db: EmailStore;
  sender: Pick<Sender, 'sendOne'>;
  mailboxes: MailboxChoice;
  findBlock: FindBlock;
  times: Pick<ComingTimes, 'giveOut'>;
}

export type EmailSendQueue = ReturnType<typeof createEmailSendQueue>;

/**
 * How long a mailbox sends nothing automatically after its server refused the login, accepted nothing or
 * broke the connection.
 */
const MAILBOX_REST = 15 * MINUTE;
/** The first such rest after a server could not be reached. Each further one is twice as long. */
const SHORT_REST = MINUTE;

interface MailboxRest {
  /** The login that has failed. */
  state: string;
  ms: Ms;
  until: Ms;
  trouble: string;
  /** It ends as soon as there is a network. */
  isOffline?: boolean;
}

const LONGEST_PAUSE_MS = 90_000;
const STOPPED = new Set(['skipped', 'cancelled']);

export function createEmailSendQueue(host: Host, services: EmailQueueServices) {
  const { db, sender, mailboxes, findBlock, times } = services;
  const queue = createPacedQueue<Waiting>(({ messageId }) => messageId);
  let isDraining = false;
  /** When the next e-mail may be sent. Also applies if the queue was empty in between. */
  let restsUntil = 0;
  let currentSend: Promise<unknown> | undefined;
  let isEnding = false;
  const resting = new Map<string, MailboxRest>();
  const logins = createRefusedLogins();
  /** E-mails whose failure made their mailbox pause, and when that was. */
  const failedAt = new Map<string, number>();

  const tell = (progress: EmailSendProgress) =>
    host.emit('outreach-email-progress', {
      ...progress,
      campaignId: db.getMessage(progress.messageId ?? '')?.campaign_id,
      remaining: queue.waiting().length,
    });

  async function drain(): Promise<void> {
    if (isDraining) return;
    isDraining = true;
    let isDone = false;
    try {
      // If the remaining pause is longer than possible, the clock was set back.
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
    // More e-mails may have been added just as the queue ended.
    if (isDone && queue.waiting().length > 0) await drain();
  }

  function tellOfPause(waitMs: number): void {
    const [next] = queue.waiting();
    if (!next) return;
    const email = db.getMessage(next.messageId)?.email ?? undefined;
    tell({ phase: 'waiting', ...idsOf(next), email, waitMs, resumeAt: Date.now() + waitMs });
  }

  /** Sends one e-mail. Returns how long to pause after it. */
  async function sendNext(entry: Waiting): Promise<number> {
    const { agentId, messageId } = entry;
    const message = db.getMessage(messageId);
    if (message?.status !== 'approved') {
      const reason = entry.isAsked && whyStopped(messageId);
      if (reason) tell({ phase: 'blocked', ...idsOf(entry), error: reason });
      return 0;
    }
    const blocked = findBlock(message, entry.isAsked);
    if (blocked) {
      giveBack([entry], blocked.reason, blocked);
      return 0;
    }
    // The computer may have slept for weeks since the e-mail was added.
    if (isTooOld(waitsSince(message))) {
      returnToUser([message]);
      return 0;
    }
    // It got another time after it was added.
    if (message.scheduled_at && Date.parse(message.scheduled_at) > Date.now()) return 0;
    // A delayed e-mail waits for the day of its reader. It is added again then.
    if (!entry.isAsked && hourToWaitFor(message)) return 0;
    // The mailbox is pausing. The planned e-mail is put into the queue again after that.
    if (message.scheduled_at && restOf(accountOf(messageId))) return 0;
    const email = message.email ?? undefined;
    tell({ phase: 'sending', agentId, messageId, email });
    const sending = sender
      .sendOne(messageId, entry.isAsked)
      .catch((error): EmailSendResult => ({ ok: false, error: messageOf(error) }));
    currentSend = sending;
    const result = await sending;
    if (result.ok) recordSent(entry, message, result);
    else recordFailure(entry, message, result);
    host.emit('outreach-email-updated', { agentId, messageId });
    // An e-mail that may have been sent counts as sent, so a pause follows.
    if (!result.ok && !result.isUncertain) return 0;
    const waitMs = 30_000 + Math.floor(Math.random() * (LONGEST_PAUSE_MS - 30_000));
    restsUntil = Date.now() + waitMs;
    tellOfPause(waitMs);
    return waitMs;
  }

  function recordSent({ agentId, messageId }: Waiting, message: AddressedEmail, result: EmailSendResult) {
    if (result.warning) host.sendLog({ level: 'warn', msg: result.warning, agentId });
    const accountId = accountOf(messageId)?.id ?? '';
    logins.forget(accountId);
    resting.delete(accountId);
    tell({ phase: 'sent', agentId, messageId, email: message.email ?? undefined });
    host.trackEvent('email_sent', { agent_id: agentId });
    host.trackEvent('outreach_send_succeeded', {
      ...campaignOf(message),
      send_mode: message.scheduled_at ? 'scheduled' : 'manual',
    });
    if (message.scheduled_at) host.emit('calendar-updated', {});
  }

  function recordFailure(entry: Waiting, message: AddressedEmail, result: EmailSendResult): void {
    const { error = 'The email could not be sent.' } = result;
    const account = mailboxes.resolveSendingAccount(message);
    const ofAccount = () =>
      account ? queue.withdraw(({ messageId }) => accountOf(messageId)?.id === account.id) : [];
    if (result.capReached) {
      const kept = [entry, ...ofAccount()];
      times.giveOut(new Set(kept.map(({ messageId }) => messageId)));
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
      if (!result.isInboxAway) giveBack([entry], error, result);
      else block([entry, ...(account && !isInboxRead(account) ? ofAccount() : [])], error);
      return;
    }
    tell({ phase: 'failed', ...idsOf(entry), email: message.email ?? undefined, error });
    if (!result.isMailboxFault) db.cancelSendRequest(entry.messageId, error);
    host.trackEvent('outreach_send_failed', {
      ...campaignOf(message),
      error_code: result.errorCode ?? (result.cancelled ? 'suppressed' : 'unknown'),
    });
    if (!account || !(result.isMailboxFault || result.isUncertain)) return;
    // The mailbox's other e-mails would fail or become uncertain too, and many refused logins lock a mailbox.
    const trouble = result.isMailboxFault ? error : 'The mail server broke off.';
    const state = stateOf(account);
    if (result.isLoginRefused) logins.record(account.id, state, trouble);
    const ms = restAfter(result, resting.get(account.id)?.ms);
    resting.set(account.id, { state, ms, until: Date.now() + ms, trouble, isOffline: result.isOffline });
    failedAt.set(entry.messageId, Date.now());
    if (result.isMailboxFault) block(ofAccount(), error);
  }

  /** Why an e-mail is not sent any more, if its recipient has answered or must not be written to. */
  function whyStopped(messageId: string): string | undefined {
    const { status = '', email = '', campaign_id: campaignId } = db.getMessage(messageId) ?? {};
    const protection = STOPPED.has(status) ? db.replyProtection(email, campaignId) : null;
    return protection ? `Not sent to ${email}. ${protection.reason}` : undefined;
  }

  /** The mailbox's last error, if it is recent and the user has not changed the mailbox since. */
  function restOf(account: StoredEmailAccount | null): string | undefined {
    const rest = account && resting.get(account.id);
    if (!rest || rest.state !== stateOf(account)) return undefined;
    const often = rest.ms < MAILBOX_REST ? 'within minutes' : 'every 15 minutes';
    const next = rest.isOffline ? 'once there is a network' : often;
    const again = logins.restOf(account.id, rest.state) ?? (rest.until > Date.now() ? next : undefined);
    return again && `Your mailbox is tried again ${again}. Last time: ${rest.trouble}`;
  }

  async function goOnOnline(): Promise<void> {
    const offline = () => [...resting].filter(([, { isOffline }]) => isOffline);
    if (offline().length === 0 || !(await host.hasNetwork())) return;
    for (const [accountId] of offline()) resting.delete(accountId);
  }

  /** Why the mailbox refuses the user's login; undefined if it does not, or if that is not known. */
  const refusedLogin = (account: StoredEmailAccount | null): string | undefined =>
    account ? logins.reasonFor(account.id, stateOf(account)) : undefined;

  /**
   * Removes e-mails from the queue and stores the reason. The user has to send them again, unless the reason
   * is temporary.
   */
  function giveBack(
    entries: Waiting[],
    error: string,
    { isPassing }: Pick<SendBlock, 'isPassing'> = {},
  ): void {
    if (!isEnding && !isPassing) for (const { messageId } of entries) db.cancelSendRequest(messageId, error);
    block(entries, error);
  }

  function block(entries: Waiting[], error: string): void {
    for (const entry of entries) tell({ phase: 'blocked', ...idsOf(entry), error });
  }

  const accountOf = (messageId: string) => {
    const message = db.getMessage(messageId);
    return message && mailboxes.resolveSendingAccount(message);
  };

  const dayOfReader = ({ location, campaign_id }: AddressedEmail) => {
    const zone = zoneFor(location, db.getCampaign(campaign_id)?.settings);
    return { ...dayIn(zone), isKnown: zone !== null };
  };

  /**
   * Why an e-mail that could not leave in time does not leave now either; undefined when it may. A planned one
   * does not wait for the same hour of the next day, since this computer may always be off then. But it may leave
   * then, since users who work in the evening plan e-mails for the evening.
   */
  function hourToWaitFor(message: AddressedEmail): string | undefined {
    const since = waitsSince(message);
    if (!message.scheduled_at) return mayLeaveLate(since) ? undefined : 'It leaves in the morning.';
    const now = Date.now();
    if (now - since < DELAYED) return undefined;
    const planned = new Date(since);
    const sinceItsHour = now - new Date(now).setHours(planned.getHours(), planned.getMinutes());
    const { isWorking, isNow, hours, isKnown } = dayOfReader(message);
    const day = isKnown ? 'day where they are: on working days there' : 'day: on working days';
    return isNow || (isWorking && sinceItsHour >= 0 && sinceItsHour < DELAYED)
      ? undefined
      : `It could not leave at that time. It leaves as soon as this computer is on by ${day}, ${hours}.`;
  }

  /** E-mails that could not leave for days go back to the user, who decides about them again. */
  function returnToUser(old: AddressedEmail[]): void {
    db.getDb().transaction(() => {
      for (const message of old) {
        const what = message.scheduled_at ? 'This was planned for' : 'You sent this on';
        const { isNow, hours, isKnown } = dayOfReader(message);
        const day = isKnown ? 'Where they are, it is day' : 'Late emails leave by day,';
        const night = isNow
          ? ''
          : ` ${day} ${hours}. If this computer is off then, choose an hour yourself, or send it now.`;
        db.returnToUser(message.id, tooOldText(waitsSince(message), what) + night);
      }
    });
    for (const agentId of new Set(old.map(({ agent_id }) => agent_id))) {
      host.emit('outreach-email-updated', { agentId });
    }
    host.emit('calendar-updated', {});
  }

  return {
    hourToWaitFor,
    returnToUser,
    /**
     * Stops all e-mails, including the current one if its text has not been sent yet. Returns the number of
     * the others.
     */
    cancel(): number {
      const current = queue.inHand();
      const dropped = queue.stop();
      db.cancelAllSendRequests();
      const taken = new Set((current ? [current, ...dropped] : dropped).map(({ messageId }) => messageId));
      // Planned e-mails that are due are stopped too. Otherwise they would be put into the queue again.
      for (const messageId of taken.union(new Set(db.dueScheduled(isoTime()).map(({ id }) => id)))) {
        const message = db.getMessage(messageId);
        if (!message?.scheduled_at || !['approved', 'sending'].includes(message.status)) continue;
        if (taken.has(messageId) || !findBlock(message)) {
          db.stopPlanned(messageId, SENDING_STOPPED);
        }
      }
      return dropped.length;
    },
    /**
     * Call this before the application ends. Stops the queue, and waits until it is known whether the current
     * e-mail was delivered.
     */
    async close(): Promise<void> {
      isEnding = true;
      queue.stop();
      await currentSend;
    },
    /** False when the e-mail is already waiting or being sent. */
    add(entry: Waiting): boolean {
      const known = [queue.inHand(), ...queue.waiting()].find((one) => one?.messageId === entry.messageId);
      if (known && entry.isAsked) known.isAsked = true;
      return queue.add(entry);
    },
    tellQueued({ agentId, messageId }: Waiting, email: string | null): void {
      tell({ phase: 'queued', agentId, messageId, email: email ?? undefined });
    },
    /** Tells a newly loaded page which e-mails are being sent. */
    tellSends(): void {
      if (!isDraining) return;
      for (const entry of queue.waiting()) tell({ phase: 'queued', ...idsOf(entry) });
      const current = queue.inHand();
      if (current) tell({ phase: 'sending', ...idsOf(current) });
      else tellOfPause(Math.max(0, restsUntil - Date.now()));
    },
    /** Starts sending, unless that is already happening. */
    start: () => void drain(),
    withdraw: (messageId: string) => void queue.withdraw((entry) => entry.messageId === messageId),
    /**
     * The user has paused or ended the campaign: none of its e-mails is sent any more, not even those that
     * the user sent one by one.
     */
    withdrawCampaign(campaignId: string): void {
      const isOfIt = ({ messageId }: Waiting) => db.getMessage(messageId)?.campaign_id === campaignId;
      const current = queue.inHand();
      if (current && isOfIt(current)) current.isAsked = false;
      const ofIt = db.sendRequests().map(({ id, agent_id }) => ({ agentId: agent_id, messageId: id }));
      for (const { messageId } of ofIt.filter(isOfIt)) db.cancelSendRequest(messageId, CAMPAIGN_ENDED);
      block(queue.withdraw(isOfIt), CAMPAIGN_ENDED);
    },
    isInHand: (messageId: string) => queue.inHand()?.messageId === messageId,
    /** Why the current e-mail must not be sent any more. */
    findBlock(message: AddressedEmail): SendBlock | undefined {
      if (isEnding) return { reason: ENDING };
      return queue.isStopped() ? { reason: SENDING_STOPPED } : findBlock(message, queue.inHand()?.isAsked);
    },
    /** Also true during pauses. */
    isSending: () => isDraining,
    restOf,
    /** Ends the rests of mailboxes that met no network, once there is one. */
    goOnOnline,
    refusedLogin,
    holds: (messageId: string) =>
      [queue.inHand(), ...queue.waiting()].some((entry) => entry?.messageId === messageId),
    /**
     * E-mails that failed come last, the most recent failure at the very end, since its mail server may never
     * accept it.
     */
    byFailure: (a: { id: string }, b: { id: string }) =>
      (failedAt.get(a.id) ?? 0) - (failedAt.get(b.id) ?? 0),
  };
}

/** `before` is how long the mailbox rested the last time, if it has sent nothing since. */
function restAfter({ isOffline, isUncertain, errorCode = '' }: EmailSendResult, before = 0): Ms {
  const isAway = !isOffline && !isUncertain && ['network', 'timeout'].includes(errorCode);
  return isAway ? Math.min(Math.max(SHORT_REST, 2 * before), MAILBOX_REST) : MAILBOX_REST;
}

/** Such e-mails are sent after the next start. */
const ENDING = 'The application was closed before this email left.';
const CAMPAIGN_ENDED = 'The campaign of this email was paused or ended.';

/** When the e-mail should have left. */
export const waitsSince = ({ scheduled_at, asked_at }: AddressedEmail): Ms =>
  Date.parse(scheduled_at ?? asked_at ?? '') || Date.now();

const idsOf = ({ agentId, messageId }: Waiting) => ({ agentId, messageId });

/** Also changes when the user has tested the same login again successfully. */
const stateOf = (account: StoredEmailAccount) => `${loginOf(account)} ${account.verified_at}`;

const campaignOf = (message: AddressedEmail) => ({
  agent_id: message.agent_id,
  campaign_id: message.campaign_id,
  sequence_step: message.sequence_step ?? 0,
});
