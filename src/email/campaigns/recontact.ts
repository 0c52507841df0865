import { DAY } from '../../shared/shared.ts';
import type { EarlierEmail, StoredCampaign } from '../store/store.ts';

/** Nobody gets a first e-mail twice, but from a campaign that allows it after a while. */
export const mayWriteAgain = (
  campaign: Pick<StoredCampaign, 'allow_recontact' | 'recontact_cooldown_days'>,
  earlier: Pick<EarlierEmail, 'sent_at'>,
): boolean =>
  campaign.allow_recontact === 1 &&
  Date.now() - Date.parse(earlier.sent_at) >= campaign.recontact_cooldown_days * DAY;
