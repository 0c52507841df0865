// The one queue for everything that works on the agents' shared page: runs of agents, other jobs of the
// browser, and a person who holds the page. One item at a time; there is no second lock.

import type { RunOptions } from './run-options.ts';

export interface RunQueue {
  /** Settles when the run has ended, whatever it did; a refusal at once. */
  enqueueAgentRun(agentId: string, options?: RunOptions): Promise<RunResult>;
  /** Runs the job when its turn comes, at most `capMs` (5 minutes when absent). */
  enqueueBrowserJob<T extends object>(
    label: string,
    job: () => Promise<T>,
    options?: { capMs?: number },
  ): Promise<T | JobFailure | Deferred>;
}

/** Not run and to be offered again later: whoever keeps a schedule must not take it for a run. */
export interface Deferred {
  ok: false;
  deferred: true;
  reason: 'session_automation_paused' | 'running' | 'queued';
}

export interface JobFailure {
  ok: false;
  error: string;
  deferred?: undefined;
}

/** Undefined when the user stopped the agent while the run waited. */
export type RunResult = { ok: true } | JobFailure | Deferred | undefined;
