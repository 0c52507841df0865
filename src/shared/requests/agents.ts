// Requests about agents as a whole.

import type { Agent, AgentState, LiveAgent } from '../records/records.ts';
import { id } from './needs.ts';
import { answers, answersBare } from './request.ts';

/**
 * Ties each request name to its payload, answer and calling name; the two reads also carry an
 * empty answer, a list without agents or a state with neither date nor log.
 */
export const agentsRequests = {
  'get-agents': answersBare<undefined, LiveAgent[]>([]).as('getAgents'),
  'get-agent-state': answersBare<string, AgentState>({ date: '', log: [] }).needs(id).as('getAgentState'),
  'duplicate-agent': answers<string, { agentId: string; agent: Agent }>().needs(id).as('duplicateAgent'),
  'delete-agent': answers<string>().needs(id).as('deleteAgent'),
};
