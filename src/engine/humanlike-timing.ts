// Makes scheduled runs look less like a machine, by night breaks, skipped runs and irregular starts. Does not
// apply to runs that the user asks for.

import type { Agent } from '../shared/shared.ts';
import { cadenceHours, recurringRule } from './automations/automations.ts';

const OFTEN_HOURS = 0.5;
const PAUSE_CHANCE = 0.15;
/** Limited, because the whole queue waits meanwhile. */
const LONGEST_JITTER_MS = 90_000;
const SHORTEST_JITTER_MS = 5_000;

/** Why this run is skipped, for the log. Does not apply to agents with fixed hours. */
export function skipReason(agent: Agent): string | undefined {
  if (recurringRule(agent) || cadenceHours(agent) > OFTEN_HOURS) return undefined;
  const hour = new Date().getHours();
  if (hour >= 1 && hour < 7) return `Quiet hours (${hour}:00 local) — skipping cycle.`;
  return Math.random() < PAUSE_CHANCE ? 'Natural pause — skipping this cycle.' : undefined;
}

/** A random delay before the run, at most a fifth of the agent's interval; 0 instead of a very short one. */
export function jitterMs(agent: Agent): number {
  const cadence = cadenceHours(agent) * 3600_000;
  const jitter = Math.floor(Math.random() * Math.min(LONGEST_JITTER_MS, cadence / 5));
  return jitter > SHORTEST_JITTER_MS ? jitter : 0;
}
