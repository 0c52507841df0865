// Which agents are at work. A run, and the publishing of an approved draft, holds its agent from start to
// end. Holds are kept in memory only: after a crash no agent is held.

import type { Ms } from '../shared/shared.ts';
import type { RunContext } from './activity/activity.ts';
import type { RunWords } from './run-report.ts';

/** Holds older than this belong to work that hangs, and no longer block the agent. */
const STALE_MS = 10 * 60_000;

export interface RunSummary {
  posts: number;
  replies: number;
  at: Ms;
  /** The watchdog gave up the run. */
  killed?: true;
  /** The run ended with an error. */
  hasFailed?: boolean;
  /** Absent: the agent looked around and found nothing. */
  words?: RunWords;
}

export type AtWork = ReturnType<typeof createAtWork>;

export function createAtWork() {
  // Ages are measured on a clock that the user cannot set.
  const held = new Map<string, { since: number }>();
  const runs = new Map<string, RunContext>();
  const stopped = new Set<string>();
  const lastRuns = new Map<string, RunSummary>();

  return {
    /** Whether this agent is held, or any agent when none is named. */
    isHeld: (agentId?: string): boolean => (agentId === undefined ? held.size > 0 : held.has(agentId)),
    /** Whether the agent is held, by work that is not yet `STALE_MS` old. */
    isTaken(agentId: string): boolean {
      const hold = held.get(agentId);
      return hold !== undefined && performance.now() - hold.since < STALE_MS;
    },

    /** Returns a function that releases the agent; it does nothing once other work holds the agent. */
    hold(agentId: string): () => void {
      const hold = { since: performance.now() };
      held.set(agentId, hold);
      return () => {
        if (held.get(agentId) !== hold) return;
        held.delete(agentId);
        // The stop was meant for this work, not for what the agent does next.
        stopped.delete(agentId);
      };
    },
    /** The computer slept: whatever was going on is over. */
    letAllGo: () => held.clear(),

    /** The run that lines of the agent's log belong to. */
    activeRun: (agentId: string): RunContext | undefined => runs.get(agentId),
    beginRun: (run: RunContext) => void runs.set(run.agentId, run),
    endRun(run: RunContext): void {
      if (runs.get(run.agentId) === run) runs.delete(run.agentId);
    },

    /** The agents whose runs go on, without the runs that were given up. */
    running: (): string[] => [...runs.keys()].filter((agentId) => held.has(agentId)),

    /** The user wants the agent to stop its present work. The request lasts until that work ends. */
    requestStop(agentId: string): void {
      // After the computer slept, a run can go on without holding its agent.
      if (held.has(agentId) || runs.has(agentId)) stopped.add(agentId);
    },
    isStopRequested: (agentId: string): boolean => stopped.has(agentId),
    forgetStop: (agentId: string) => void stopped.delete(agentId),

    /** How the agent's last run ended. */
    lastRun: (agentId: string): RunSummary | undefined => lastRuns.get(agentId),
    setLastRun: (agentId: string, summary: RunSummary) => void lastRuns.set(agentId, summary),
  };
}
