// Whether the agent looks at pictures in posts. Not every model can.

import { html, nothing } from 'lit-html';
import { AI_PROVIDERS, type AiProvider, SEEING_PLATFORMS } from '../../../shared/shared.ts';
import { change, editor } from '../editor.ts';

/**
 * Draws the checkbox that lets an agent see pictures, for platforms in `SEEING_PLATFORMS`, and
 * judges the given provider and model again at each drawing.
 */
export function visionRow(provider: AiProvider | undefined, model: string) {
  const { platform = '', visionEnabled } = editor.agent;
  if (!SEEING_PLATFORMS.has(platform)) return nothing;
  // Without a provider the box is disabled. The name is lower-cased, so "GPT-4o" is checked as
  // "gpt-4o".
  const sees = provider !== undefined && AI_PROVIDERS[provider].readsImages(model.toLowerCase());
  const toggle = ({ target }: Event) => change({ visionEnabled: (target as HTMLInputElement).checked });
  // An unset `visionEnabled` counts as on. A model that cannot read images shows an empty box, but
  // the stored answer stays as it was.
  return html`<div class="question" id="vision-row">
    <label class="check">
      <input type="checkbox" id="ob-vision-enabled" ?disabled=${!sees} .checked=${sees && visionEnabled !== false} @change=${toggle} />
      <span>Let the agent see the post (vision)</span>
    </label>
    <p class="hint" id="vision-hint">${
      sees
        ? 'Sends a screenshot of posts with pictures to the model so it can react to images, charts, and photos — not just text. Uses more tokens.'
        : "The selected model can't read images. Pick a vision-capable model (Tarvo AI, Claude, GPT-4o, Gemini) to enable this."
    }</p>
  </div>`;
}
