// The page's data about agents. The first data arrives with `init`, and events keep it up to date. Parts of
// the page that show agents subscribe with `onAgentsChange`, and draw their own regions.

import type {
  AgentStatus,
  LiveAgent,
  PageUser,
  ScheduledItem,
  TemporaryWindow,
} from '../../shared/shared.ts';

export type TabKey = 'dashboard' | 'calendar' | 'browser' | 'outreach' | 'runs' | 'log';

/** `queued`: waiting for other runs. `held`: waiting because the user is using the browser. */
export type Run = 'queued' | 'held' | 'running' | 'stopping';

export const state = {
  /** False until `init` has arrived. Until then, an empty list does not mean that there are no agents. */
  ready: false,
  tab: 'dashboard' as TabKey,
  currentUser: null as PageUser | null,
  /** No agent runs by its schedule until the user resumes automation. */
  sessionPaused: false,
  /** In the order in which the agents are stored. */
  agentsMap: new Map<string, LiveAgent>(),
  /** The current and waiting runs, by agent. */
  runs: new Map<string, Run>(),
  /** The last `status` event of each agent. */
  agentStatuses: new Map<string, AgentStatus>(),
  /** One-time windows with remaining runs, by agent. They are not part of the agents' own data. */
  windows: new Map<string, TemporaryWindow[]>(),
  /** The planned texts that were not published yet, by agent. */
  plannedTexts: new Map<string, ScheduledItem[]>(),
};

/** Agents that are running at the moment. */
export function runningIds(): ReadonlySet<string> {
  const isLive = (run: Run) => run === 'running' || run === 'stopping';
  return new Set([...state.runs].filter(([, run]) => isLive(run)).map(([id]) => id));
}

/** Shows a change before the main process reports it. */
export function setRun(agentId: string, run: Run): void {
  state.runs.set(agentId, run);
  agentChanged(agentId);
}

type Listener = (agentId: string | null) => void;
const listeners: Listener[] = [];

/** Called with the id of the changed agent, or with null after all agents were loaded. */
export function onAgentsChange(listener: Listener): void {
  listeners.push(listener);
}

export function agentChanged(agentId: string | null): void {
  for (const listener of listeners) listener(agentId);
}

export function setAgents(agents: LiveAgent[]): void {
  state.agentsMap = new Map(agents.map((agent) => [agent.id, agent]));
  state.ready = true;
  agentChanged(null);
}

let reads = 0;

/** Loads all agents again. If several requests are running, only the result of the last one is used. */
export async function readAgents(): Promise<void> {
  const read = ++reads;
  const agents = await tarvo.getAgents();
  if (read === reads) setAgents(agents);
}

/** Loads one agent again. The others are not drawn again, unless this one was added or removed. */
export async function readAgent(agentId: string): Promise<void> {
  const agents = await tarvo.getAgents();
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent || !state.agentsMap.has(agentId)) return setAgents(agents);
  state.agentsMap.set(agentId, agent);
  agentChanged(agentId);
}

/** Changes some fields of an agent. If the agent is unknown, all are loaded instead. */
export function patchAgent(agentId: string, patch: Partial<LiveAgent>): void {
  const agent = state.agentsMap.get(agentId);
  if (!agent) {
    readAgents();
    return;
  }
  state.agentsMap.set(agentId, { ...agent, ...patch });
  agentChanged(agentId);
}

/** False for unfinished agents and for the business profile. */
export function isLiveAgent(agent: Pick<LiveAgent, 'isDraft' | 'isOutreachProfile'>): boolean {
  return !agent.isDraft && !agent.isOutreachProfile;
}
