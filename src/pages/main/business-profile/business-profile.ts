// The business profile: what all e-mail campaigns know about the user's company. It is stored as the first
// e-mail agent, and never runs by itself.

import { startAiModel } from './ai-model.ts';
import { startProfileCard } from './card.ts';

export { aiModelRow, refreshOutreachAiModelLabels } from './ai-model.ts';
export { profileCard } from './card.ts';
export { openOutreachProfileModal } from './modal.ts';
export { outreachProfileDisplayName, profileText } from './name.ts';
export { outreachProfile } from './profile.ts';

export function startBusinessProfile(): void {
  startAiModel();
  startProfileCard();
}
