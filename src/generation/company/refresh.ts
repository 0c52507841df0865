// The picture of an agent's ideal customer is worked out from a web site and the user's own words. When these change
// it is worked out anew, while the user goes on.

import type { Agent } from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../../store/store.ts';
import type { CompanyWriter } from './company.ts';

/** Does nothing for an agent without a site. The old picture stays until there is a new one. */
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
    // Changed again meanwhile: the newer description has its own answer on the way.
    if (productUrl !== wanted.productUrl || icpDescription !== wanted.icpDescription) return;
    changeAgent(store, agent.id, () => ({ icpProfile: found.icpProfile }));
    broadcastCalendarUpdate({ agentsChanged: true });
    onStored();
  });
}

/** In words and by address. */
export const customerOf = ({ productUrl, icpDescription }: Agent) => ({
  productUrl: String(productUrl ?? '').trim(),
  icpDescription: String(icpDescription ?? '').trim(),
});
