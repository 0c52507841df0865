// The settings of one campaign: first the user's choices for it, then the business profile as it was when the
// campaign began, then the current profile, unless it describes another business by now.

import type { StoredCampaign } from '../../email/email.ts';
import { forAudience } from '../../generation/generation.ts';
import {
  type CampaignSettings,
  type ContextPersona,
  type EmailOutreachConfig,
  speaksFor,
} from '../../shared/shared.ts';

/**
 * These four fields are all that the resolver reads, so a caller needs no complete stored
 * campaign.
 */
export type CampaignLayer = Pick<StoredCampaign, 'id' | 'goal' | 'settings' | 'contextSnapshot'>;

/**
 * Serves as both input and result, since a snapshot replaces parts of the persona as well as of
 * the config.
 */
interface Resolved<Config> {
  persona: ContextPersona;
  config: Config;
}

/** Takes the place of a profile that describes another business. */
const NOTHING_KNOWN: Partial<EmailOutreachConfig> = {
  icpDescription: '',
  icpProfile: null,
  messageGoal: '',
  localSearchQueries: [],
  contactQualityRules: '',
  goodEmailExample: '',
  badEmailExample: '',
};

/**
 * Builds new objects and leaves its arguments unchanged, so it can run again for each person and
 * pick up settings edited meanwhile. Where `||` joins the layers, an empty text falls through to
 * the next one; where `??` does, an empty list or `false` counts as a choice.
 */
export function resolveCampaignConfig<Config extends EmailOutreachConfig>(
  { persona, config: current }: Resolved<Config>,
  campaign: CampaignLayer | null,
): Resolved<Config> {
  if (!campaign) return { persona, config: current };
  const settings: Partial<CampaignSettings> = campaign.settings ?? {};
  const { contextSnapshot: snapshot } = campaign;
  // Without a snapshot there is nothing to compare, so the current profile applies.
  const isOther = snapshot && !speaksFor(snapshot, { personaName: persona.name });
  // Blanked before the fallbacks below read it; otherwise a gap in the snapshot would be filled
  // with the other business's audience, goal or examples.
  const config = isOther ? { ...current, ...NOTHING_KNOWN } : current;
  const audience = settings.icpDescription || config.icpDescription;
  const icpProfile = snapshot?.icpProfile ?? config.icpProfile;
  // True when the profile was made for a different audience: with "dentists" in the snapshot and
  // "bakers" in the settings, `forAudience` adapts the profile to "bakers". An empty audience
  // leaves it as it is.
  const isForOthers = audience !== '' && audience !== (snapshot?.icpDescription ?? config.icpDescription);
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
      icpDescription: audience,
      icpProfile: icpProfile && isForOthers ? forAudience(icpProfile, audience) : icpProfile,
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

/**
 * Empty without an offer, so that `filter(Boolean)` drops it and the goal gets no extra line.
 */
export const offerLine = (offer: string | undefined): string =>
  offer ? `Campaign offer/angle: ${offer}` : '';
