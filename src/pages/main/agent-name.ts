import { type Agent, accountOf, siteName } from '../../shared/shared.ts';

/** What an agent is called wherever the user reads its name. */
export const agentName = (agent?: Pick<Agent, 'personaName'>): string =>
  agent?.personaName?.trim() || 'Unnamed Agent';

/** Where a text of the agent appears, such as "northwind on X". Without an account, the agent's name stands for it. */
export const accountName = (agent: Agent): string =>
  `${accountOf(agent) || agentName(agent)} on ${siteName(agent.platform)}`;
