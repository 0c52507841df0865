// What the shell asks of the run engine. Until there is one, no agent has a schedule or a run.

import { type Agent, type AgentState, type LiveAgent, todayKey } from '../shared/shared.ts';

export interface Automation {
  /** What the agent did today, as its module reads it. */
  loadAgentState(agent: Agent): AgentState;
  /** What this process's scheduler knows of the agent. */
  live(agentId: string): { schedulerOn: boolean; nextRunAt: number | null };
  /** Ends the agent's schedule and stores that it is off. */
  stopAgentScheduler(agentId: string): void;
  /** Starts the schedules that were on when the application ended. */
  startSchedulersAfterInit(): void;
  /** The run queue: whether something runs now, and how much waits. */
  queue(): { running: boolean; queued: number };
  /** No run, no job of the browser and no e-mail under way: the application may end. */
  isIdle(): boolean;
  /** Runs that were cut off by sleep no longer hold their agents. */
  releaseRuns(): void;
  /** Queues runs whose time passed while the computer slept. */
  runLate(agents: Agent[]): void;
}

export const noAutomation: Automation = {
  loadAgentState: () => ({ date: todayKey(), log: [] }),
  live: () => ({ schedulerOn: false, nextRunAt: null }),
  stopAgentScheduler: () => {},
  startSchedulersAfterInit: () => {},
  queue: () => ({ running: false, queued: 0 }),
  isIdle: () => true,
  releaseRuns: () => {},
  runLate: () => {},
};

export function agentsWithLiveState(agents: Agent[], automation: Automation): LiveAgent[] {
  return agents.map((agent) => ({
    ...agent,
    state: automation.loadAgentState(agent),
    ...automation.live(agent.id),
  }));
}
