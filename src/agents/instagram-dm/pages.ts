// The pages that the account may still load: the site limits the account, not the agent.

import type { PageBudget } from '../../outreach/outreach.ts';
import type { InstagramDmWork } from './settings.ts';

export function openPages(
  {
    outreach,
    account,
    agentId,
    config,
  }: Pick<InstagramDmWork, 'outreach' | 'account' | 'agentId' | 'config'>,
  run = config.maxPagesPerCycle,
): PageBudget {
  const { maxPagesPerHour: hour, maxPagesPerDay: day, instagramPeerAgents: peers } = config;
  return outreach.pageBudget({ site: 'instagram', account, agentId, run, hour, day, peers });
}
