// What the shell asks of the run engine.

import type { Engine } from '../engine/engine.ts';
import type { Agent, LiveAgent } from '../shared/shared.ts';

export type Automation = Pick<
  Engine,
  | 'loadAgentState'
  | 'live'
  | 'startAgentScheduler'
  | 'stopAgentScheduler'
  | 'startSchedulersAfterInit'
  | 'tellRuns'
  | 'queue'
  | 'releaseRuns'
  | 'catchUp'
>;

export function agentsWithLiveState(agents: Agent[], automation: Automation): LiveAgent[] {
  return agents.map((agent) => ({
    ...agent,
    state: automation.loadAgentState(agent),
    ...automation.live(agent.id),
  }));
}
