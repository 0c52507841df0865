// The fields of the schedule forms. Typed values stay in the elements themselves; drawing a form again only
// changes what depends on a selection.

import { html, type TemplateResult } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';

/** The values of a form's fields by their names. */
export type Values = Record<string, string>;

export function valuesOf(form: HTMLFormElement): Values {
  const fields = [...form.elements] as HTMLInputElement[];
  return Object.fromEntries(fields.filter(({ name }) => name).map(({ name, value }) => [name, value]));
}

export type Option = [value: string, label: string, disabled?: boolean];

export function selectField(label: string, name: string, options: Option[], values: Values): TemplateResult {
  return html`<label class="field">
    <span>${label}</span>
    <select class="select" name=${name}>
      ${options.map(
        ([value, text, disabled = false]) =>
          html`<option value=${value} ?disabled=${disabled} .selected=${value === values[name]}>${text}</option>`,
      )}
    </select>
  </label>`;
}

const FREQUENCIES: Option[] = [
  ['20', 'Every 20 minutes'],
  ['30', 'Every 30 minutes'],
  ['60', 'Every hour'],
  ['120', 'Every 2 hours'],
  ['300', 'Every 5 hours'],
];

/**
 * Communities ban people who post often, so these agents can only run once a day, or on one day of the week.
 */
const DAILY: Option[] = [['1440', 'Once a day']];

export const frequenciesOf = (agent: Pick<LiveAgent, 'platform'> | undefined): Option[] =>
  isDaily(agent) ? DAILY : FREQUENCIES;

export const isDaily = (agent: Pick<LiveAgent, 'platform'> | undefined): boolean =>
  agent?.platform === 'reddit-post';

/**
 * A date and time in local time. While hidden, it is disabled, so that it does not prevent the form from
 * being submitted.
 */
export function momentField(label: string, name: string, initial: Values, isHidden: boolean): TemplateResult {
  return html`<label class="field" ?hidden=${isHidden}>
    <span>${label}</span>
    <input class="input" type="datetime-local" name=${name} .value=${initial[name]} ?disabled=${isHidden} />
  </label>`;
}

/** A list of common durations, with a field for any other. */
export function minutesField(options: {
  label: string;
  name: string;
  presets: Option[];
  max: number;
  values: Values;
  /** The field values when the form was opened. */
  initial: Values;
  isHidden?: boolean;
}): TemplateResult {
  const { label, name, presets, max, values, initial, isHidden = false } = options;
  const isCustom = values[name] === CUSTOM && !isHidden;
  return html`<div class="columns" ?hidden=${isHidden}>
    ${selectField(label, name, [...presets, [CUSTOM, 'Custom…']], values)}
    <label class="minutes" ?hidden=${!isCustom}>
      <input
        class="input"
        type="number"
        name=${name + CUSTOM}
        aria-label="${label} Minutes"
        placeholder="Minutes"
        min="1"
        max=${max}
        .value=${initial[name + CUSTOM] ?? ''}
        ?disabled=${!isCustom}
      />
      min
    </label>
  </div>`;
}

const CUSTOM = 'custom';

/** An empty field counts as 0, which is refused later. */
export function minutesIn(values: Values, name: string): number {
  return Number(values[values[name] === CUSTOM ? name + CUSTOM : name]);
}

export function minutesValues(name: string, minutes: number, presets: Option[]): Values {
  const value = String(minutes);
  return presets.some(([preset]) => preset === value)
    ? { [name]: value }
    : { [name]: CUSTOM, [name + CUSTOM]: value };
}
