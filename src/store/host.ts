// What every service may count on. The shell fills one `Host` at start-up and passes it as the
// first argument of each `create…` function; what only some services need is an argument of its own.

import { isDeepStrictEqual } from 'node:util';
import type { Agent, EventName, EventPayload, LogEntry, Ms, PageUser } from '../shared/shared.ts';
import type { Store } from './store.ts';

/** A log line as its writer gives it; time and run id are filled in when absent. */
export type LogInput = Omit<LogEntry, 'ts'> & { ts?: number };

export interface Host {
  appVersion: string;
  /** True in an installed build, false when started from the sources. */
  packaged: boolean;
  store: Store;
  session: Session;

  /** The one way a line reaches the user: window, history, and the run it belongs to. Never fails. */
  sendLog(entry: LogInput): void;
  /** An info line of the calendar, prefixed "[CAL] ". Never fails. */
  calLog(message: string, agentId?: string): void;
  /** Sends an event to the window's page; does nothing while there is none. Never fails. */
  emit<E extends EventName>(event: E, payload: EventPayload<E>): void;
  /** Tells the pages to read agents and calendar again. */
  broadcastCalendarUpdate(payload?: EventPayload<'calendar-updated'>): void;
  /** Queues a usage event; cleaned of anything personal. Never fails. */
  trackEvent(event: string, properties?: Record<string, unknown>): void;
  /**
   * Brings the shared agent view to the user and labels it. `askedAt` is when the user asked for it; without
   * it, a user who is at work on the page is not disturbed.
   */
  showAgentBrowser(
    agentId: string | null,
    label?: string | null,
    options?: { switchTab?: boolean; askedAt?: Ms; userView?: boolean },
  ): void;
}

/** The account with the maker's backend. */
export interface Session {
  apiBaseUrl: string;
  /** Null when signed out. */
  getStoredToken(): string | null;
  clearSession(): void;
  currentUser(): AccountUser | null;
  /** The parsed JSON body whatever the HTTP status; throws "Timeout", "Invalid JSON" or the network error. */
  apiGet<T = Record<string, unknown>>(path: string, token: string): Promise<T>;
  apiPost<T = Record<string, unknown>>(path: string, body: unknown, token: string): Promise<T>;
  /** Adds the session to the settings of a model call when it goes to the hosted model. */
  withTarvoAi<T extends { provider?: string }>(config: T, purpose?: string): T;
}

export type AccountUser = PageUser;

/** Looks an agent up afresh: callers keep no records, so an edit takes effect at once. */
export function findAgent(store: Pick<Store, 'loadAgents'>, agentId: string): Agent | undefined {
  return store.loadAgents().find((agent) => agent.id === agentId);
}

/**
 * Changes single settings of an agent as it is stored now, and gives it back; undefined when it is gone.
 * A setting changed to undefined is removed.
 */
export function changeAgent(
  store: Pick<Store, 'loadAgents' | 'saveAgents'>,
  agentId: string,
  change: (agent: Agent) => Partial<Agent>,
): Agent | undefined {
  return changeAgents(store, (agent) => (agent.id === agentId ? change(agent) : undefined))[0];
}

/** Changes any number of agents with one write; gives those for which `change` returned something. */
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
