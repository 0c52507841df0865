import type { Agent } from '../../shared/shared.ts';

/** What an agent is called wherever the user reads its name. */
export const agentName = (agent?: Pick<Agent, 'personaName'>): string =>
  agent?.personaName?.trim() || 'Unnamed Agent';
