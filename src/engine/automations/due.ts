// Whether an agent is to run at a given minute, and when it runs next.

import { type Agent, MINUTE, type Ms, type ScheduledRun } from '../../shared/shared.ts';
import { nextRunOf, recurringRule } from './next-run.ts';

/** A rule's run that is found due later than this is left out: it would fall outside the user's hours. */
const LATE_MS = MINUTE;

export interface Due {
  /** The agent runs now. */
  run: boolean;
  next: Ms | null;
  /** The time that was left out, and the one that takes its place. */
  missed?: { at: Ms; instead: Ms };
}

/** `planned` is the agent's next run as it was known until now; undefined when there is nothing to do. */
export function dueAt(agent: Agent, planned: Ms | null, now: Ms, runs: ScheduledRun[]): Due | undefined {
  const nextAfter = (at: Ms) => nextRunOf(agent, at, runs);
  if (planned === null) {
    // One-time windows covered every slot in sight; there may be a free one by now.
    const next = nextAfter(now - 1);
    return next === null ? undefined : { run: false, next };
  }
  if (planned > now) return undefined;
  if (recurringRule(agent) && now - planned > LATE_MS) {
    // A slot in this very minute is not late.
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
