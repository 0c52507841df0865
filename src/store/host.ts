// What every service can use. The shell creates one `Host` at the start, and passes it as the first argument
// to each `create…` function. What only some services need is passed separately.

import { isDeepStrictEqual } from 'node:util';
import type { Agent, EventName, EventPayload, LogEntry, Ms, PageUser } from '../shared/shared.ts';
import type { Store } from './store.ts';

/** A log line as passed to `sendLog`. Time and run id are added if they are missing. */
export type LogInput = Omit<LogEntry, 'ts'> & { ts?: number };

export interface Host {
  appVersion: string;
  /** True in an installed application, false when started from the source code. */
  packaged: boolean;
  store: Store;
  session: Session;

  /**
   * The only way to show a line to the user. It appears in the window and the history, and is stored with its
   * run. Never throws.
   */
  sendLog(entry: LogInput): void;
  /** Logs an info line about the calendar, with the prefix "[CAL] ". Never throws. */
  logCalendar(message: string, agentId?: string): void;
  /** Sends an event to the page in the window. Does nothing while there is none. Never throws. */
  emit<E extends EventName>(event: E, payload: EventPayload<E>): void;
  /** Tells the pages to load agents and calendar again. */
  broadcastCalendarUpdate(payload?: EventPayload<'calendar-updated'>): void;
  /** Adds a usage event to the queue, without anything personal. Never throws. */
  trackEvent(event: string, properties?: Record<string, unknown>): void;
  /**
   * Whether the computer has a network that leads anywhere. Ask this after something has failed: without a
   * network, that says nothing about a site, a login or a person.
   */
  hasNetwork(): Promise<boolean>;
  /** Asks the user where to save a file; undefined when they cancel. */
  chooseSavePath(dialog: { title: string; defaultPath: string }): Promise<string | undefined>;
  /**
   * Shows the agents' browser with a label. `askedAt` is when the user asked for it. Without it, a user who
   * is busy on the page is not interrupted. `userOn` is the page on which the user works from now on, the
   * agents' page or one of their own.
   */
  showAgentBrowser(
    agentId: string | null,
    label?: string | null,
    options?: { switchTab?: boolean; askedAt?: Ms; userOn?: 'agent' | 'user' },
  ): void;
}

/** The user's account with the maker's backend. */
export interface Session {
  apiBaseUrl: string;
  /** Null when signed out. */
  getStoredToken(): string | null;
  clearSession(): void;
  currentUser(): AccountUser | null;
  /**
   * The parsed JSON body, for any HTTP status. Rejects with "Timeout", "Invalid JSON" or the network error.
   */
  apiGet<T = Record<string, unknown>>(path: string, token: string): Promise<T>;
  apiPost<T = Record<string, unknown>>(path: string, body: unknown, token: string): Promise<T>;
  /** If the settings are for the hosted model, adds the user's session to them. */
  withTarvoAi<T extends { provider?: string }>(config: T, purpose?: string): T;
}

export type AccountUser = PageUser;

/** Reads an agent from the store. Do not keep the result for long, so that changes take effect at once. */
export function findAgent(store: Pick<Store, 'loadAgents'>, agentId: string): Agent | undefined {
  return store.loadAgents().find((agent) => agent.id === agentId);
}

/**
 * Changes settings of a stored agent, and returns the agent; undefined when it no longer exists. Settings
 * that are set to undefined are removed.
 */
export function changeAgent(
  store: Pick<Store, 'loadAgents' | 'saveAgents'>,
  agentId: string,
  change: (agent: Agent) => Partial<Agent>,
): Agent | undefined {
  return changeAgents(store, (agent) => (agent.id === agentId ? change(agent) : undefined))[0];
}

/** Changes any number of agents with a single write. Returns those for which `change` returned something. */
export function changeAgents(
  store: Pick<Store, 'loadAgents' | 'saveAgents'>,
  change: (agent: Agent) => Partial<Agent> | undefined,
): Agent[] {
  const agents = store.loadAgents();
  let differs = false;
  const changed = agents.filter((agent) => {
    const settings = change(agent);
    if (!settings) return false;
    const before = { ...agent };
    Object.assign(agent, settings);
    differs ||= !isDeepStrictEqual(agent, before);
    return true;
  });
  if (differs) store.saveAgents(agents);
  return changed;
}
