// The slide with the question where the user heard of Tarvo AI. Only asked once.

import { html, nothing } from 'lit-html';
import { icon, logo, platformBrand } from '../../kit/kit.ts';

/** The characters are for screen readers. Some computers cannot draw them, so pictures are shown. */
const ANSWERS: [sign: string, label: string, value: string, drawn?: unknown][] = [
  ['🔍', 'Google', 'google', icon('search')],
  ['👽', 'Reddit', 'reddit'],
  ['𝕏', 'Twitter / X', 'twitter'],
  ['📸', 'Instagram', 'instagram'],
  ['📘', 'Facebook', 'facebook'],
  ['🗣', 'A friend', 'friend', icon('users')],
  ['▶', 'YouTube', 'youtube', '▶'],
  ['✦', 'Somewhere else', 'other', icon('sparkle')],
];
const LONGEST = 80;

let chosen: string | undefined;
let typed = '';
let recorded = false;

interface Question {
  draw(): void;
  /** Called when the user has finished with the slide. */
  next(): void;
  /** Called for an answer that needs no text. */
  answered(): void;
}

export function source({ draw, next, answered }: Question) {
  const choose = (value: string) => {
    chosen = value;
    draw();
    if (value === 'other') {
      document.getElementById('intro-source-other')?.focus();
    } else {
      record(value);
      answered();
    }
  };
  return html`<div class="answers" role="group" aria-label="Where did you hear about us?">
      ${ANSWERS.map(
        ([sign, label, value, drawn = logo(platformBrand(value))]) => html`<button
          class="card"
          aria-pressed=${chosen === value}
          @click=${() => choose(value)}
        ><span aria-hidden="true"><span class="unseen">${sign}</span>${drawn}</span> ${label}</button>`,
      )}
    </div>
    <div class="other">${
      chosen === 'other'
        ? html`<input
            id="intro-source-other"
            class="input"
            maxlength=${LONGEST}
            placeholder="Where'd you hear about us? (optional)"
            aria-label="Where'd you hear about us?"
            .value=${typed}
            @input=${(event: InputEvent) => {
              typed = (event.target as HTMLInputElement).value;
            }}
            @keydown=${(event: KeyboardEvent) => {
              if (event.key !== 'Enter' || event.isComposing) return;
              // Otherwise the same key press would also click the button that gets the focus.
              event.preventDefault();
              next();
            }}
          />`
        : nothing
    }</div>`;
}

/** “Somewhere else” is saved together with the typed text. */
export function pendingAnswer(): void {
  if (chosen === 'other') record(typed.trim().slice(0, LONGEST) || 'something else');
}

function record(answer: string): void {
  if (recorded) return;
  recorded = true;
  tarvo.markSourceAsked(answer);
}
