// The language models that are installed on this computer.

import { html, nothing } from 'lit-html';
import { choiceCards } from '../../kit/kit.ts';

let names: string[] | undefined;
let isRunning = false;
let latest = 0;

/** Undefined until the search has finished. */
export const localModels = (): string[] | undefined => names;

/** If several searches are running, only the result of the last one is used. */
export async function detectLocalModels(draw: () => void): Promise<void> {
  const own = ++latest;
  isRunning = true;
  draw();
  const found = await tarvo.detectOllamaModels().catch(() => []);
  if (own !== latest) return;
  names = found;
  isRunning = false;
  draw();
}

export interface LocalChoice {
  id: string;
  title: string;
  waiting: string;
  chosen: string;
  /** Instructions for when there is no model on this computer. */
  help: unknown;
  choose(name: string): void;
}

export function localModelCards({ id, title, waiting, chosen, help, choose }: LocalChoice) {
  if (isRunning && !names?.length) {
    return html`<p class="remark" role="status"><span class="spinner"></span>${waiting}</p>`;
  }
  if (!names?.length) return help;
  return html`<p class="label">${title}</p>
    ${choiceCards({ name: id, label: title, cards: names.map((name) => ({ value: name, name })), chosen, choose })}`;
}

export const OLLAMA_HELP = html`<ol class="hint">
  <li>Download and install Ollama from <b>ollama.com</b></li>
  <li>Open a terminal and run: <code>ollama pull qwen3:14b</code></li>
  <li>Make sure Ollama is running, then return to this step</li>
</ol>`;

export const IMAGE_HELP = html`<ol class="hint">
  <li>Install an image model: <code>ollama pull llava</code></li>
  <li>Or enter the model name manually below</li>
</ol>`;

/** Tells users with a local model that using it is free. */
export function localBanner(chosen: string, choose: (name: string) => void, use: () => void) {
  if (!names?.length) return nothing;
  const plural = names.length === 1 ? '' : 's';
  return html`<div class="banner">
    <div>
      <b>Local models detected</b><br />We found ${names.length} model${plural} already installed on your machine.
      <p class="chips" role="group" aria-label="Local models">${names.map(
        (name) =>
          html`<button type="button" class="chip" aria-pressed=${name === chosen} @click=${() => choose(name)}>${name}</button>`,
      )}</p>
    </div>
    <button type="button" class="button small" @click=${use}>Use local model</button>
  </div>`;
}
