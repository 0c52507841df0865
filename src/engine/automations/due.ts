// Decides whether an agent has to run at a given minute, and when it runs next.

import { type Agent, MINUTE, type Ms, type ScheduledRun } from '../../shared/shared.ts';
import { nextRunOf, recurringRule } from './next-run.ts';

/** If a run of a rule is noticed later than this, it is skipped: it would be outside the user's hours. */
const LATE_MS = MINUTE;

export interface Due {
  /** Whether the agent runs now. */
  run: boolean;
  next: Ms | null;
  /** The time that was skipped, and the one that replaces it. */
  missed?: { at: Ms; instead: Ms };
}

/** `planned` is the next run as calculated before; undefined when there is nothing to do. */
export function dueAt(agent: Agent, planned: Ms | null, now: Ms, runs: ScheduledRun[]): Due | undefined {
  const nextAfter = (at: Ms) => nextRunOf(agent, at, runs);
  if (planned === null) {
    // No free time was found before, because one-time windows covered all of them. There may be one now.
    const next = nextAfter(now - 1);
    return next === null ? undefined : { run: false, next };
  }
  if (planned > now) return undefined;
  if (recurringRule(agent) && now - planned > LATE_MS) {
    // A time within the current minute does not count as late.
    const instead = nextAfter(now - LATE_MS - 1);
    if (instead !== null) {
      const missed = { at: planned, instead };
      return instead > now
        ? { run: false, next: instead, missed }
        : { run: true, next: nextAfter(instead), missed };
    }
  }
  return { run: true, next: nextAfter(planned) };
}
