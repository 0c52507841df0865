// What the main page knows of the agents. It comes with `init`, and events keep it up to date.
// A part of the page that draws agents subscribes with `onAgentsChange` and draws its own regions.

import type { AgentStatus, LiveAgent, PageUser, TemporaryWindow } from '../../shared/shared.ts';

export type TabKey = 'dashboard' | 'calendar' | 'browser' | 'outreach' | 'runs' | 'log';

/** `queued` behind other runs, or `held` up because the user has the browser. */
export type Run = 'queued' | 'held' | 'running' | 'stopping';

export const state = {
  /** False until `init` has come: nothing is known yet, not even that there are no agents. */
  ready: false,
  tab: 'dashboard' as TabKey,
  currentUser: null as PageUser | null,
  /** No agent runs by its schedule until the user resumes automation. */
  sessionPaused: false,
  /** In the order in which the agents are stored. */
  agentsMap: new Map<string, LiveAgent>(),
  /** Runs by agent, of those that are at work or about to be. */
  runs: new Map<string, Run>(),
  /** The last `status` event of each agent. */
  agentStatuses: new Map<string, AgentStatus>(),
  /** One-time windows with runs to come, by agent: they are not part of the agents' records. */
  windows: new Map<string, TemporaryWindow[]>(),
};

/** Agents whose run is live right now. */
export function runningIds(): ReadonlySet<string> {
  const isLive = (run: Run) => run === 'running' || run === 'stopping';
  return new Set([...state.runs].filter(([, run]) => isLive(run)).map(([id]) => id));
}

/** Shows a change at once, before the main process reports it. */
export function setRun(agentId: string, run: Run): void {
  state.runs.set(agentId, run);
  agentChanged(agentId);
}

type Listener = (agentId: string | null) => void;
const listeners: Listener[] = [];

/** Called with the id of an agent that has changed, or with null after all agents were read. */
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

/** Reads all agents again; if several requests run at once, only the answer to the last one counts. */
export async function readAgents(): Promise<void> {
  const read = ++reads;
  const agents = await tarvo.getAgents();
  if (read === reads) setAgents(agents);
}

/** Reads one agent again; the others are neither changed nor drawn, unless it came or went. */
export async function readAgent(agentId: string): Promise<void> {
  const agents = await tarvo.getAgents();
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent || !state.agentsMap.has(agentId)) return setAgents(agents);
  state.agentsMap.set(agentId, agent);
  agentChanged(agentId);
}

/** Puts fields into an agent's record. If the page does not know the agent yet, all are read instead. */
export function patchAgent(agentId: string, patch: Partial<LiveAgent>): void {
  const agent = state.agentsMap.get(agentId);
  if (!agent) {
    readAgents();
    return;
  }
  state.agentsMap.set(agentId, { ...agent, ...patch });
  agentChanged(agentId);
}

/** True unless the record is a draft, or the e-mail workspace's business profile. */
export function isLiveAgent(agent: Pick<LiveAgent, 'isDraft' | 'isOutreachProfile'>): boolean {
  return !agent.isDraft && !agent.isOutreachProfile;
}
