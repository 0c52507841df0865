// Whether the agent looks at the posts that it answers, which not every model can.

import { html, nothing } from 'lit-html';
import type { AiProvider, PlatformKey } from '../../../shared/shared.ts';
import { change, editor } from '../editor.ts';

/** These look at a post before they answer it. */
const LOOKING: ReadonlySet<string> = new Set([
  ...(['twitter-reply', 'threads-reply', 'reddit-reply', 'instagram'] as const),
  ...(['instagram-dm', 'linkedin-comment', 'facebook'] as const),
] satisfies PlatformKey[]);

const BLIND_OPENAI = /gpt-3\.5|text-|davinci|babbage/;
const SEEING_OPENROUTER =
  /gpt-4o|gpt-4\.1|claude-3|claude-(sonnet|opus|haiku)|gemini|llama-3\.2-vision|pixtral|qwen2\.5-vl|vision|internvl|molmo|o[134]|-vl(\W|$)/;
const SEEING_OLLAMA =
  /llava|bakllava|moondream|minicpm-v|llama4|gemma3|granite3\.2-vision|qwen2\.5-?vl|llama3?\.?2-vision/;

export function modelSees(provider: AiProvider | undefined, model: string): boolean {
  const id = model.toLowerCase();
  switch (provider) {
    case 'tarvo-ai':
    case 'claude':
    case 'gemini':
      return true;
    case 'openai':
      return !BLIND_OPENAI.test(id);
    case 'openrouter':
      return SEEING_OPENROUTER.test(id);
    case 'ollama':
      return SEEING_OLLAMA.test(id);
    default:
      return false;
  }
}

export function visionRow(provider: AiProvider | undefined, model: string) {
  const { platform = '', visionEnabled } = editor.agent;
  if (!LOOKING.has(platform)) return nothing;
  const sees = modelSees(provider, model);
  const toggle = ({ target }: Event) => change({ visionEnabled: (target as HTMLInputElement).checked });
  return html`<div class="question" id="vision-row">
    <label class="check">
      <input type="checkbox" id="ob-vision-enabled" ?disabled=${!sees} .checked=${sees && visionEnabled !== false} @change=${toggle} />
      <span>Let the agent see the post (vision)</span>
    </label>
    <p class="hint" id="vision-hint">${
      sees
        ? 'Sends a screenshot of each post to the model so it can react to images, charts, and photos — not just text. Uses more tokens.'
        : "The selected model can't read images. Pick a vision-capable model (Tarvo AI, Claude, GPT-4o, Gemini) to enable this."
    }</p>
  </div>`;
}
