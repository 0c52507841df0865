// The save button of a card. It is highlighted when there are unsaved changes.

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
