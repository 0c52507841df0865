// When an agent runs next, counting down to the second. It stands in the automation row of its card.

import { html } from 'lit-html';
import type { LiveAgent } from '../../shared/shared.ts';
import { region } from '../kit/kit.ts';
import { state } from './state.ts';

/** `oneTime` tells of a one-time run, which the agent's record does not know: "Next: Tue, Mar 4, 2:00 PM". */
export const nextRun = region((agentId: string, oneTime: string = '') => {
  const [lead, text] = nextRunText(state.agentsMap.get(agentId), oneTime);
  return html`${lead}<span id="next-run-${agentId}" class=${text === 'Paused' ? 'at-rest' : ''}>${text}</span>`;
});

/** Once, when the page starts. */
export function startNextRuns(): void {
  setInterval(() => {
    if (state.tab === 'dashboard' && !document.hidden) nextRun.draw();
  }, 1000);
}

function nextRunText(agent: LiveAgent | undefined, oneTime: string): [lead: string, text: string] {
  if (!agent) return ['', ''];
  const { id, rateLimitedUntil, schedulerOn, nextRunAt, automationSchedule } = agent;
  const queued = state.queuedRuns.get(id);
  if (queued) return ['', queued === 'user' ? "Waiting — you're using the browser" : 'Queued…'];
  if (rateLimitedUntil && rateLimitedUntil > Date.now())
    return ['Rate limited · ', timeLeft(rateLimitedUntil)];
  // A rule that is paused by itself never runs, whatever its agent does.
  if (schedulerOn && automationSchedule?.enabled !== false)
    return nextRunAt ? ['Next run in ', timeLeft(nextRunAt)] : ['', 'Calculating next run…'];
  return ['', oneTime || (state.sidebarRunningIds.has(id) ? '' : 'Paused')];
}

/** Hours and minutes are left out while there are none: 1h 2m 5s, 1h 5s, 59s. */
function timeLeft(until: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((until - now) / 1000));
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)];
  return `${hours ? `${hours}h ` : ''}${minutes ? `${minutes}m ` : ''}${seconds % 60}s`;
}
