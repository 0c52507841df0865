// Decides which messages the queue shows, in which order, and which of them can be sent together. Pure
// functions.

import type { LiveAgent, MessageStatus, OutreachMessage } from '../../../shared/shared.ts';

/** The number of sent or skipped messages that stay in the list. */
const RESOLVED = 20;

const RANKS: Record<MessageStatus, number> = { pending_review: 0, approved: 1, sent: 2, skipped: 3 };

export function isOpen(message: Pick<OutreachMessage, 'status'> | undefined): boolean {
  return message?.status === 'pending_review' || message?.status === 'approved';
}

/** Messages that were sent since the page was loaded, each with its status before that. */
export type InPlace = ReadonlyMap<number, MessageStatus>;

/** Messages that are `inPlace` keep their place, so that nothing moves under the mouse pointer. */
export function rankOf({ id, status }: OutreachMessage, inPlace: InPlace): number {
  return RANKS[inPlace.get(id) ?? status] ?? 9;
}

/** Messages of deleted agents are left out. */
export function visibleMessages(
  messages: Iterable<OutreachMessage>,
  agents: Pick<LiveAgent, 'id'>[],
): OutreachMessage[] {
  const ids = new Set(agents.map(({ id }) => id));
  return [...messages].filter(({ agentId }) => ids.has(agentId));
}

/** All open messages, and a few finished ones: first those that were finished since the page was loaded. */
export function limitResolved(
  messages: OutreachMessage[],
  inPlace: InPlace = new Map(),
  max = RESOLVED,
): OutreachMessage[] {
  const resolved = messages.filter(isResolved);
  const first = resolved.filter(({ id }) => inPlace.has(id));
  const others = resolved.filter(({ id }) => !inPlace.has(id));
  const kept = new Set([...first, ...others].slice(0, max));
  return messages.filter((message) => isOpen(message) || kept.has(message));
}

export function isResolved({ status }: OutreachMessage): boolean {
  return status === 'sent' || status === 'skipped';
}

/**
 * Approved, and the person can get a message now. Replies are only sent individually, so they are left out.
 */
export function isSendable({ status, actionType, followState }: OutreachMessage): boolean {
  return status === 'approved' && actionType !== 'dm_reply' && followState !== 'waiting';
}

export function bulkCounts(messages: OutreachMessage[]) {
  const count = (test: (message: OutreachMessage) => boolean) => messages.filter(test).length;
  return {
    pending: count(({ status }) => status === 'pending_review'),
    sendable: count(isSendable),
    resolved: count(isResolved),
  };
}
