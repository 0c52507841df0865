// Which agents are at work. A run, and the publishing of an approved draft, holds its agent from start to
// end. Lives as long as the process: after a crash nobody is held.

import type { Ms } from '../shared/shared.ts';
import type { RunContext } from './activity/activity.ts';
import type { RunWords } from './run-report.ts';

/** Older holds belong to work that went astray, and no longer keep anybody out. */
const STALE_MS = 10 * 60_000;

export interface RunSummary {
  posts: number;
  replies: number;
  at: Ms;
  /** Given up by the watchdog. */
  killed?: true;
  /** It broke off. */
  hasFailed?: boolean;
  /** Absent: it looked around and found nothing. */
  words?: RunWords;
}

export type AtWork = ReturnType<typeof createAtWork>;

export function createAtWork() {
  // Ages are measured on a clock that nobody can set.
  const held = new Map<string, { since: number }>();
  const runs = new Map<string, RunContext>();
  const stopped = new Set<string>();
  const lastRuns = new Map<string, RunSummary>();

  return {
    /** Any agent, when none is named. */
    isHeld: (agentId?: string): boolean => (agentId === undefined ? held.size > 0 : held.has(agentId)),
    /** Held, and not for too long to be believed. */
    isTaken(agentId: string): boolean {
      const hold = held.get(agentId);
      return hold !== undefined && performance.now() - hold.since < STALE_MS;
    },

    /** Gives what lets the agent go again; that does nothing once others have taken it over. */
    hold(agentId: string): () => void {
      const hold = { since: performance.now() };
      held.set(agentId, hold);
      return () => {
        if (held.get(agentId) !== hold) return;
        held.delete(agentId);
        // What it does next is another matter.
        stopped.delete(agentId);
      };
    },
    /** The computer slept, and whatever was going on is over. */
    letAllGo: () => held.clear(),

    /** The run that lines of the agent's log belong to. */
    activeRun: (agentId: string): RunContext | undefined => runs.get(agentId),
    beginRun: (run: RunContext) => void runs.set(run.agentId, run),
    endRun(run: RunContext): void {
      if (runs.get(run.agentId) === run) runs.delete(run.agentId);
    },

    /** The agents whose runs go on, but for those that were given up. */
    running: (): string[] => [...runs.keys()].filter((agentId) => held.has(agentId)),

    /** The user wants the agent to stop what it does now. Holds until that ends. */
    requestStop(agentId: string): void {
      // After a sleep a run can be under way that holds nobody any more.
      if (held.has(agentId) || runs.has(agentId)) stopped.add(agentId);
    },
    isStopRequested: (agentId: string): boolean => stopped.has(agentId),
    forgetStop: (agentId: string) => void stopped.delete(agentId),

    /** How the agent's last run ended. */
    lastRun: (agentId: string): RunSummary | undefined => lastRuns.get(agentId),
    setLastRun: (agentId: string, summary: RunSummary) => void lastRuns.set(agentId, summary),
  };
}
