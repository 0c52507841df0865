// What a run enters into the permanent record. Kept in `activity/`.

import type { Agent, LogLevel, Ms, RunOutcome } from '../shared/shared.ts';

export interface ActivityStore {
  beginRun(run: RunStart): void;
  /** Does nothing for a run that was never begun. */
  finishRun(run: RunEnd): void;
  recordRunLog(line: RunLogLine): void;
  /**
   * Copies what the agent did out of its state, which forgets it after a day. What it did from `since` on
   * belongs to the run. Never fails.
   */
  persistAgentActivity(agent: Agent, runId?: string, since?: Ms): void;
}

/** The run that owns an agent at the moment. */
export interface RunContext {
  runId: string;
  agentId: string;
  agentName: string;
  platform: string;
  channel: string;
}

export interface RunStart extends RunContext {
  triggerType: string;
  startedAt: Ms;
}

export interface RunEnd {
  runId: string;
  endedAt: Ms;
  durationMs: number;
  outcome: RunOutcome;
  posts: number;
  publicActions: number;
  directActions: number;
  draftsCreated: number;
  /** Null when the run never came to look for posts. */
  yieldScraped: number | null;
  yieldFiltered: number | null;
  error: string | null;
}

export interface RunLogLine extends RunContext {
  level: LogLevel;
  message: string;
  ts: Ms;
}

/** Runs leave no trace. */
export const noActivity: ActivityStore = {
  beginRun: () => {},
  finishRun: () => {},
  recordRunLog: () => {},
  persistAgentActivity: () => {},
};
