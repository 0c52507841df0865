// The choices that a campaign begins with. From then on they are its own: later changes to the business profile leave
// them alone.

import {
  type Agent,
  type CampaignSettings,
  clampInt,
  DISCOVERY_SOURCE_IDS,
  type EmailCampaign,
  type ResearchSchedule,
} from '../../shared/shared.ts';

/** At night, when nobody needs the computer. */
export const RESEARCH_SCHEDULE: ResearchSchedule = {
  enabled: true,
  windowStart: '02:00',
  windowEnd: '07:00',
  timezone: 'local',
};

/** How many people a day a campaign works towards: 1 to 100, and 10 when the value says nothing. */
export function dailyQuota(value: unknown): number {
  return clampInt(value || 10, 10, 1, 100);
}

export function startingSettings(
  profile: Agent,
  { source, goal, steps }: Pick<EmailCampaign, 'source' | 'goal' | 'steps'>,
): CampaignSettings {
  return {
    sourceMode: source || 'organic',
    icpDescription: profile.icpDescription || '',
    messageGoal: goal || profile.messageGoal || '',
    emailTone: profile.emailTone || 'warm and direct',
    discoverySources: profile.discoverySources ?? [...DISCOVERY_SOURCE_IDS],
    localSearchQueries: profile.localSearchQueries ?? [],
    allowRoleAddresses: profile.allowRoleAddresses === true,
    contactQualityRules: profile.contactQualityRules || '',
    emailAccountId: profile.emailAccountId || null,
    sequenceLength: steps.length || 3,
    recipientTimezone: true,
    sendWindowStart: '09:00',
    sendWindowEnd: '16:00',
    startDate: null,
    researchSchedule: RESEARCH_SCHEDULE,
    dailyProspectQuota: profile.dailyDraftGoal || 10,
  };
}
