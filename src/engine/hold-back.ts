// What keeps a scheduled run from looking like a machine: nights, pauses and uneven starts. Runs that the
// user asks for are spared all of it.

import type { Agent } from '../shared/shared.ts';
import { cadenceHours, recurringRule } from './automations/automations.ts';

const OFTEN_HOURS = 0.5;
const PAUSE_CHANCE = 0.15;
/** The wait blocks the queue, hence the limit. */
const LONGEST_JITTER_MS = 90_000;
const SHORTEST_JITTER_MS = 5_000;

/** Why this run is left out, for the log. An agent with hours of its own keeps to those alone. */
export function skipReason(agent: Agent): string | undefined {
  if (recurringRule(agent) || cadenceHours(agent) > OFTEN_HOURS) return undefined;
  const hour = new Date().getHours();
  if (hour >= 1 && hour < 7) return `Quiet hours (${hour}:00 local) — skipping cycle.`;
  return Math.random() < PAUSE_CHANCE ? 'Natural pause — skipping this cycle.' : undefined;
}

/** A wait before the run, at most a fifth of the agent's cadence; 0 when it is not worth the trouble. */
export function jitterMs(agent: Agent): number {
  const cadence = cadenceHours(agent) * 3600_000;
  const jitter = Math.floor(Math.random() * Math.min(LONGEST_JITTER_MS, cadence / 5));
  return jitter > SHORTEST_JITTER_MS ? jitter : 0;
}
