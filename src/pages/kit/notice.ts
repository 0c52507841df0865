// Shown instead of an empty list: one sentence, and what the user can do next.

import { html, nothing, type TemplateResult } from 'lit-html';
import { type IconName, icon } from './icon.ts';

export function emptyState(options: {
  icon?: IconName;
  /** A picture instead of an icon. */
  art?: unknown;
  title?: string;
  text: string;
  /** A button. */
  action?: unknown;
}): TemplateResult {
  return html`<div class="notice">
    ${options.icon ? icon(options.icon) : (options.art ?? nothing)}
    ${options.title ? html`<h2>${options.title}</h2>` : nothing}
    <p>${options.text}</p>
    ${options.action ?? nothing}
  </div>`;
}

export function loadingState(text = 'Loading…'): TemplateResult {
  return html`<div class="notice" role="status"><span class="spinner"></span><p>${text}</p></div>`;
}

export function failedState(text: string, retry: () => void): TemplateResult {
  return html`<div class="notice bad" role="alert">
    ${icon('warn')}
    <p>${text}</p>
    <button class="button" @click=${retry}>Try again</button>
  </div>`;
}
