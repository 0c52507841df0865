// Warnings about the user's data. They stay above every page until the user has read them.

import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { Warning } from '../../shared/shared.ts';
import { icon } from './icon.ts';

/** Warnings are in a separate element next to the page, which becomes smaller. */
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
