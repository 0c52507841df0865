// Finds the agent in a request's path. Always reads its current state.

import type { Agent } from '../shared/shared.ts';
import { findAgent, type Store } from '../store/store.ts';
import { RouteError } from './route.ts';

type Agents = Pick<Store, 'loadAgents'>;

export function getAgentOr404(store: Agents, agentId: string): Agent {
  const agent = findAgent(store, agentId);
  if (!agent) throw new RouteError(404, 'Agent not found');
  return agent;
}

/** Throws for an agent whose set-up is not finished, since it can only be changed on the set-up page. */
export function getEditableAgentOr409(store: Agents, agentId: string): Agent {
  const agent = getAgentOr404(store, agentId);
  if (agent.isDraft) {
    throw new RouteError(
      409,
      'This agent is still being set up in the Tarvo AI app and cannot be edited from outside. Finish or discard its setup first.',
    );
  }
  return agent;
}
