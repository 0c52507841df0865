// The save button of one card of a campaign. It stands out once there is something to save.

import type { CampaignOverview } from '../../../shared/shared.ts';
import { workButton } from '../../kit/kit.ts';
import { isEdited, saveCard } from './edits.ts';
import type { Card } from './form.ts';

export function saveButton(campaign: CampaignOverview, card: Card, label: string) {
  return workButton({
    label,
    waiting: 'Saving…',
    look: isEdited(campaign, card) ? 'primary' : '',
    run: () => saveCard(card),
  });
}
