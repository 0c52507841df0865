// Campaigns speak for the business for which they were begun. Some lack a part of its profile: those of earlier
// versions, and those that were begun while the ideal customer was still being drawn.

import {
  type Agent,
  agentContextSnapshot,
  type CampaignSettings,
  type EmailCampaign,
  speaksFor,
} from '../../shared/shared.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { startingSettings } from './starting-settings.ts';

/** What campaigns without a choice of their own take from the profile. */
const TAKEN: readonly (keyof CampaignSettings)[] = [
  'icpDescription',
  'messageGoal',
  'emailTone',
  'discoverySources',
  'localSearchQueries',
  'allowRoleAddresses',
  'emailAccountId',
];

type Copy = Partial<Pick<StoredCampaign, 'contextSnapshot' | 'settings'>>;

/** What a campaign of an earlier version lacks altogether: its settings, or the profile from when it began. */
export const missingIn = (
  campaign: Pick<EmailCampaign, 'contextSnapshot' | 'settings' | 'source' | 'goal' | 'steps'>,
  profile: Agent,
): Copy => ({
  ...(!campaign.contextSnapshot && { contextSnapshot: agentContextSnapshot(profile) }),
  ...(!isChosen(campaign.settings) && {
    settings: { ...startingSettings(profile, campaign), ...campaign.settings },
  }),
});

const CLOCK_NOTES = ['sourceMode', 'researchLastAttemptAt', 'researchBeganAt'];

/** Whether anybody chose settings. The timed searches also store their times there, which do not count. */
const isChosen = (settings: CampaignSettings | null) =>
  Object.keys(settings ?? {}).some((name) => !CLOCK_NOTES.includes(name));

/** Gives a profile's campaigns whatever they still take from it. Called before the profile changes. */
export function completeCampaigns(db: EmailStore, profile: Agent): void {
  for (const { id } of db.listCampaigns(profile.id)) {
    const stored = db.getCampaign(id);
    const campaign = stored && { ...stored, ...missingIn(stored, profile) };
    if (!campaign?.contextSnapshot || !speaksFor(campaign.contextSnapshot, profile)) continue;
    const starting = startingSettings(profile, campaign);
    const taken = TAKEN.filter((name) => (campaign.settings?.[name] ?? '') === '');
    db.updateCampaign(id, {
      contextSnapshot: { ...agentContextSnapshot(profile), ...campaign.contextSnapshot },
      settings: {
        ...campaign.settings,
        ...Object.fromEntries(taken.map((name) => [name, starting[name]])),
      },
    });
  }
}
