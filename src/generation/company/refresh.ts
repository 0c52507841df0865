// Generates the ideal customer's profile again, in the background, when the web site or the user's
// description has changed.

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
    // The description has changed again in the meantime, and a newer request is running.
    if (productUrl !== wanted.productUrl || icpDescription !== wanted.icpDescription) return;
    changeAgent(store, agent.id, () => ({ icpProfile: found.icpProfile }));
    broadcastCalendarUpdate({ agentsChanged: true });
    onStored();
  });
}

/** What the profile depends on: the site's address and the user's description. */
export const customerOf = ({ productUrl, icpDescription }: Agent) => ({
  productUrl: String(productUrl ?? '').trim(),
  icpDescription: String(icpDescription ?? '').trim(),
});
