// Stands under the card of an agent whose planned text did not go out: which one, why, and what mends it.

import { html } from 'lit-html';
import type { LiveAgent, ScheduledItem } from '../../../shared/shared.ts';
import { dateTimeLabel, isDone, workButton } from '../../kit/kit.ts';
import { logInAgain, loginButton } from '../site-login.ts';
import { agentChanged, onAgentsChange, state } from '../state.ts';
import { showPlanned } from './show-planned.ts';

/** In the order of their times. */
const failed = new Map<string, ScheduledItem[]>();
/** Whose plans were read. */
const known = new Set<string>();

export function startFailedPlans(): void {
  onAgentsChange(() => {
    for (const id of state.agentsMap.keys()) if (!known.has(id)) read(id);
  });
  tarvo.onScheduledItemFailed(({ agentId }) => read(agentId));
  tarvo.onCalendarUpdate(({ agentId }) => {
    // What failed may have been sent, moved or deleted.
    for (const id of agentId ? [agentId] : failed.keys()) read(id);
  });
}

async function read(agentId: string): Promise<void> {
  known.add(agentId);
  const items = await tarvo.getScheduledItems(agentId).catch(() => undefined);
  if (!items) return;
  const now = items
    .filter(({ status }) => status === 'failed')
    .sort((one, other) => one.scheduledAt - other.scheduledAt);
  const before = failed.get(agentId) ?? [];
  if (JSON.stringify(now) === JSON.stringify(before)) return;
  if (now.length > 0) failed.set(agentId, now);
  else failed.delete(agentId);
  agentChanged(agentId);
}

export function failedPlansBanner(agent: LiveAgent) {
  const [first, ...others] = failed.get(agent.id) ?? [];
  if (!first) return undefined;
  const { type, scheduledAt, error = '' } = first;
  const more = others.length > 0 ? `, and ${others.length} more` : '';
  return html`<div class="banner bad">
    <p><b>A planned ${type} did not go out${more}</b>
      <span class="reason" data-tip=${error}>${dateTimeLabel(scheduledAt)}: ${error}</span></p>
    <button class="button small quiet" @click=${() => showPlanned(agent.id, first)}>Open</button>
    ${mend(agent, first)}
  </div>`;
}

/** Trying again would fail again. */
const DECIDED = new Set(['already-answered', 'manual_owner_reply', 'suppressed', 'withheld']);

function mend({ id: agentId, platform }: LiveAgent, { id: itemId, reason = '' }: ScheduledItem) {
  if (DECIDED.has(reason)) {
    const remove = () => isDone(tarvo.cancelScheduledItem({ agentId, itemId }));
    return workButton({ label: 'Remove', look: 'small', run: remove });
  }
  if (reason === 'other-account') {
    return html`<button class="button small" @click=${() => tarvo.openOnboarding(agentId)}>Change the account</button>`;
  }
  const retry = () => isDone(tarvo.retryScheduledItem({ agentId, itemId }));
  if (reason !== 'login_required') return workButton({ label: 'Try again', look: 'small', run: retry });
  return loginButton(platform, async () => (await logInAgain(platform)) && retry());
}
