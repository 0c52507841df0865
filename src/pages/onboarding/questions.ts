// Draws the questions of a step from the descriptions of the settings.

import { html, nothing } from 'lit-html';
import { type AskingStep, type Paragraph, type Question, withoutEmpty } from '../../shared/shared.ts';
import { choiceCards, listInput, signed, stepper } from '../kit/kit.ts';
import { type Asked, entriesOf, questionsOf, type SettingName, shownValue } from './answers.ts';
import { answer, editor, type } from './editor.ts';

/**
 * Gets the question with its setting and returns anything that lit-html can render. `control`
 * calls it for questions whose look is 'own'.
 */
export type OwnControl = (asked: Asked) => unknown;

/** Special controls for single settings. */
const own: Partial<Record<SettingName, OwnControl>> = {};

/**
 * Merges into the existing controls: a repeated name replaces the earlier control, and other names
 * stay.
 */
export function setOwnControls(controls: typeof own): void {
  Object.assign(own, controls);
}

export const questions = (step: AskingStep) => questionsOf(editor.agent, step).map(question);

/**
 * Under a heading the intro comes before the label, otherwise after it. A switch gets no label
 * here, because `switchBox` puts the text next to its checkbox.
 */
export function question(asked: Asked) {
  const { heading, intro, hint, id } = asked.question;
  return html`${heading ? html`<h2 class="part">${heading}</h2>` : nothing}
    <div class="question" data-setting=${asked.name}>
      ${heading || isSwitch(asked) ? [introOf(intro), isSwitch(asked) ? nothing : labelOf(asked)] : [labelOf(asked), introOf(intro)]}
      ${control(asked)}
      ${[hint ?? []].flat().map((text) => paragraph(text, id))}
    </div>`;
}

const introOf = (text?: string) => (text ? html`<p class="hint">${text}</p>` : nothing);

function paragraph(paragraph: Paragraph, id: string) {
  const { lead, text, when } = typeof paragraph === 'string' ? { text: paragraph } : paragraph;
  // Only an explicit `false` hides the paragraph. Without a `when` the call gives undefined, and
  // the paragraph is shown.
  if (when?.(editor.agent) === false) return nothing;
  return html`<p class="hint" id="${id}-hint">${lead ? html`<b>${lead}</b> ` : nothing}${signed(text)}</p>`;
}

/**
 * A question with `values` is also a switch, even if its setting is not a flag: on and off then
 * stand for two given values.
 */
const isSwitch = ({ facts, question }: Asked) => facts.kind === 'flag' || question.values !== undefined;
const isBox = ({ facts, question }: Asked) =>
  !question.cards && (facts.kind === 'text' || Boolean(question.look));

const remarkOf = ({ remark }: Question) => (remark ? html` <span class="faint">${remark}</span>` : nothing);

function labelOf(asked: Asked) {
  const { label, id, look } = asked.question;
  if (!label) return nothing;
  const text = html`${label}${remarkOf(asked.question)}`;
  // A real label needs one element with this id to point to, as text boxes and selects have. Other
  // controls get a plain paragraph.
  return isBox(asked) || look === 'select'
    ? html`<label class="label" for=${id}>${text}</label>`
    : html`<p class="label">${text}</p>`;
}

/**
 * The order of the tests matters. An own control comes before everything else, and 'select' comes
 * before `cards`, because a select also takes its options from the cards.
 */
function control(asked: Asked): unknown {
  const { name, facts, question } = asked;
  const { id, cards, look } = question;
  const shown = shownValue(editor.agent, asked);
  const choose = (value: unknown) => answer(name, value, question);
  const label = question.label ?? question.placeholder ?? name;

  // If no control is registered for the setting, the question appears without one.
  if (look === 'own') return own[name]?.(asked) ?? nothing;
  if (isSwitch(asked)) return switchBox(asked, shown);
  if (look === 'select') return select(question, shown, choose);
  if (cards) {
    // Only a list setting can hold several cards at once, so only then is the second callback
    // passed.
    const chooseAll = facts.kind === 'list' ? choose : undefined;
    return choiceCards({ name: id, label, cards, chosen: shown as string, choose, chooseAll });
  }
  if (facts.kind === 'number') {
    // Without a range, the number starts at 0 and has no upper limit.
    const range = question.range ?? [0, Infinity];
    const { unit, warning } = question;
    return stepper({ id, label, value: shown as number, range, unit, warning, change: choose });
  }
  // A list with a look skips the entry editor and is edited as one text, which `textBox` splits
  // into entries.
  if (facts.kind === 'list' && !look) return list(asked, shown as string[]);
  return textBox(asked, shown);
}

/**
 * Checked only if the stored value equals `values.on`. Any other value, even a missing one, shows
 * as off.
 */
function switchBox({ name, question }: Asked, shown: unknown) {
  const { id, label, values = { on: true, off: false } } = question;
  const toggle = ({ target }: Event) =>
    answer(name, (target as HTMLInputElement).checked ? values.on : values.off, question);
  return html`<label class="check">
    <input type="checkbox" id=${id} .checked=${shown === values.on} @change=${toggle} />
    <span>${label}${remarkOf(question)}</span>
  </label>`;
}

function select({ id, cards = [] }: Question, shown: unknown, choose: (value: string) => void) {
  const chosen = ({ target }: Event) => choose((target as HTMLSelectElement).value);
  // A custom text stays selected until the user chooses another entry.
  const known = cards.some(({ value }) => value === shown);
  // For example, a stored 'x' with cards 'a' and 'b' gives the options x, a, b. Without the extra
  // entry, the select could not show the stored value.
  const options = known ? cards : [{ value: String(shown), name: String(shown) }, ...cards];
  return html`<select class="select" id=${id} @change=${chosen}>
    ${options.map(({ value, name }) => html`<option value=${value} .selected=${value === shown}>${name}</option>`)}
  </select>`;
}

function textBox({ name, facts, question }: Asked, shown: unknown) {
  const { id, look, rows, placeholder = '' } = question;
  const isArea = look === 'area';
  // The raw typed text comes first, so that cleaning does not rewrite the field while the user
  // types. Otherwise a stored list a, b appears as 'a, b', or with one entry per line in an area.
  const text =
    editor.typed[name] ?? (Array.isArray(shown) ? shown.join(isArea ? '\n' : ', ') : String(shown ?? ''));
  const typed = ({ target }: InputEvent) => {
    const { value } = target as HTMLInputElement;
    if (facts.kind === 'list') {
      // Entries are cleaned before the empty ones are removed, so an entry that cleaning reduces
      // to nothing is dropped too.
      type(name, value, withoutEmpty(entriesOf(value, question).map(facts.clean ?? String)));
    } else type(name, value, facts.clean?.(value) ?? value.trim());
  };
  return isArea
    ? html`<textarea class="input" id=${id} rows=${rows ?? 3} placeholder=${placeholder} .value=${text} @input=${typed}></textarea>`
    : html`<input class="input" id=${id} placeholder=${placeholder} autocomplete="off" .value=${text} @input=${typed} />`;
}

/**
 * Until a test is set, no list counts as awaited, and empty lists show their normal input.
 */
let isAwaited = () => false;
/** Sets a test that tells whether lists are still being filled, for example by the model. */
export function setAwaited(test: () => boolean): void {
  isAwaited = test;
}

function list(asked: Asked, entries: string[]) {
  const { name, question } = asked;
  const { id, adds, placeholder, sortable, awaiting } = question;
  // The placeholder needs all three conditions. As soon as one entry exists or the filling ends,
  // the next drawing shows the editable list.
  if (awaiting && entries.length === 0 && isAwaited()) {
    return html`<div class="awaiting" role="status">
      <p class="remark"><span class="spinner"></span>${awaiting}</p>
      ${[1, 2, 3, 4, 5].map(() => html`<i></i>`)}
    </div>`;
  }
  // With `adds` as 'topic', the button reads '+ Add topic' and the label 'Topic'.
  return html`${listInput({
    id,
    entries,
    placeholder,
    add: adds ? `+ Add ${adds}` : 'Add',
    sortable,
    label: adds ? adds[0].toUpperCase() + adds.slice(1) : 'Add',
    change: (changed) => answer(name, changed, question),
  })}
  ${searched(question, entries)}`;
}

/** A link to the first thing that the agent will search. */
function searched({ searchedAt, id }: Question, entries: string[]) {
  // Blank entries are passed over: from ' ' and ' red car ' the result is 'red car'.
  const first = entries.find((entry) => entry.trim())?.trim();
  if (!searchedAt || !first) return nothing;
  // 'red car' becomes 'red+car'. A plus sign typed by the user is already encoded as %2B, so it
  // cannot be mistaken for a space.
  const words = encodeURIComponent(first).replaceAll('%20', '+');
  return html`<p class="hint" id="${id}-preview">
    Agent searches: <code>${searchedAt.before}${words}${searchedAt.after}</code>
  </p>`;
}
