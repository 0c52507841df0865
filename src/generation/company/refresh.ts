// Keeps the ideal customer's profile true. A model draws it from the product's site and the user's description.
// When these change, the parts that came from them are no longer used, and the profile is drawn again.

import { type Agent, type IcpProfile, platformFacts, textIn, webAddress } from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../../store/store.ts';
import type { CompanyWriter } from './company.ts';

/** The profile for other customers. Its facts about the product still hold. */
export const forAudience = (profile: IcpProfile, audience: string): IcpProfile => ({
  ...profile,
  expandedDescription: audience,
  examplePersonas: [],
  positiveSignals: [],
  negativeSignals: [],
});

/** What still holds of an agent's profile after the agent was changed. */
export function profileAfter(before: Agent, after: Agent): IcpProfile | null | undefined {
  const { icpProfile } = before;
  if (!writesToPeople(after.platform)) return icpProfile;
  const differs = (name: 'personaName' | 'productDesc' | 'icpDescription') =>
    textIn(before[name]) !== textIn(after[name]);
  // Other agents have a name of their own, which says nothing about the product.
  const isRenamed = after.platform === 'email-outreach' && differs('personaName');
  if (isRenamed || siteOf(before) !== siteOf(after)) return null;
  const [hasNewProduct, hasNewAudience] = [differs('productDesc'), differs('icpDescription')];
  if (!hasNewProduct && !hasNewAudience) return icpProfile;
  if (!icpProfile) return null;
  const known = hasNewAudience ? forAudience(icpProfile, textIn(after.icpDescription)) : icpProfile;
  return { ...known, ...(hasNewProduct && { productSummary: '' }), generatedAt: '' };
}

const siteOf = ({ productUrl }: Agent) => webAddress(productUrl) ?? textIn(productUrl);

/** Whether a finished agent waits for its profile. One that never had any is not among them. */
export const awaitsProfile = ({ platform, onboardingComplete, icpProfile, productUrl }: Agent): boolean =>
  writesToPeople(platform) &&
  onboardingComplete === true &&
  textIn(productUrl) !== '' &&
  (icpProfile === null || icpProfile?.generatedAt === '');

const writesToPeople = (platform: Agent['platform']) => platformFacts(platform)?.purpose === 'message';

/** Does nothing for an agent without a site. If it fails, the agent still waits for its profile. */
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
const customerOf = ({ productUrl, icpDescription }: Agent) => ({
  productUrl: textIn(productUrl),
  icpDescription: textIn(icpDescription),
});
