// What the user decides about drafted messages. Approving a message does not send it.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RecordFeedback } from '../generation/generation.ts';
import type { MessageStep, Outreach } from '../outreach/outreach.ts';
import {
  accountOf,
  type Handlers,
  type MessageStatus,
  type OutreachMessage,
  orRefusal,
  type SkippedMessages,
  tryOrLog,
  type XRelationship,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Letters } from './letters.ts';

export interface ReviewServices {
  outreach: Outreach;
  letters: Letters;
  recordFeedback: RecordFeedback;
  /** For a message that is being sent right now, its status from before. */
  inHand(messageId: number): MessageStatus | undefined;
  /** Messages that the user has sent, but that are still waiting. */
  queuedIds(): Set<number>;
  /** Ends sending this message by hand, and gives the browser back. */
  endOpenMessage(reason: string, messageId: number): void;
}

/**
 * Both fields are unknown because they come from the request as it is; normalizeIds turns them
 * into numbers.
 */
type Ids = { messageIds?: unknown; messageId?: unknown };

/**
 * The handlers that change the text or status of one message share an order: letters.ownMessage
 * checks the owner, mayChange refuses a message that is being sent, outreach stores the change,
 * and only then does 'outreach-updated' go out. Approving and unapproving take lists and go
 * through move() instead.
 */
export function createReview(host: Host, services: ReviewServices): Handlers {
  const { outreach, letters, recordFeedback, inHand, queuedIds, endOpenMessage } = services;
  const { store, emit, trackEvent } = host;

  function mayChange(messageId: number): void {
    if (inHand(messageId)) throw new Error('This draft is being sent right now.');
  }

  /**
   * The agent learns from approved texts, even in the mode in which it only learns on request. Runs in the
   * background.
   */
  async function teach(steps: MessageStep[]): Promise<void> {
    for (const { agent_id: agentId, handle, platform, draft } of steps) {
      // Gives other work a turn: thousands can be approved at once, and the window must stay usable.
      await nextTurn();
      recordFeedback(agentId, {
        platform,
        action: 'approved',
        original: draft,
        final: draft,
        context: `@${handle}`,
        teach: true,
      });
    }
  }

  /** Changes the status of each message, or tells why that is not possible. */
  function move(agentId: string, ids: number[], to: 'approved' | 'pending_review') {
    // All steps are read in one call and looked up by id, so the results keep the order of the
    // ids, and an id without a step is reported as 'not found'.
    const found = new Map(outreach.listSteps(ids).map((step) => [step.id, step]));
    const done: number[] = [];
    const skipped: SkippedMessages<number> = [];
    const moved: MessageStep[] = [];
    for (const id of ids) {
      const step = found.get(id);
      const reason = step ? whyNot(step, agentId, to) : 'not found';
      if (reason) skipped.push({ id, reason });
      else {
        done.push(id);
        // A message that already has the status counts as done but is neither stored nor taught
        // again. If 4 is approved already and 5 is not, approving both gives done [4, 5] and moved
        // [5].
        if (step && step.status !== to) moved.push(step);
      }
    }
    if (moved.length > 0) {
      outreach.setReviewed(
        moved.map(({ id }) => id),
        to,
      );
    }
    if (done.length > 0) emit('outreach-updated', { agentId, status: to });
    return { done, skipped, moved };
  }

  return {
    'get-outreach-queue': orRefusal(
      (wish) => {
        const agents = store.loadAgents();
        const relationships = outreach.xRelationships();
        relationships.migrate(agents);
        // Read once for the whole list, while inHand is asked for each message.
        const queued = queuedIds();
        const messages = outreach.listMessages(wish?.agentId).map((stored) => {
          const message = queued.has(stored.id) ? { ...stored, isQueued: true as const } : stored;
          // A message that is being sent is already stored as sent, in case of a crash. The page shows its
          // status from before.
          const status = inHand(message.id);
          // The error and the relationship are left out while the message is on its way.
          if (status) return { ...message, status, lastError: null };
          const agent = agents.find(({ id }) => id === message.agentId);
          if (message.platform !== 'twitter-dm' || !agent) return message;
          const relationship = relationships.get(agent.twitterHandle ?? '', message.handle);
          if (!relationship) return message;
          // What the site's code still needs replaces the stored reason. The next check is cleared
          // with it, so that no time is shown next to a reason it does not belong to.
          const need = letters.messengerOf(agent)?.needs?.(agent, message);
          return withRelationship(
            message,
            need ? { ...relationship, reason: need, next_check: null } : relationship,
          );
        });
        return { ok: true, messages };
      },
      { messages: [] },
    ),

    'outreach-clear': orRefusal((wish) => ({ ok: true, cleared: outreach.archiveResolved(wish?.agentId) })),

    'outreach-update-draft': orRefusal(({ agentId, messageId, draft }) => {
      const message = letters.ownMessage(agentId, messageId);
      mayChange(message.id);
      const agent = findAgent(store, agentId);
      // Asked before anything is stored, so a refused text leaves the old draft and its approval
      // in place.
      const flaw = agent && letters.messengerOf(agent)?.flaw?.(agent, message, draft);
      if (flaw) return { ok: false, error: flaw };
      if (outreach.updateDraft(message.id, draft) === 0) return { ok: false, error: 'Draft not updated' };
      // The user approved another text, so the new one needs approval again.
      const status: MessageStatus = message.status === 'approved' ? 'pending_review' : message.status;
      // Losing the approval also holds back automatic sending: with requireApproval,
      // queuedDraftDecision refuses any status but 'approved'.
      if (status !== message.status) outreach.setStatus(message.id, status);
      emit('outreach-updated', { agentId, messageId: message.id, status });
      return { ok: true, status };
    }),

    'outreach-skip': orRefusal(({ agentId, messageId }) => {
      const message = letters.ownMessage(agentId, messageId);
      mayChange(message.id);
      if (message.status === 'sent') return { ok: false, error: 'This message is sent already.' };
      const agent = findAgent(store, agentId);
      if (agent) {
        tryOrLog('a skipped message', () => letters.messengerOf(agent)?.note?.(agent, message, 'skipped'));
      }
      if (outreach.setStatus(message.id, 'skipped') === 0) return { ok: false, error: 'Draft not skipped' };
      // The id matters: if the user has another message open by hand, that one stays open.
      endOpenMessage('skipped', message.id);
      emit('outreach-updated', { agentId, messageId: message.id, status: 'skipped' });
      host.sendLog({ level: 'info', msg: 'Draft skipped. Nothing learned from it.', agentId });
      trackEvent('dm_skipped', { agent_id: agentId });
      return { ok: true };
    }),

    'outreach-approve': orRefusal(({ agentId, ...some }) => {
      const ids = normalizeIds(some);
      const { done: approved, skipped, moved } = move(agentId, ids, 'approved');
      // Not awaited, so the answer does not wait for the learning. Only newly approved messages
      // are passed on.
      void teach(moved);
      if (ids.length === 0) return { ok: false, error: 'No message ids given' };
      trackEvent('dm_drafts_approved', { agent_id: agentId, count: approved.length });
      // Partial success is still ok. If 7 can be approved and 8 was sent before, the answer has
      // approved [7] and skipped 8 with 'already sent'.
      return approved.length > 0
        ? { ok: true, approved, skipped }
        : { ok: false, error: 'No drafts were approved', approved, skipped };
    }),

    'outreach-unapprove': orRefusal(({ agentId, ...some }) => {
      const ids = normalizeIds(some);
      if (ids.length === 0) return { ok: false, error: 'No message ids given' };
      const { done: unapproved, skipped } = move(agentId, ids, 'pending_review');
      return unapproved.length > 0
        ? { ok: true, unapproved, skipped }
        : { ok: false, error: 'No drafts were unapproved', unapproved, skipped };
    }),

    'outreach-mark-sent': orRefusal(({ agentId, messageId }) => {
      const message = letters.ownMessage(agentId, messageId);
      mayChange(message.id);
      // Marking a message twice succeeds without storing it or counting 'dm_sent' again.
      if (message.status === 'sent') return { ok: true, alreadySent: true };
      if (message.status === 'skipped') {
        return { ok: false, error: 'Skipped drafts cannot be marked as sent' };
      }
      const agent = findAgent(store, agentId);
      const messenger = agent && letters.messengerOf(agent);
      // The third argument is the one openDm also passes when the user sends by hand; the check in
      // delivery leaves it out.
      const refusal = agent && messenger?.refusal?.(agent, message, true);
      if (refusal) return { ok: false, error: refusal };
      // Closing the open message ends its watch loop, which could otherwise detect the same
      // message and record it a second time.
      endOpenMessage('marked-sent', message.id);
      // The page is not read here, so the draft counts as the sent text unless a final text is
      // already stored.
      const finalText = message.final_sent_text ?? message.draft;
      const account = agent && accountOf(agent);
      if (outreach.setStatus(message.id, 'sent', { finalText, account }) === 0) {
        return { ok: false, error: 'Draft not updated' };
      }
      if (agent) tryOrLog('a sent message', () => messenger?.note?.(agent, message, 'sent'));
      emit('outreach-updated', { agentId, messageId: message.id, status: 'sent' });
      trackEvent('dm_sent', { agent_id: agentId, detection: 'manual' });
      return { ok: true };
    }),

    'outreach-relationship-pause': orRefusal(({ agentId, messageId, paused }) => {
      const { id, handle } = letters.ownMessage(agentId, messageId);
      const agent = findAgent(store, agentId);
      // An agent that no longer exists ends here too, because its platform is undefined.
      if (agent?.platform !== 'twitter-dm') return { ok: false };
      // The pause belongs to the pair of account and person, not to this message. The queue looks
      // relationships up by the same pair.
      const relationship = outreach
        .xRelationships()
        .pause(agent.twitterHandle ?? '', handle, Boolean(paused));
      emit('outreach-updated', { agentId, messageId: id });
      return { ok: relationship !== null };
    }),
  };
}

/** Removes duplicates from the ids. Also accepts a single one. */
function normalizeIds({ messageIds, messageId }: Ids): number[] {
  const given = Array.isArray(messageIds) ? messageIds : [messageIds ?? messageId];
  // Null and '' must go before the conversion, since Number() turns both into 0, which would pass
  // as an id. For example, ['3', 3, null, 'x'] becomes [3].
  return [
    ...new Set(
      given
        .filter((id) => id != null && id !== '')
        .map(Number)
        .filter(Number.isFinite),
    ),
  ];
}

/** Why the message cannot get this status; undefined when it can, or has it already. */
function whyNot(
  { agent_id, status, draft }: MessageStep,
  agentId: string,
  to: 'approved' | 'pending_review',
): string | undefined {
  if (agent_id !== agentId) return 'belongs to another agent';
  if (to === 'approved') {
    if (!draft.trim()) return 'has no text';
    // An approved message passes as well, so that approving it again is no error.
    return status === 'approved' || status === 'pending_review' ? undefined : `already ${status}`;
  }
  // Only an approved message can go back. One still in review gets the reason 'is pending_review'.
  return status === 'approved' ? undefined : `is ${status}`;
}

function withRelationship(message: OutreachMessage, relationship: XRelationship): OutreachMessage {
  // A pause outweighs the state: a relationship that is 'ready' but paused is shown as 'waiting'.
  const isReady = relationship.state === 'ready' && !relationship.paused;
  return {
    ...message,
    relationship,
    followState: isReady ? 'ready' : 'waiting',
  };
}
