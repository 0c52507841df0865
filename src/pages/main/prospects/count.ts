// How many people to research: one of three suggested numbers, or another one.

import { html } from 'lit-html';

const CHOICES = [3, 4, 10];
const USUAL = 4;
const MAX_PEOPLE = 100;

interface Count {
  /** The number of the selected button; undefined while the user is typing another one. */
  chosen?: number;
  custom: string;
}

export const newCount = (): Count => ({ chosen: USUAL, custom: '' });

export function countOf({ chosen = USUAL, custom }: Count, max = MAX_PEOPLE): number {
  const own = Math.trunc(Number(custom));
  return Math.min(own >= 1 ? own : chosen, max);
}

export function countChoice(count: Count, changed: () => void) {
  const change = (next: Count) => {
    count.chosen = next.chosen;
    count.custom = next.custom;
    changed();
  };
  return html`<div class="count" role="group" aria-labelledby="fp-count-label">
    <span id="fp-count-label">People to research</span>
    ${CHOICES.map(
      (one) =>
        html`<button class="chip" aria-pressed=${count.chosen === one} @click=${() => change({ chosen: one, custom: '' })}>${one}</button>`,
    )}
    <input
      id="fp-custom-count"
      class="input"
      type="number"
      min="1"
      max=${MAX_PEOPLE}
      placeholder="Custom"
      aria-label="Another number of people"
      .value=${count.custom}
      @input=${(event: Event) => change({ custom: (event.target as HTMLInputElement).value })}
    />
  </div>`;
}
