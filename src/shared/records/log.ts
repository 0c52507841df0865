// What a running agent reports, and the lines of the log.

import type { Ms } from './basics.ts';
import type { StateLogEntry } from './state.ts';

export type LogLevel = 'info' | 'warn' | 'error';

export interface LogEntry {
  level: LogLevel;
  msg: string;
  agentId?: string;
  runId?: string;
  /** The browser was slow or did not answer. */
  stall?: boolean;
  ts: Ms;
}

export type AgentStatus = 'running' | 'idle' | 'needs-login';

/** What agents report while they run: the event's name and its data. */
export interface AgentEvents {
  status: AgentStatus | { status: AgentStatus };
  log: { level: LogLevel; msg: string; stall?: true };
  action: StateLogEntry | { type: 'research'; query: string };
  /** Items read and items that passed the filters. */
  yield: { scraped: number; filtered: number };
  /** The run does nothing, for example because the limit of the day is reached. */
  'held-back': { reason: string };
  'outreach-updated':
    | { messageId: number; handle: string; status: string }
    | { agentId: string; candidatePool: unknown };
  'outreach-email-updated': { messageId: string; status: string };
  'email-deduped': { label: string; reason: string };
  'goal-met': { goal: number };
}

export type AgentEvent = {
  [Name in keyof AgentEvents]: { event: Name; data: AgentEvents[Name] };
}[keyof AgentEvents];

export type EmitAgentEvent = <Name extends keyof AgentEvents>(event: Name, data: AgentEvents[Name]) => void;
