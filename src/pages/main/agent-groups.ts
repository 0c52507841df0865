// Groups agents by whether they act automatically or ask first.

import { type Agent, runMode } from '../../shared/shared.ts';
import { isLiveAgent } from './state.ts';

export type AgentFilter = 'all' | 'auto' | 'human';

export function isHumanInLoop(agent: Pick<Agent, 'platform' | 'approvalMode'>): boolean {
  return runMode(agent) === 'review';
}

export function agentModeText(agent: Pick<Agent, 'platform' | 'approvalMode'>): string {
  return isHumanInLoop(agent) ? 'asks first' : 'auto-posts';
}

/** Leaves out unfinished agents and the business profile. */
export function partitionAgents<A extends Agent>(agents: Iterable<A>): { auto: A[]; human: A[] } {
  const groups: { auto: A[]; human: A[] } = { auto: [], human: [] };
  for (const agent of agents) {
    // An agent that `isLiveAgent` rejects ends up in neither group, so the two lengths can add up
    // to less than the number of agents passed in. Each group keeps the order of the input.
    if (isLiveAgent(agent)) groups[isHumanInLoop(agent) ? 'human' : 'auto'].push(agent);
  }
  return groups;
}

export function normalizeFilter(value: unknown): AgentFilter {
  // Anything else, `undefined` included, becomes 'all', the choice that hides neither group.
  return value === 'auto' || value === 'human' ? value : 'all';
}
