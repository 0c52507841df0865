// Requests to send messages and to cancel that.

import type { Outreach } from '../outreach/outreach.ts';
import { type Handlers, orRefusal } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Letters } from './letters.ts';
import type { SendQueue } from './send-queue.ts';

/**
 * Turns requests to send one draft, send an agent's approved drafts or cancel sending into calls
 * on the send queue. A single send is checked first and answers with the reason it was refused,
 * whereas the bulk send skips unsuitable drafts and reports a count. Both add to the queue before
 * draining it.
 */
export interface SendingServices {
  outreach: Outreach;
  letters: Letters;
  queue: SendQueue;
  /** Agents control the user's own desktop browser. There, users send messages themselves. */
  isLegacy: boolean;
}

const LEGACY = { ok: false, error: 'Not available in legacy browser mode' } as const;

export function createSending(host: Host, services: SendingServices): Handlers {
  const { outreach, letters, queue, isLegacy } = services;
  return {
    'outreach-send-now': orRefusal(({ agentId, messageId, requireApproval = false }, { via }) => {
      if (isLegacy) return LEGACY;
      const letter = letters.letter(agentId, messageId);
      const { agent, message, messenger } = letter;
      const refusal = messenger.refusal?.(agent, message);
      if (refusal) return { ok: false, error: refusal };
      const isApproved = message.status === 'approved';
      if (!isApproved && message.status !== 'pending_review') return { ok: false, error: 'Already handled' };
      // The same time goes to the check and the queue. It marks the message as sent individually,
      // so a hold on bulk messages does not remove it.
      const askedAt = Date.now();
      const reason = queue.whyNot(letter, { requireApproval, askedAt });
      if (reason) return { ok: false, error: reason };
      // An approved draft keeps requiring approval even if the request passed false. If the
      // message is already waiting, this only renews its `askedAt`.
      queue.add({
        agentId,
        messageId: message.id,
        requireApproval: requireApproval || isApproved,
        askedAt,
        isForProgram: via !== 'app',
      });
      queue.drain();
      return { ok: true };
    }),

    'outreach-send-all': orRefusal(({ agentId }) => {
      if (isLegacy) return LEGACY;
      const agent = letters.agentOf(agentId);
      const messenger = letters.writerOf(agent);
      const approved = outreach
        .listMessages(agentId, ['approved'])
        // Answers to people are only sent individually.
        .filter(({ actionType }) => actionType !== 'dm_reply')
        .reverse();
      let queued = 0;
      for (const { id: messageId } of approved) {
        const message = outreach.getMessage(messageId);
        if (!message || messenger.waits?.(agent, message) || messenger.refusal?.(agent, message)) continue;
        // Without `askedAt` these count as sent together. With five approved, one refused and one
        // already waiting, `queued` is 3.
        if (queue.add({ agentId, messageId, requireApproval: true })) queued++;
      }
      if (queued > 0) queue.drain();
      host.trackEvent('dm_send_all_initiated', { agent_id: agentId, queue_size: queued });
      return { ok: true, queued };
    }),

    'outreach-send-cancel'() {
      // The message in hand is cancelled too but not counted: one in hand and three waiting give
      // 3.
      const dropped = queue.cancel();
      host.trackEvent('dm_send_all_cancelled', { remaining: dropped });
      return { ok: true, dropped };
    },
  };
}
