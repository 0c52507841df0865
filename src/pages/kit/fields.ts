// The controls of a form. Typed text is stored in the form's values at once, so that drawing the page again
// does not lose it.

import { html, nothing } from 'lit-html';

/**
 * Nothing is kept by the fields themselves: each template reads its value from `values` and
 * reports an edit through `change`, with an object that holds only the edited key.
 */
export interface Form<Values> {
  /** The ids of the controls begin with it. */
  name: string;
  values: Values;
  change(changes: Partial<Values>): void;
}

/**
 * Maps each key to its own name if its value fits `Type`, otherwise to `never`, and then reads the
 * union of the results. For `{ title: string; on: boolean }`, `Names<…, string>` is `'title'`. The
 * `& string` drops numeric and symbol keys, since names become parts of ids.
 */
type Names<Values, Type> = {
  [Name in keyof Values]-?: Values[Name] extends Type ? Name : never;
}[keyof Values] &
  string;

export interface TextField<Values> {
  label: unknown;
  name: Names<Values, string>;
  placeholder?: string;
  hint?: unknown;
  type?: 'email' | 'password' | 'number' | 'text' | 'url' | 'time' | 'date';
  /**
   * Sets `min` and `max` of the single-line input only. The browser does not stop typing outside
   * the range, so such values still reach `change`.
   */
  range?: readonly [min: number, max: number];
  /** The number of lines. */
  rows?: number;
  longest?: number;
  readonly?: boolean;
  /** The field gets the focus when its modal opens. */
  first?: boolean;
}

export function textField<Values>({ name: form, values, change }: Form<Values>, field: TextField<Values>) {
  const { label, name, hint } = field;
  // Must be built in the same way as in `textInput`, or the label would no longer belong to its
  // control.
  const id = `${form}-${name}`;
  return html`<div class="field ${name}">
    <label for=${id}>${label}</label>
    ${textInput({ name: form, values, change }, field)}
    ${hint ? html`<small>${hint}</small>` : nothing}
  </div>`;
}

/** The control alone, for places that have their own label. */
export function textInput<Values>(
  { name: form, values, change }: Form<Values>,
  field: Omit<TextField<Values>, 'label' | 'hint'> & { label?: unknown },
) {
  const {
    name,
    placeholder = '',
    type = 'text',
    range,
    rows,
    longest,
    readonly = false,
    first = false,
  } = field;
  const id = `${form}-${name}`;
  const value = String(values[name]);
  // The value arrives as text even for the type `number`, which is why `Names` admits only string
  // values here.
  const typed = (event: Event) =>
    change({ [name]: (event.target as HTMLInputElement).value } as Partial<Values>);
  if (rows) {
    return html`<textarea
      id=${id}
      class="input"
      rows=${rows}
      maxlength=${longest ?? nothing}
      placeholder=${placeholder}
      ?autofocus=${first}
      .value=${value}
      @input=${typed}
    ></textarea>`;
  }
  // `nothing` leaves an attribute out entirely. The `??` keeps a limit of 0, which `||` would
  // drop. `.value` sets the property, because the attribute no longer changes the shown text once
  // the user has typed.
  return html`<input
    id=${id}
    class="input"
    type=${type}
    min=${range?.[0] ?? nothing}
    max=${range?.[1] ?? nothing}
    maxlength=${longest ?? nothing}
    placeholder=${placeholder}
    spellcheck="false"
    autocomplete=${type === 'password' ? 'new-password' : 'off'}
    ?readonly=${readonly}
    ?autofocus=${first}
    .value=${value}
    @input=${typed}
  />`;
}

export interface CheckField<Values> {
  label: unknown;
  name: Names<Values, boolean>;
  hint?: unknown;
  /** A switch for things that happen automatically, a checkbox for everything else. */
  look?: 'toggle' | 'check';
}

export function checkField<Values>(
  { name: form, values, change }: Form<Values>,
  { label, name, hint, look = 'toggle' }: CheckField<Values>,
) {
  const changed = (event: Event) =>
    change({ [name]: (event.target as HTMLInputElement).checked } as Partial<Values>);
  return html`<label class=${look}><input
      type="checkbox"
      id="${form}-${name}"
      role=${look === 'toggle' ? 'switch' : nothing}
      .checked=${values[name]}
      @change=${changed}
    /><span>${label}${hint ? html`<small>${hint}</small>` : nothing}</span></label>`;
}

export interface ChoiceField<Values> {
  label: unknown;
  name: Names<Values, string>;
  options: readonly (readonly [value: string, text: string])[];
  hint?: unknown;
}

/** If the value is none of the options, nothing is selected. */
export function choiceField<Values>(
  { name: form, values, change }: Form<Values>,
  { label, name, options, hint }: ChoiceField<Values>,
) {
  const id = `${form}-${name}`;
  const chosen = String(values[name]);
  // With the options `a` and `b` and the value `c`, this is empty, so the hidden empty option
  // below is selected. Without that option the browser would display `a`, although the form still
  // holds `c`. Drawing never calls `change`; only a choice by the user does.
  const shown = options.some(([value]) => value === chosen) ? chosen : '';
  const mayBeEmpty = options.some(([value]) => value === '');
  const changed = (event: Event) =>
    change({ [name]: (event.target as HTMLSelectElement).value } as Partial<Values>);
  return html`<div class="field ${name}">
    <label for=${id}>${label}</label>
    <select id=${id} class="select" @change=${changed}>${
      mayBeEmpty ? nothing : html`<option value="" hidden .selected=${shown === ''}></option>`
    }${options.map(
      ([value, text]) => html`<option value=${value} .selected=${value === shown}>${text}</option>`,
    )}</select>
    ${hint ? html`<small>${hint}</small>` : nothing}
  </div>`;
}
