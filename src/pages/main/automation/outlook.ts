// One line about what an agent does next: "Every 4 hours · next run in 12 min".

import { html, nothing } from 'lit-html';
import { DAY, isHeldByPause, type LiveAgent, several, type TemporaryWindow } from '../../../shared/shared.ts';
import { dateTimeLabel, platformBrand, region, scheduleLabel, windowSummary } from '../../kit/kit.ts';
import { type Condition, condition, isOneTimeOnly, keepsSchedule } from '../agent-state.ts';
import { state } from '../state.ts';
import { parts } from './summary.ts';

export const outlook = region((agentId: string) => {
  const agent = state.agentsMap.get(agentId);
  if (!agent) return nothing;
  // This is the agent's condition, not a time. The clock is passed to `outlookOf` separately.
  const now = condition(agent);
  const [plan, ahead] = outlookOf(agent, now, state.windows.get(agentId), Date.now());
  // For a paused agent, waiting texts take the place of the next run. A pause of the whole session
  // replaces the time only for a scheduled agent, since the other conditions have their own
  // explanation.
  const next =
    now === 'paused'
      ? heldTexts(agent)
      : state.sessionPaused && now === 'scheduled'
        ? 'when you resume automatic runs'
        : ahead;
  return html`<span class="parts">
    <span id="auto-summary-${agentId}">${parts(plan)}</span>
    <span id="next-run-${agentId}">${parts(next, true)}</span>
  </span>`;
});

/** "2 planned posts wait": until the user starts the agent. */
function heldTexts(agent: LiveAgent): string {
  const held = (state.plannedTexts.get(agent.id) ?? []).filter(
    (item) => item.status !== 'failed' && !item.awaitsApproval && isHeldByPause(agent, item),
  );
  if (held.length === 0) return '';
  // One item of another type is enough to call them all "planned text".
  const what = held.every(({ type }) => type === 'post') ? 'planned post' : 'planned text';
  return `${several(held.length, what)} ${held.length === 1 ? 'waits' : 'wait'}`;
}

/** Call this once, when the page starts. */
export function startOutlooks(): void {
  // The countdowns are calculated from the current time, so ticks skipped on another tab or in a
  // hidden window cause no drift. The timer is never cleared, so a second call would add a second
  // one.
  setInterval(() => {
    if (state.tab === 'dashboard' && !document.hidden) outlook.draw();
  }, 1000);
}

type Planned = Pick<
  LiveAgent,
  | 'platform'
  | 'schedulerOn'
  | 'postFreqHrs'
  | 'dailyRunTime'
  | 'automationSchedule'
  | 'nextRunAt'
  | 'rateLimitedUntil'
>;

export function outlookOf(
  agent: Planned,
  condition: Condition,
  windows: TemporaryWindow[] = [],
  now: number,
): [plan: string, next: string] {
  switch (condition) {
    case 'stopping':
      return ['Ends with the step at hand', ''];
    case 'held':
      return ["Runs when you're done with the browser", ''];
    case 'waiting':
      return ['Runs as soon as the browser is free', ''];
    // Without a stored end of the pause, the remaining time counts as zero and reads "0 s left".
    case 'resting': {
      const { name } = platformBrand(agent.platform);
      return [`${name} asked for a pause`, `${timeLeft(agent.rateLimitedUntil ?? now, now)} left`];
    }
    case 'off':
      return [`${scheduleLabel(agent)} once started`, ''];
    default: {
      const next = nextRun(agent, windows, now);
      // The user asked for this run, and no further one is planned.
      if (condition === 'working' && !next) return ['Runs just this once', ''];
      const active = windows.filter(({ enabled }) => enabled);
      // Enabled windows come first. Paused ones are used only when there are no others, so that
      // their summary can still be shown. Without windows, `ahead` is undefined, so the summary
      // below relies on `isOneTimeOnly` being false then.
      const [ahead] = byTime(active.length > 0 ? active : windows);
      return [isOneTimeOnly(agent, windows) ? windowSummary(ahead) : scheduleLabel(agent), next];
    }
  }
}

/** The agent's next run, by its schedule or in a one-time window. */
function nextRun(agent: Planned, windows: TemporaryWindow[], now: number): string {
  const oneTime = byTime(windows.filter(({ enabled }) => enabled)).at(0)?.nextRunAt;
  // Undefined means that the agent keeps no schedule, and null that it keeps one whose next time
  // is not known yet. The last line of this function depends on this difference.
  const regular = keepsSchedule(agent) ? agent.nextRunAt : undefined;
  // The earlier run wins, and at equal times the regular one does.
  if (oneTime && !(regular && regular <= oneTime)) return `one-time run ${inTime(oneTime, now)}`;
  if (regular) return `next run ${inTime(regular, now)}`;
  return regular === null ? 'calculating next run…' : '';
}

/**
 * Sorts a copy, because the list may be the one held in `state.windows`. Windows without a next
 * run count as 0 and come first.
 */
function byTime(windows: TemporaryWindow[]): TemporaryWindow[] {
  return windows.toSorted((a, b) => (a.nextRunAt ?? 0) - (b.nextRunAt ?? 0));
}

function inTime(at: number, now: number): string {
  if (at - now > DAY) return dateTimeLabel(at);
  // Times that have already passed also read "any moment", so the text never counts below zero. A
  // run 4,500,000 ms ahead reads "in 1 h 15 min".
  return at - now < 1000 ? 'any moment' : `in ${timeLeft(at, now)}`;
}

/** The remaining time in minutes, and during the last minute in seconds: 2 h 5 min, 3 h, 42 s. */
function timeLeft(until: number, now: number): string {
  const seconds = Math.max(0, Math.floor((until - now) / 1000));
  if (seconds < 60) return `${seconds} s`;
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)];
  // Parts that are zero are dropped, so 10,800 seconds give "3 h". The result cannot be empty,
  // because at least one whole minute remains here.
  return [hours && `${hours} h`, minutes && `${minutes} min`].filter(Boolean).join(' ');
}
