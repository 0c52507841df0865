// A number field with limits: a button on each side, and the arrow keys.

import { html, nothing } from 'lit-html';
import { icon } from './icon.ts';

export interface Stepper {
  /** The ids of the parts begin with it. */
  id: string;
  /** Accessible name. */
  label: string;
  value: number;
  range: readonly [min: number, max: number];
  step?: number;
  unit?: string;
  /** Shown while the number is above this value. */
  warning?: { above: number; text: string };
  /** If a limit was reached, called with the unchanged number. */
  change(value: number): void;
}

const KEYS: Record<string, number> = {
  ArrowUp: 1,
  ArrowRight: 1,
  ArrowDown: -1,
  ArrowLeft: -1,
  PageUp: 10,
  PageDown: -10,
  End: Infinity,
  Home: -Infinity,
};

export function stepper({ id, label, value, range, step = 1, unit, warning, change }: Stepper) {
  const [min, max] = range;
  const by = (steps: number) => change(Math.min(Math.max(value + steps * Math.max(1, step), min), max));
  const onKey = (event: KeyboardEvent) => {
    if (!(event.key in KEYS)) return;
    event.preventDefault();
    by(KEYS[event.key]);
  };
  const button = (suffix: string, name: string, steps: number) => html`<button
    type="button"
    id="${id}-${suffix}"
    class="icon-button"
    aria-label="${name}: ${label}"
    tabindex="-1"
    @click=${() => by(steps)}
  >${icon(steps < 0 ? 'minus' : 'plus')}</button>`;
  return html`<div class="stepper">
      ${button('down', 'Less', -1)}
      <span
        id="${id}-val"
        role="spinbutton"
        tabindex="0"
        aria-label=${label}
        aria-valuenow=${value}
        aria-valuemin=${min}
        aria-valuemax=${max}
        @keydown=${onKey}
      >${value}</span>
      ${button('up', 'More', 1)} ${unit ? html`<span class="dim">${unit}</span>` : nothing}
    </div>
    ${
      warning && value > warning.above
        ? html`<p id="${id}-warn" class="remark waiting">${icon('warn')} <span>${warning.text}</span></p>`
        : nothing
    }`;
}
