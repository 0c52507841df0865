/*
 * Loads a campaign on behalf of one profile, with a shared answer that does not tell a missing
 * campaign from a foreign one.
 */
import type { EmailStore, StoredCampaign } from '../store/store.ts';

export const NOT_FOUND = { ok: false, error: 'Campaign not found' } as const;

/** Null also for a campaign of another profile. */
export function ownedCampaign(
  db: Pick<EmailStore, 'getCampaign'>,
  agentId: string,
  campaignId: string | undefined,
): StoredCampaign | null {
  const campaign = db.getCampaign(campaignId);
  return campaign?.agent_id === agentId ? campaign : null;
}
