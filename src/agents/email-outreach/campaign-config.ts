// The settings of one campaign: first the user's choices for it, then the business profile as it was when the
// campaign began, then the current profile.

import type { StoredCampaign } from '../../email/email.ts';
import type {
  CampaignSettings,
  ContextPersona,
  EmailOutreachConfig,
  IcpProfile,
} from '../../shared/shared.ts';

export type CampaignLayer = Pick<StoredCampaign, 'id' | 'goal' | 'settings' | 'contextSnapshot'>;

interface Resolved<Config> {
  persona: ContextPersona;
  config: Config;
}

export function resolveCampaignConfig<Config extends EmailOutreachConfig>(
  { persona, config }: Resolved<Config>,
  campaign: CampaignLayer | null,
): Resolved<Config> {
  if (!campaign) return { persona, config };
  const settings: Partial<CampaignSettings> = campaign.settings ?? {};
  const { contextSnapshot: snapshot } = campaign;
  const goal = settings.messageGoal || campaign.goal || config.messageGoal;
  return {
    persona: snapshot
      ? {
          ...persona,
          name: snapshot.businessName || persona.name,
          bio: snapshot.voiceProfile || persona.bio,
          productDesc: snapshot.businessDescription || persona.productDesc,
          proofPoints: snapshot.proofPoints || '',
          offer: snapshot.offer || '',
        }
      : persona,
    config: {
      ...config,
      campaignId: campaign.id,
      icpDescription: settings.icpDescription || config.icpDescription,
      icpProfile: customerOf(config, settings.icpDescription),
      messageGoal: [goal, offerLine(settings.offer)].filter(Boolean).join('\n').trim(),
      emailTone: settings.emailTone || config.emailTone,
      discoverySources: settings.discoverySources ?? config.discoverySources,
      localSearchQueries: settings.localSearchQueries ?? config.localSearchQueries,
      emailAccountId: settings.emailAccountId || config.emailAccountId,
      allowRoleAddresses: (settings.allowRoleAddresses ?? config.allowRoleAddresses) === true,
      ...(snapshot && {
        contactQualityRules: snapshot.contactQualityRules || config.contactQualityRules || '',
        goodEmailExample: snapshot.goodEmailExample || config.goodEmailExample || '',
        badEmailExample: snapshot.badEmailExample || config.badEmailExample || '',
      }),
    },
  };
}

export const offerLine = (offer: string | undefined): string =>
  offer ? `Campaign offer/angle: ${offer}` : '';

/**
 * The profile describes its own target audience. For a campaign with another audience, only its facts about
 * the product are used.
 */
function customerOf(
  { icpProfile, icpDescription }: EmailOutreachConfig,
  own: string | undefined,
): IcpProfile | null | undefined {
  if (!icpProfile || !own || own === icpDescription) return icpProfile;
  return {
    ...icpProfile,
    expandedDescription: own,
    examplePersonas: [],
    positiveSignals: [],
    negativeSignals: [],
  };
}
