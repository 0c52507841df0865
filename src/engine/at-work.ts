// Knows which agents are working. A run, or publishing an approved draft, holds its agent from start to end.
// This is only kept in memory, so a crash leaves no agent blocked.

import { MINUTE, type Ms } from '../shared/shared.ts';
import type { RunContext } from './activity/activity.ts';
import type { RunWords } from './run-report.ts';

/** Work that is older than this hangs, and no longer blocks its agent. */
const STALE_MS = 10 * MINUTE;

export interface RunSummary {
  posts: number;
  replies: number;
  at: Ms;
  /** The watchdog stopped the run. */
  killed?: true;
  /** The run ended with an error. */
  hasFailed?: boolean;
  /** Absent when the agent searched and found nothing. */
  words?: RunWords;
}

export type AtWork = ReturnType<typeof createAtWork>;

export function createAtWork() {
  // The agents that are working, with the start measured by a clock that the user cannot change.
  const held = new Map<string, { since: number }>();
  const runs = new Map<string, RunContext>();
  const stopped = new Set<string>();
  const lastRuns = new Map<string, RunSummary>();

  return {
    /** Whether this agent is working; without an id, whether any is. */
    isWorking: (agentId?: string): boolean => (agentId === undefined ? held.size > 0 : held.has(agentId)),
    /** Whether the agent is working, not counting work older than `STALE_MS`. */
    isTaken(agentId: string): boolean {
      const hold = held.get(agentId);
      return hold !== undefined && performance.now() - hold.since < STALE_MS;
    },

    /**
     * Marks the agent as working. The returned function ends that; it does nothing if other work has taken
     * over.
     */
    hold(agentId: string): () => void {
      const hold = { since: performance.now() };
      held.set(agentId, hold);
      return () => {
        if (held.get(agentId) !== hold) return;
        held.delete(agentId);
        // The request to stop was for this work. It must not affect the agent's next one.
        stopped.delete(agentId);
      };
    },
    /** The computer has slept, so all work was interrupted. */
    letAllGo: () => held.clear(),

    /** The run to which new lines of the agent's log belong. */
    activeRun: (agentId: string): RunContext | undefined => runs.get(agentId),
    beginRun: (run: RunContext) => void runs.set(run.agentId, run),
    endRun(run: RunContext): void {
      if (runs.get(run.agentId) === run) runs.delete(run.agentId);
    },

    /** Agents with a current run, not counting runs that the watchdog stopped. */
    running: (): string[] => [...runs.keys()].filter((agentId) => held.has(agentId)),

    /** The user wants the agent to stop its current work. The request is valid until that work ends. */
    requestStop(agentId: string): void {
      // After the computer has slept, a run may still be active although the agent no longer counts as
      // working.
      if (held.has(agentId) || runs.has(agentId)) stopped.add(agentId);
    },
    isStopRequested: (agentId: string): boolean => stopped.has(agentId),
    forgetStop: (agentId: string) => void stopped.delete(agentId),

    /** How the agent's last run ended. */
    lastRun: (agentId: string): RunSummary | undefined => lastRuns.get(agentId),
    setLastRun: (agentId: string, summary: RunSummary) => void lastRuns.set(agentId, summary),
  };
}
