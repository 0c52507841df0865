// The queue of messages to people in the form for programs: each message with the possible actions, and the
// number of messages in each state.

import type { AnswerOf, OutreachMessage } from '../shared/shared.ts';

export type EnrichedMessage = ReturnType<typeof enrichDmMessage>;

function enrichDmMessage(message: OutreachMessage) {
  const { actionType = 'direct_message', relationshipSnapshot = null, status } = message;
  const waits = message.followState === 'waiting' && status !== 'sent' && status !== 'skipped';
  const isAnswer = actionType === 'dm_reply';
  return {
    ...message,
    actionType,
    relationshipSnapshot,
    lastError: message.lastError ?? (waits ? message.relationship?.reason || NO_MESSAGES_YET : null),
    relationshipState: relationshipSnapshot?.state ?? null,
    /**
     * The message answers a person who wrote first. It is only sent when a program requests exactly this one.
     */
    requiresExplicitSend: isAnswer,
    canBulkSend: status === 'approved' && !isAnswer,
  };
}

const NO_MESSAGES_YET =
  'This person takes no messages from the account yet. Send it again once "followState" is "ready".';

export function summarizeDmQueue(rows: OutreachMessage[]) {
  const messages = rows.map(enrichDmMessage);
  const byAgent = Map.groupBy(messages, ({ agentId }) => agentId || 'unknown');
  return {
    messages,
    summary: summaryOf(messages),
    byAgent: Object.fromEntries([...byAgent].map(([agentId, own]) => [agentId, summaryOf(own)])),
  };
}

function summaryOf(messages: EnrichedMessage[]) {
  const count = (test: (message: EnrichedMessage) => boolean) => messages.filter(test).length;
  const isOpen = ({ status }: EnrichedMessage) => status === 'pending_review' || status === 'approved';
  return {
    total: messages.length,
    remaining: count(isOpen),
    pendingReview: count(({ status }) => status === 'pending_review'),
    approved: count(({ status }) => status === 'approved'),
    sent: count(({ status }) => status === 'sent'),
    skipped: count(({ status }) => status === 'skipped'),
    inboundReplies: count((message) => isOpen(message) && message.requiresExplicitSend),
    firstTouches: count((message) => isOpen(message) && !message.requiresExplicitSend),
    bulkSendableApproved: count(({ canBulkSend }) => canBulkSend),
  };
}

/** How many more messages an agent may send today; empty when that is unknown. */
export function dailyRoom(stats: AnswerOf<'outreach-stats'>) {
  if (!stats.ok) return undefined;
  const { sentToday = 0, sendCap = null, remainingSends = null } = stats;
  return { sentToday, sendCap, remainingSendsToday: remainingSends };
}
