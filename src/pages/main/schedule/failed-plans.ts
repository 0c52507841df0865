// The banner below an agent's card about planned texts that were not published: which one, why, and what to
// do. If nothing prevents them any more but their time has passed, the user decides about them.

import { html } from 'lit-html';
import type { LiveAgent, ScheduledItem } from '../../../shared/shared.ts';
import { confirmDialog, dateTimeLabel, isDone, workButton } from '../../kit/kit.ts';
import { openSiteButton } from '../follow-link.ts';
import { logInAgain, loginButton } from '../site-login.ts';
import { agentChanged, onAgentsChange, state } from '../state.ts';
import { onLaterDays } from './days.ts';
import { showPlanned } from './show-planned.ts';

/** Agents whose planned texts were loaded. */
const known = new Set<string>();

export function startFailedPlans(): void {
  onAgentsChange(() => {
    for (const id of state.agentsMap.keys()) if (!known.has(id)) read(id);
  });
  tarvo.onScheduledItemFailed(({ agentId }) => read(agentId));
  tarvo.onCalendarUpdate(({ agentId }) => {
    // The texts may have been published, moved or deleted.
    for (const id of agentId ? [agentId] : state.plannedTexts.keys()) read(id);
  });
}

async function read(agentId: string): Promise<void> {
  known.add(agentId);
  const items = await tarvo.getScheduledItems(agentId).catch(() => undefined);
  if (!items) return;
  const now = items.sort((one, other) => one.scheduledAt - other.scheduledAt);
  const { plannedTexts } = state;
  const before = plannedTexts.get(agentId) ?? [];
  if (JSON.stringify(now) === JSON.stringify(before)) return;
  if (now.length > 0) plannedTexts.set(agentId, now);
  else plannedTexts.delete(agentId);
  agentChanged(agentId);
}

export function failedPlansBanner(agent: LiveAgent) {
  const items = (state.plannedTexts.get(agent.id) ?? []).filter(({ status }) => status === 'failed');
  const [first, ...others] = items;
  if (!first) return undefined;
  const { type, scheduledAt, content, error = '' } = first;
  const more = others.length > 0 ? `, and ${others.length} more` : '';
  if (isForUser(agent, first)) {
    return html`<div class="banner bad">
      <p><b>A planned ${type} waits for your word${more}</b>
        <span class="reason">Planned for ${dateTimeLabel(scheduledAt)}: “${content}”</span></p>
      ${workButton({ label: 'Delete', look: 'small quiet', run: () => discard(agent, first) })}
      ${workButton({ label: 'Post now', waiting: 'Posting…', look: 'small quiet', run: () => postNow(agent, first) })}
      ${workButton({ label: 'Plan anew', look: 'small', run: () => planAnew(agent, items) })}
    </div>`;
  }
  return html`<div class="banner bad">
    <p><b>A planned ${type} did not go out${more}</b>
      <span class="reason" data-tip=${error}>${dateTimeLabel(scheduledAt)}: ${error}</span></p>
    <button class="button small quiet" @click=${() => showPlanned(agent.id, first)}>Open</button>
    ${mend(agent, first)}
  </div>`;
}

/** The text could be published now, but its time has passed, so the user decides. */
const isForUser = ({ loggedIn }: LiveAgent, { reason }: ScheduledItem) =>
  reason === 'too-late' || (reason === 'login_required' && loggedIn === true);

const remove = ({ id: agentId }: LiveAgent, { id: itemId }: ScheduledItem) =>
  isDone(tarvo.cancelScheduledItem({ agentId, itemId }));

/** Asks first, since there is no other copy of the text. */
async function discard(agent: LiveAgent, item: ScheduledItem): Promise<void> {
  if (await confirmDialog(`Delete this ${item.type}?`, { yes: 'Delete', danger: true }))
    await remove(agent, item);
}

const postNow = ({ id: agentId }: LiveAgent, { id: itemId }: ScheduledItem) =>
  isDone(tarvo.executeScheduledItemNow({ agentId, itemId }));

/** Plans the texts again for later days at the same times, and opens the first one to change its time. */
async function planAnew(agent: LiveAgent, items: ScheduledItem[]): Promise<void> {
  const waiting = items.filter((item) => isForUser(agent, item));
  const times = onLaterDays(
    waiting.map(({ scheduledAt }) => scheduledAt),
    Date.now(),
  );
  for (const [index, { id: itemId }] of waiting.entries()) {
    const answer = tarvo.retryScheduledItem({ agentId: agent.id, itemId, scheduledAt: times[index] });
    if (!(await isDone(answer))) return;
  }
  await showPlanned(agent.id, { ...waiting[0], scheduledAt: times[0] });
}

/** Reasons for which another attempt would fail as well. */
const DECIDED = new Set(['already-answered', 'manual_owner_reply', 'suppressed', 'withheld']);

function mend(agent: LiveAgent, item: ScheduledItem) {
  const { id: agentId, platform } = agent;
  const { id: itemId, reason = '' } = item;
  if (DECIDED.has(reason)) {
    return workButton({ label: 'Remove', look: 'small', run: () => remove(agent, item) });
  }
  if (reason === 'login_required') return loginButton(platform, () => logInAgain(platform));
  const retry = () => isDone(tarvo.retryScheduledItem({ agentId, itemId }));
  const again = workButton({ label: 'Try again', look: 'small', run: retry });
  if (reason === 'other-account') {
    // The user may also have gone back to the agent's account on the site.
    return html`${again}<button class="button small" @click=${() => tarvo.openOnboarding(agentId)}>Change the account</button>`;
  }
  if (reason !== 'other-language') return again;
  const { label, run } = openSiteButton(agent);
  return html`${again}<button class="button small" @click=${run}>${label}</button>`;
}
