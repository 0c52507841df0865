// Shows and changes the language model for e-mails. All campaigns use the default model from the settings.

import { html } from 'lit-html';
import { region } from '../../kit/kit.ts';
import { onDefaultAiChange, openAiSettings } from '../ai-settings/ai-settings.ts';
import { outreachDefaultAiLabel } from './ai-label.ts';
import './ai-model.css';

let label = 'Loading…';

export const aiModelRow = region(
  () => html`<div class="well ai-model">
    <p><small>AI model</small> <b>${label}</b> <small>Using your default from AI Settings.</small></p>
    <button type="button" class="button small" @click=${openAiSettings}>Change in AI Settings</button>
  </div>`,
);

/** Called whenever a view that shows the model is opened. */
export async function refreshOutreachAiModelLabels(): Promise<void> {
  const stored = await tarvo.getDefaultAi().catch(() => null);
  label = outreachDefaultAiLabel(stored);
  aiModelRow.draw();
}

export function startAiModel(): void {
  onDefaultAiChange(refreshOutreachAiModelLabels);
}
