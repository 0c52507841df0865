// Sends waiting messages one after the other at a human pace. Each is a job of the run queue, so that other
// texts and agents can use the page between two of them. It is read again when its turn comes.

import { setTimeout as pause } from 'node:timers/promises';
import { RateLimitError } from '../browser/browser.ts';
import {
  ACCOUNT_RESTS,
  createPacedQueue,
  type Engine,
  type InTurn,
  recordIfSiteLimit,
  type SendOutcome,
  type SentNow,
  type SharedPage,
} from '../engine/engine.ts';
import type { Outreach, SendRequest, StoredSendRequest } from '../outreach/outreach.ts';
import {
  accountOf,
  asSentence,
  friendlySendError,
  isTooOld,
  type MessageStatus,
  MINUTE,
  mayLeaveLate,
  messageOf,
  type OutreachSendProgress,
  SENDING_STOPPED,
  several,
  siteName,
  tooOldText,
  tryOrLog,
} from '../shared/shared.ts';
import { OTHER_LANGUAGE, PERSON_GONE } from '../sites/sites.ts';
import { findAgent, type Host } from '../store/store.ts';
import { type Delivery, LOGIN_REQUIRED, unconfirmedNote } from './delivery.ts';
import type { Letter, Letters } from './letters.ts';
import { type Stop, stopFor } from './limits.ts';

export interface SendQueueServices {
  outreach: Outreach;
  letters: Letters;
  delivery: Delivery;
  engine: Pick<Engine, 'enqueueBrowserJob' | 'isAtWork' | 'isStopRequested' | 'workFor' | 'openTexts'>;
  /** Ends sending by hand, because the page is needed here. */
  endOpenMessage(reason: string): void;
  /** Whether waiting messages may be sent now, although the user has not just pressed "Send". */
  mayGoOn(): boolean;
}

export type SendQueue = ReturnType<typeof createSendQueue>;

export function createSendQueue(host: Host, services: SendQueueServices) {
  const { outreach, letters, delivery, engine } = services;
  const queue = createPacedQueue<SendRequest>(
    ({ messageId }) => messageId,
    // Agents take turns. Otherwise the first one would use up the account's limit every day.
    ({ agentId }) => agentId,
  );
  /** Messages that the user was editing when their turn came. They are put back into the queue afterwards. */
  const open = new Map<number, SendRequest>();
  /** What was sent on each site since the queue last started. */
  const sentNow = new Map<string, SentNow>();
  let isDraining = false;
  /** The status of the current message from before it was sent. */
  let statusBefore: MessageStatus | undefined;

  const tell = (progress: Omit<OutreachSendProgress, 'remaining'>) =>
    host.emit('outreach-send-progress', { ...progress, remaining: queue.waiting().length });

  const log = (level: 'info' | 'warn', msg: string, agentId?: string) =>
    host.sendLog({ level, msg, agentId });

  function drain(): void {
    if (isDraining) return;
    isDraining = true;
    if (engine.isAtWork()) {
      log('info', 'An agent cycle is running — sends will start as soon as it finishes.');
    }
    sentNow.clear();
    let page: SharedPage;
    const inTurn: InTurn = async (handle, pauseMs) => {
      const job = async (browser: SharedPage) => {
        services.endOpenMessage('auto-send-took-over');
        page = browser;
        await handle();
        return { ok: true as const };
      };
      const answer = await engine.enqueueBrowserJob('dm-send', job, {
        // Each message has its own time limit.
        capMs: Number.POSITIVE_INFINITY,
        after: pauseMs > 0 ? pause(pauseMs) : undefined,
      });
      if (answer.ok) return;
      if (answer.deferred) refuseAll('Runs are paused. Resume them, then send again.');
      else throw new Error(answer.error);
    };
    const end = (isWell: boolean) => {
      isDraining = false;
      host.emit('outreach-send-progress', { phase: 'idle', remaining: 0 });
      for (const { agentId, messageId } of notQueued()) tell({ agentId, messageId, phase: 'queued' });
      // New messages may have been added while the last one was ending.
      if (isWell && queue.waiting().length > 0) drain();
    };
    queue
      .workOff((item) => sendNext(item, page), inTurn)
      .then(
        () => end(true),
        () => end(false),
      );
  }

  function refuseAll(error: string): void {
    log('warn', error);
    const kept = queue.withdraw();
    recordKeptBack(kept, error);
    for (const { agentId, messageId } of kept) {
      const handle = outreach.getMessage(messageId)?.handle;
      tell({ agentId, messageId, handle, phase: 'failed', error });
    }
  }

  const onFile = () => tryOrLog('messages on file', outreach.sendRequests) ?? [];

  /**
   * Messages that should be sent but are not in the queue: the user is editing them, or their site had a
   * problem.
   */
  function notQueued() {
    const here = new Set([queue.inHand(), ...queue.waiting()].map((item) => item?.messageId));
    return onFile().filter(({ messageId }) => !here.has(messageId));
  }

  /** Messages that will not be sent until the user sends them again. The reason is shown on each of them. */
  function recordKeptBack(kept: SendRequest[], reason: string): void {
    const ids = kept.map(({ messageId }) => messageId);
    tryOrLog('messages on file', () => {
      outreach.cancelSendRequests(ids);
      outreach.recordKeptBack(ids, reason);
    });
  }

  /** Messages that could not leave for days go back to the user, who reviews them again. */
  function returnToUser(old: StoredSendRequest[]): void {
    for (const { agentId, messageId, since } of old) {
      const reason = tooOldText(since);
      outreach.setReviewed([messageId], 'pending_review');
      recordKeptBack([{ agentId, messageId, requireApproval: true }], reason);
      tell({ agentId, messageId, phase: 'failed' });
    }
    for (const [agentId, { length }] of Map.groupBy(old, (item) => item.agentId)) {
      host.emit('outreach-updated', { agentId, status: 'pending_review' });
      log('warn', `${several(length, 'message')} could not leave for days. Read them again.`, agentId);
    }
  }

  const isOpen = ({ agentId, messageId }: SendRequest) => engine.openTexts.has(agentId, String(messageId));

  /** Waits until the user has finished editing the message. */
  function waitForUser(item: SendRequest): void {
    const { agentId, messageId } = item;
    open.set(messageId, item);
    tell({ agentId, messageId, phase: 'queued' });
    void engine.openTexts.closed(agentId, String(messageId)).then(() => {
      if (open.get(messageId) !== item) return;
      open.delete(messageId);
      queue.add(item);
      drain();
    });
  }

  /** Sends the next message. Returns the pause after it; 0 if nothing was sent. */
  async function sendNext(item: SendRequest, browser: SharedPage): Promise<number> {
    const { agentId, messageId, requireApproval } = item;
    if (isOpen(item)) {
      waitForUser(item);
      return 0;
    }
    // The computer may have slept for weeks since the message was added.
    const old = onFile().filter((one) => one.messageId === messageId && isTooOld(one.since));
    if (old.length > 0) {
      returnToUser(old);
      return 0;
    }
    const { handle, status } = outreach.getMessage(messageId) ?? {};
    statusBefore = status;
    const refuse = (error: string, why = error) => {
      recordKeptBack([item], why);
      tell({ agentId, messageId, handle, phase: 'failed', error });
      return 0;
    };
    let letter: Letter;
    try {
      letter = letters.letter(agentId, messageId);
    } catch (error) {
      return refuse(messageOf(error));
    }
    const reason = delivery.obstacle(letter, letter.message, requireApproval);
    if (reason) return refuse(reason);
    const sent = countsOf(letter);
    const stop = stopFor(letter, sent, outreach);
    if (stop) return refuse(keepForLater(letter, stop), stop.reason);
    const work = engine.workFor(letter.agent, {
      askedAt: item.askedAt,
      pausedText: ONE_BY_ONE,
      textId: String(messageId),
      forbids: () => (queue.isStopped() ? SENDING_STOPPED : undefined),
      onLeaving() {
        sent.total++;
        if (letter.message.action_type === 'connection_request') sent.invitations++;
      },
    });
    try {
      // Asked before any page is loaded for the message.
      work.gate.ask();
    } catch (error) {
      hold(item, letter, error);
      return 0;
    }

    const who = letter.messenger.nameOf(letter.message);
    tell({ agentId, messageId, handle, phase: 'sending' });
    log('info', `Sending your DM to ${who}...`, agentId);
    tryOrLog('a message on file', () => outreach.setLastError(messageId));
    host.showAgentBrowser(agentId, who, { askedAt: item.isForProgram ? undefined : item.askedAt });
    const outcome = await delivery
      .deliver(letter, { requireApproval, browser, work })
      .catch(async (error) => {
        if (queue.isStopped()) tell({ agentId, messageId, handle, phase: 'failed' });
        else if (error.code === 'on-hold' && isOpen(item)) waitForUser(item);
        else if (['on-hold', 'stopped'].includes(error.code)) hold(item, letter, error);
        else {
          recordIfSiteLimit(work, error);
          const isClear = error instanceof RateLimitError || (await host.hasNetwork());
          if (isClear && error.code === LOGIN_REQUIRED) work.emit('status', 'needs-login');
          if (isClear) recordFailure(letter, error);
          else waitForNetwork(letter);
        }
      });
    if (outcome) record(letter, outcome);
    return letter.messenger.pauseAfter(letter.message);
  }

  /**
   * Removes a message that cannot be sent now from the queue, and also the others to which the same reason
   * applies.
   */
  function hold(item: SendRequest, letter: Letter, error: unknown): void {
    const { agentId, messageId } = item;
    const reason = messageOf(error);
    // Some reasons only apply to messages that were sent together, not to one that the user sent
    // individually.
    const isAlike = ({ askedAt }: SendRequest) => Boolean(askedAt) === Boolean(item.askedAt);
    const sentence = keepForLater(letter, { reason, until: '' }, isAlike);
    recordKeptBack([item], reason);
    tell({ agentId, messageId, handle: letter.message.handle, phase: 'failed', error: sentence });
  }

  function countsOf({ agent }: Letter): SentNow {
    const counts = sentNow.get(agent.platform) ?? { total: 0, invitations: 0 };
    sentNow.set(agent.platform, counts);
    return counts;
  }

  /**
   * Removes the agent's messages from the queue and stores the reason. Those of other agents are still sent.
   */
  function keepForLater(
    { agent }: Letter,
    { reason, onlyInvitations, until }: Stop,
    isMeant: (item: SendRequest) => boolean = () => true,
  ): string {
    const isInvitation = ({ messageId }: SendRequest) =>
      outreach.getMessage(messageId)?.action_type === 'connection_request';
    const kept =
      1 +
      keepAll(
        reason,
        (item) => item.agentId === agent.id && isMeant(item) && (!onlyInvitations || isInvitation(item)),
      );
    const sentence = asSentence(reason);
    const whose = until ? "this agent's remaining" : `remaining ${siteName(agent.platform)}`;
    log('warn', `${sentence} Keeping ${whose} drafts${until}.`, agent.id);
    return `${sentence} ${several(kept, 'draft')} kept${until}.`;
  }

  /** Removes messages from the queue and stores the reason on them. Returns how many. */
  function keepAll(reason: string, isMeant: (item: SendRequest) => boolean): number {
    const kept = queue.withdraw(isMeant);
    recordKeptBack(kept, reason);
    for (const { agentId, messageId } of kept) tell({ agentId, messageId, phase: 'failed' });
    return kept.length;
  }

  function record({ agent, message, messenger }: Letter, outcome: SendOutcome): void {
    const { finalText, conversationUrl, unconfirmed = false, alreadySent } = outcome;
    const { id: messageId, handle } = message;
    const agentId = agent.id;
    const sent = { finalText, conversationUrl, account: accountOf(agent) };
    tryOrLog('messages on file', () => outreach.cancelSendRequests([messageId]));
    if (unconfirmed) outreach.recordUnconfirmed(messageId, { ...sent, note: unconfirmedNote(messenger) });
    else outreach.setStatus(messageId, 'sent', sent);
    host.trackEvent('dm_sent', {
      agent_id: agentId,
      platform: agent.platform,
      detection: 'auto-send',
      confirmed: !unconfirmed,
    });
    const at = new Date().toISOString();
    host.emit('outreach-updated', { agentId, messageId, status: 'sent' });
    host.emit('dm-sent-detected', { agentId, messageId, handle, sentText: finalText, at, unconfirmed });
    tell({ agentId, messageId, handle, phase: 'sent', unconfirmed });
    const who = messenger.nameOf(message);
    if (alreadySent) log('info', alreadyThere(message.action_type, who), agentId);
    else if (unconfirmed) {
      const result = messenger.unconfirmedText ?? "the thread didn't confirm it. Check the conversation.";
      log('warn', `Sent to ${who}, but ${result}`, agentId);
    } else log('info', `DM to ${who} sent ✓`, agentId);
  }

  function recordFailure(letter: Letter, failure: unknown): undefined {
    const { agent, message, messenger } = letter;
    const error = friendlySendError(messageOf(failure)) || 'send failed';
    const code = failure instanceof RateLimitError ? 'rate-limited' : (failure as { code?: string })?.code;
    const { id: messageId, handle } = message;
    const agentId = agent.id;
    if (isOfAMoment(failure) && putOff(letter, error)) return undefined;
    tryOrLog('messages on file', () => outreach.cancelSendRequests([messageId]));
    if (code === PERSON_GONE) {
      tryOrLog('a message on file', () => {
        outreach.setStatus(messageId, 'skipped');
        messenger.note?.(agent, message, 'skipped');
      });
      tell({ agentId, messageId, handle, phase: 'failed', error });
      host.emit('outreach-updated', { agentId, messageId, status: 'skipped' });
      return void log('warn', `${error} The draft is skipped.`, agentId);
    }
    host.trackEvent('dm_send_failed', { agent_id: agentId, error_type: impersonal(error).slice(0, 100) });
    tryOrLog('a message on file', () => {
      if (code !== 'waiting_for_follow_back') return outreach.setLastError(messageId, error);
      messenger.note?.(agent, message, 'waits');
      return outreach.setFollowWait(messageId);
    });
    // All agents of a site share one login, so most errors apply to all of them. If the wrong account is
    // logged in, it may still be right for another agent.
    const isStopped = (item: SendRequest) =>
      code === OTHER_ACCOUNT
        ? item.agentId === agentId
        : findAgent(host.store, item.agentId)?.platform === agent.platform;
    const kept = OF_THE_ACCOUNT.has(code) ? keepAll(error, isStopped) : 0;
    tell({ agentId, messageId, handle, phase: 'failed', error });
    host.emit('outreach-updated', { agentId, messageId });
    const who = messenger.nameOf(message);
    const reason = error.replace(/\.?( Draft kept( for review)?\.)?$/, '');
    log('warn', `Couldn't send to ${who}: ${reason}. Draft kept — send it manually via Open DM.`, agentId);
    if (kept > 0) log('warn', `${several(kept, 'more draft')} kept as well.`, agentId);
  }

  /** What would prevent this message from being sent now. */
  function whyNot(
    letter: Letter,
    { requireApproval, askedAt }: Pick<SendRequest, 'requireApproval' | 'askedAt'>,
  ) {
    const { agent, message } = letter;
    const reason =
      delivery.obstacle(letter, message, requireApproval) ??
      stopFor(letter, { total: 0, invitations: 0 }, outreach)?.reason;
    // If the agent is just being stopped, that will be over when the message's turn comes.
    if (reason || engine.isStopRequested(agent.id)) return reason;
    try {
      engine.workFor(agent, { askedAt, pausedText: ONE_BY_ONE }).gate.ask();
      return undefined;
    } catch (error) {
      return messageOf(error);
    }
  }

  /** Without a network, a failure says nothing about the message, the site or the login. */
  function waitForNetwork(letter: Letter): void {
    putOff(letter, OFFLINE, (messageId) => outreach.sendLater(messageId, Date.now() + FIRST_REST));
  }

  /** Plans another attempt. False after several attempts. */
  function putOff(
    { agent, message, messenger }: Letter,
    error: string,
    plan = (messageId: number) => outreach.tryAgain(messageId, FIRST_REST, MAX_TRIES),
  ): boolean {
    const { id: messageId } = message;
    const isTriedAgain = tryOrLog('messages on file', () => {
      outreach.setLastError(messageId, error);
      return plan(messageId);
    });
    if (!isTriedAgain) return false;
    tell({ agentId: agent.id, messageId, phase: 'queued' });
    const reason = error.replace(/\.$/, '');
    const who = messenger.nameOf(message);
    log('info', `Not sent to ${who} yet: ${reason}. It is tried again by itself.`, agent.id);
    return true;
  }

  return {
    whyNot,
    /** Puts waiting messages back into the queue: after a restart, or when a site's problem may be solved. */
    goOn(): void {
      if (!services.mayGoOn()) return;
      const now = Date.now();
      const wanted = notQueued();
      returnToUser(wanted.filter(({ since }) => isTooOld(since)));
      for (const { since, notBefore, ...item } of wanted) {
        if (isTooOld(since)) continue;
        if (notBefore <= now && mayLeaveLate(since) && !open.has(item.messageId)) queue.add(item);
      }
      if (queue.waiting().length > 0) drain();
    },
    /** False when the message is already waiting. */
    add(item: SendRequest): boolean {
      outreach.requestSend(item);
      const waiting = queue.waiting().find(({ messageId }) => messageId === item.messageId);
      if (waiting) waiting.askedAt = item.askedAt ?? waiting.askedAt;
      if (!queue.add(item)) return false;
      const handle = outreach.getMessage(item.messageId)?.handle;
      tell({ agentId: item.agentId, messageId: item.messageId, handle, phase: 'queued' });
      return true;
    },
    /** Call this when the user has asked for messages to be sent. */
    drain(): void {
      // If the user is sending a message by hand, that session has the page, and this one would wait for it.
      services.endOpenMessage('auto-send-took-over');
      drain();
    },
    /** Tells a newly loaded page which messages are being sent. */
    tellSends(): void {
      for (const { agentId, messageId } of [...queue.waiting(), ...notQueued()]) {
        tell({ agentId, messageId, phase: 'queued' });
      }
      const { agentId, messageId } = queue.inHand() ?? {};
      if (messageId) tell({ agentId, messageId, phase: 'sending' });
    },
    /**
     * Cancels all messages that were not sent yet, including the current one. Returns the number of the
     * others.
     */
    cancel(): number {
      const others = notQueued();
      const stopped = [...others, ...queue.stop(), queue.inHand()];
      const ids = stopped.flatMap((item) => item?.messageId ?? []);
      outreach.cancelSendRequests(ids);
      open.clear();
      if (!isDraining) host.emit('outreach-send-progress', { phase: 'idle', remaining: 0 });
      return ids.length - (queue.inHand() ? 1 : 0);
    },
    /** The current message, all waiting ones, and those that the user is editing. */
    queuedIds: (): Set<number> =>
      new Set(
        [queue.inHand() ?? [], queue.waiting(), ...open.values()].flat().map(({ messageId }) => messageId),
      ),
    /** For a message that is being sent right now, its status from before. */
    inHand: (messageId: number): MessageStatus | undefined =>
      queue.inHand()?.messageId === messageId ? statusBefore : undefined,
  };
}

/** While an agent is paused, only messages are sent that the user sends individually. */
const ONE_BY_ONE = 'This agent is paused. Start it again, or send its messages one by one.';

/**
 * The pause before the first new attempt for a message whose page did not load. Later pauses grow to hours.
 */
const FIRST_REST = 5 * MINUTE;
const MAX_TRIES = 4;

/**
 * An error without a code means that the page did not load, hung or was closed, so another attempt may help.
 */
const isOfAMoment = (failure: unknown) =>
  !(failure instanceof RateLimitError) && (failure as { code?: string } | undefined)?.code === undefined;

const OFFLINE = 'There is no internet connection.';
const OTHER_ACCOUNT = 'other-account';

/** Errors that affect all messages of the account. */
const OF_THE_ACCOUNT: ReadonlySet<string | undefined> = new Set([
  'rate-limited',
  'wall',
  ACCOUNT_RESTS,
  LOGIN_REQUIRED,
  OTHER_ACCOUNT,
  OTHER_LANGUAGE,
]);

const alreadyThere = (action: string, who: string) =>
  action === 'connection_request'
    ? `${who} already had a pending invitation. Marked as sent.`
    : `${who} already has this message. Marked as sent.`;

/** Removes names, since usage events must not contain any. */
const impersonal = (text: string) =>
  text.replace(/https?:\/\/\S+|www\.\S+/gi, '…').replace(/(^|\W)(@|\bu\/)[\w.-]+/g, '$1…');
