// The profile of an agent's ideal customer is made from a web site and the user's own words. When these
// change, a new one is made in the background.

import type { Agent } from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../../store/store.ts';
import type { CompanyWriter } from './company.ts';

/** Does nothing for an agent without a site. The old profile stays until there is a new one. */
export function refreshIcpInBackground(
  { store, broadcastCalendarUpdate }: Pick<Host, 'store' | 'broadcastCalendarUpdate'>,
  company: Pick<CompanyWriter, 'generateIcpProfile'>,
  agent: Agent,
  onStored = () => {},
): void {
  const wanted = customerOf(agent);
  if (!wanted.productUrl) return;
  setImmediate(async () => {
    const found = await company
      .generateIcpProfile({
        productUrl: wanted.productUrl,
        userIcpHint: wanted.icpDescription,
        messageGoal: agent.messageGoal ?? '',
        platform: agent.platform,
      })
      .catch(() => undefined);
    const latest = findAgent(store, agent.id);
    if (!found?.ok || !latest) return;
    const { productUrl, icpDescription } = customerOf(latest);
    // The description has changed again meanwhile, and the answer to the newer one is on its way.
    if (productUrl !== wanted.productUrl || icpDescription !== wanted.icpDescription) return;
    changeAgent(store, agent.id, () => ({ icpProfile: found.icpProfile }));
    broadcastCalendarUpdate({ agentsChanged: true });
    onStored();
  });
}

/** What the user says about their customers: the site's address and the description. */
export const customerOf = ({ productUrl, icpDescription }: Agent) => ({
  productUrl: String(productUrl ?? '').trim(),
  icpDescription: String(icpDescription ?? '').trim(),
});
