// Cards to choose from, each with a short explanation. Either one or several can be chosen.

import { html, nothing } from 'lit-html';
import { signed } from './icon.ts';

export interface ChoiceCard {
  value: string;
  name: unknown;
  text?: string;
  badge?: string;
  warning?: string;
  disabled?: boolean;
}

export interface Cards {
  /** The name of the radio buttons' group. Ids of checkboxes begin with it. */
  name: string;
  /** Accessible name. */
  label: string;
  cards: readonly ChoiceCard[];
  chosen: string | readonly string[];
  /** If several can be chosen, called with all chosen values, in the order of the cards. */
  choose(value: string): void;
  chooseAll?(values: string[]): void;
}

export function choiceCards({ name, label, cards, chosen, choose, chooseAll }: Cards) {
  const isChosen = (value: string) => (Array.isArray(chosen) ? chosen.includes(value) : chosen === value);
  const toggle = (value: string) => {
    if (!chooseAll) return choose(value);
    chooseAll(cards.flatMap((card) => (isChosen(card.value) !== (card.value === value) ? [card.value] : [])));
  };
  return html`<div class="choice-cards" role=${chooseAll ? 'group' : 'radiogroup'} aria-label=${label}>
    ${cards.map(
      ({ value, name: title, text, badge, warning, disabled = false }) => html`<label class="choice-card">
        <input
          type=${chooseAll ? 'checkbox' : 'radio'}
          class=${chooseAll ? '' : 'radio'}
          id="${name}-${value}"
          name=${name}
          value=${value}
          ?disabled=${disabled}
          .checked=${isChosen(value)}
          @change=${() => toggle(value)}
        />
        <span>
          <b>${title}</b>${badge ? html`<span class="badge">${badge}</span>` : nothing}
          ${text ? html`<small>${text}</small>` : nothing}
          ${warning ? html`<small class="warning">${signed(warning)}</small>` : nothing}
        </span>
      </label>`,
    )}
  </div>`;
}
