// The events that a running agent reports, and the lines of the log.

import type { Ms, SiteAccount } from './basics.ts';
import type { StateLogEntry } from './state.ts';

export type LogLevel = 'info' | 'warn' | 'error';

export interface LogEntry {
  level: LogLevel;
  msg: string;
  agentId?: string;
  runId?: string;
  /** The line says that the browser was slow or did not respond. */
  stall?: boolean;
  ts: Ms;
}

export type AgentStatus = 'running' | 'idle' | 'needs-login';

/** Where the user ends what keeps an agent from its work; the agent's card has a button that leads there. */
export type WayOut =
  /** The choice of a language model. */
  | 'model'
  /** The site in the agents' browser, for example because it wants new terms accepted. */
  | 'site'
  /** The user's word that the agent writes as this account, which is logged in. */
  | { writeAs: SiteAccount };

/** The events that agents emit while they run: name and data. */
export interface AgentEvents {
  status: AgentStatus | { status: AgentStatus };
  log: { level: LogLevel; msg: string; stall?: true };
  action: StateLogEntry | { type: 'research'; query: string };
  /** Number of posts that were read, and of those that passed the filters. */
  yield: { scraped: number; filtered: number };
  /**
   * The run does nothing, for example because the daily limit is reached. With `wayOut`, only the user can end
   * that. `lookAt` is the page of the site that shows more about it.
   */
  'held-back': { reason: string; wayOut?: WayOut; lookAt?: string };
  /**
   * The work on a site ended on a page that does not show who is logged in, but asks for no login either. `isError`:
   * the site's server has failed.
   */
  'strange-page': { isError: boolean };
  /** The run is not hanging: it pauses as a person would, or its model has answered. */
  alive: object;
  'outreach-updated':
    | { messageId: number; handle: string; status: string }
    | { agentId: string; candidatePool: unknown };
  /** Without a message, something else about the campaigns has changed. */
  'outreach-email-updated': { messageId?: string; status?: string };
  'email-deduped': { label: string; reason: string };
  'goal-met': { goal: number };
}

export type AgentEvent = {
  [Name in keyof AgentEvents]: { event: Name; data: AgentEvents[Name] };
}[keyof AgentEvents];

export type EmitAgentEvent = <Name extends keyof AgentEvents>(event: Name, data: AgentEvents[Name]) => void;
