import { type Agent, PLATFORMS, platformFacts, siteName } from '../../shared/shared.ts';

/** What an agent is called wherever the user reads its name. */
export const agentName = (agent?: Pick<Agent, 'personaName'>): string =>
  agent?.personaName?.trim() || 'Unnamed Agent';

/** The agent's account in the site's own form, however the user has typed it. Empty without an account. */
export function accountText(agent: Agent): string {
  const { setting, prefix = '' } = (platformFacts(agent.platform) ?? PLATFORMS['twitter-post']).account ?? {};
  const handle = ((setting && agent[setting]) || '').replace(/^https?:\/\/(www\.)?/, '');
  // Some users have entered their name for LinkedIn.
  return !handle || handle.startsWith(prefix) || /\s/.test(handle) ? handle : prefix + handle;
}

/** Where a text of the agent appears: "@northwind on X". Without an account, the agent's name stands for it. */
export const accountName = (agent: Agent): string =>
  `${accountText(agent) || agentName(agent)} on ${siteName(agent.platform)}`;
