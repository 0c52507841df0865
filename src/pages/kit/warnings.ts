// What the user has to know about their data, above every page until they have read it.

import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { Warning } from '../../shared/shared.ts';
import { icon } from './icon.ts';

/** Stands beside the page, which knows nothing of it and makes room. */
export function startWarnings(): void {
  const place = document.createElement('div');
  place.className = 'warnings';
  document.body.prepend(place);
  const draw = (warnings: Warning[]) =>
    render(
      repeat(warnings, ({ id }) => id, banner),
      place,
    );
  tarvo.onWarnings(draw);
  tarvo.getWarnings().then(draw);
}

function banner({ id, text }: Warning) {
  return html`<div class="banner waiting" role="alert">
    <p>${text}</p>
    <button class="icon-button quiet small" aria-label="Dismiss" @click=${() => tarvo.dismissWarning(id)}>
      ${icon('close')}
    </button>
  </div>`;
}
