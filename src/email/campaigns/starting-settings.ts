// The settings of a new campaign. They are copied, so later changes to the business profile do not affect it.

import {
  type Agent,
  type CampaignSettings,
  DISCOVERY_SOURCE_IDS,
  EMAIL_TONE,
  type EmailCampaign,
  RESEARCH_SCHEDULE,
  SEND_WINDOW,
} from '../../shared/shared.ts';
import { dailyQuota } from './settings-reader.ts';

/**
 * Builds a complete set of settings from the profile and the campaign. The campaign's own source,
 * goal and steps are used, and the profile's goal counts only when the campaign has none.
 * Constants fill whatever is still empty.
 */
export function startingSettings(
  profile: Agent,
  { source, goal, steps }: Pick<EmailCampaign, 'source' | 'goal' | 'steps'>,
): CampaignSettings {
  // An empty source list in the profile stays empty; only a missing one becomes all sources. A
  // daily goal of 0 or none gives 10, and 250 gives 100.
  return {
    sourceMode: source || 'organic',
    icpDescription: profile.icpDescription || '',
    messageGoal: goal || profile.messageGoal || '',
    emailTone: profile.emailTone || EMAIL_TONE,
    discoverySources: profile.discoverySources ?? [...DISCOVERY_SOURCE_IDS],
    localSearchQueries: profile.localSearchQueries ?? [],
    allowRoleAddresses: profile.allowRoleAddresses === true,
    contactQualityRules: profile.contactQualityRules || '',
    emailAccountId: profile.emailAccountId || null,
    sequenceLength: steps.length || 3,
    recipientTimezone: true,
    ...SEND_WINDOW,
    startDate: null,
    researchSchedule: RESEARCH_SCHEDULE,
    dailyProspectQuota: dailyQuota(profile.dailyDraftGoal),
  };
}
