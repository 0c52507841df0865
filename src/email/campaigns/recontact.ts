import { DAY } from '../../shared/shared.ts';
import type { EarlierEmail, StoredCampaign } from '../store/store.ts';

/** Nobody gets a second first e-mail, unless the campaign allows it after a certain time. */
export const mayWriteAgain = (
  campaign: Pick<StoredCampaign, 'allow_recontact' | 'recontact_cooldown_days'>,
  earlier: Pick<EarlierEmail, 'sent_at'>,
): boolean =>
  campaign.allow_recontact === 1 &&
  Date.now() - Date.parse(earlier.sent_at) >= campaign.recontact_cooldown_days * DAY;
