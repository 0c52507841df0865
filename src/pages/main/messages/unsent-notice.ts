// The notices above the list about approved messages that were not sent, with the reason.

import { html, nothing } from 'lit-html';
import { type LiveAgent, type OutreachMessage, several } from '../../../shared/shared.ts';
import { agentName } from '../agent-name.ts';
import { agentsInView } from '../queue/queue.ts';
import { messagesOf, sending } from './known-messages.ts';
import { isSendable } from './order.ts';
import { isWriter } from './people.ts';
import { standingOf } from './standing.ts';

/**
 * Covers the writers in view. With several of them, each notice starts with the agent's name, even
 * if only one has something to say.
 */
export function unsentNotices() {
  const agents = agentsInView().filter(isWriter);
  const notices = agents.map((agent) => {
    const text = unsentText(agent);
    const whose = agents.length > 1 ? `${agentName(agent)}: ` : '';
    return text ? html`<p class="queue-bar kept">${whose}${text}</p>` : nothing;
  });
  return html`<div class="unsent">${notices}</div>`;
}

/**
 * Undefined means no notice: nothing is ready, or no reason is known.
 */
function unsentText(agent: LiveAgent): string | undefined {
  // Messages in the queue may still be sent, so they do not count.
  const isKept = (one: OutreachMessage) =>
    isSendable(one) && !sending.queued.has(one.id) && sending.current !== one.id;
  const ready = messagesOf([agent]).filter(isKept);
  if (ready.length === 0) return undefined;
  const { remainingSends, sentToday = 0, linkedinSafety } = standingOf(agent.id) ?? {};
  // Some must have been sent today, or "Today's 0 are sent" could appear. A paused account is left
  // to the reasons below. Without a standing, `remainingSends` is undefined and this is skipped.
  if (remainingSends === 0 && sentToday > 0 && !linkedinSafety?.pausedReason) {
    const wait = ready.length === 1 ? '1 waits for you. Send it' : `${ready.length} wait for you. Send those`;
    return `Today's ${sentToday} are sent, ${wait} tomorrow.`;
  }
  // Drops messages without an error, so the count covers only those with a reason: of 5 ready, 3
  // with errors are reported as 3.
  const reasons = ready.flatMap(({ lastError }) => lastError ?? []);
  if (reasons.length === 0) return undefined;
  // One shared reason is quoted; differing ones are left to the rows.
  const why = new Set(reasons).size === 1 ? reasons[0] : 'Each says why.';
  return `${several(reasons.length, 'approved DM')} not sent. ${why}`;
}
