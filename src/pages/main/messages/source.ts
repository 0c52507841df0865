// Adds messages to the queue.

import { html } from 'lit-html';
import { several } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { openFindProspectsModal } from '../prospects/prospects.ts';
import type { QueueSource } from '../queue/queue.ts';
import { state } from '../state.ts';
import { findMessage, keyOf, messagesFailed, messagesOf, openMessages, sending } from './known-messages.ts';
import { limitResolved, rankOf } from './order.ts';
import { writers } from './people.ts';
import { refreshMessages } from './refresh.ts';
import { messageRow } from './row.ts';
import { leftToday } from './standing.ts';
import { messageTools } from './tools.ts';
import { unsentNotices } from './unsent-notice.ts';

/**
 * The queue calls these functions again when it needs data, so they read the shared state afresh
 * and hold no copy of the messages.
 */
export const messageSource: QueueSource = {
  agents: writers,
  count: openMessages,
  // `sending.done` goes to both functions: messages finished since the page was loaded are first
  // to stay in the list, and they keep their old rank. An unreadable creation date falls back to
  // the id.
  items: (agents) =>
    limitResolved(messagesOf(agents), sending.done).map((message) => ({
      key: keyOf(message.id),
      agentId: message.agentId,
      rank: rankOf(message, sending.done),
      at: Date.parse(message.createdAt) || message.id,
      // Looks the message up again at each draw, so a changed status shows without new items. The
      // captured one serves if the lookup finds nothing.
      row: (isCurrent) => messageRow(findMessage(message.id) ?? message, isCurrent),
    })),
  load: refreshMessages,
  hasFailed: messagesFailed,
  tools: messageTools,
  kept: unsentNotices,
  bar: (agentId) => (writers().some(({ id }) => id === agentId) ? findAnother(agentId) : undefined),
  remark(agentId) {
    const agent = state.agentsMap.get(agentId);
    const left = agent && leftToday(agent);
    // Compared with undefined, since 0 left is worth showing too.
    return left === undefined ? undefined : `${several(left, 'DM')} left today`;
  },
};

function findAnother(agentId: string) {
  return html`<button class="button small find-another" @click=${() => openFindProspectsModal(agentId)}>${icon('plus')} Find another</button>`;
}
