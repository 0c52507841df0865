// The lists of people whom no agent may contact: one for LinkedIn, one for X and one for e-mail.

import { html, nothing } from 'lit-html';
import { answerTo, several } from '../../../shared/shared.ts';
import {
  confirmDialog,
  emptyState,
  failedState,
  icon,
  loadingState,
  type Overlay,
  openModal,
  showSimpleToast,
  workButton,
} from '../../kit/kit.ts';
import { PEOPLE_LISTS, type PeopleList } from './lists.ts';
import './do-not-contact.css';

/** At most this many unreadable lines are listed in the error. */
const NAMED = 3;
/** In a list longer than this, people are searched for. */
const LOOKED_THROUGH = 20;
/** More are only drawn when the user asks for them. */
const PAGE = 500;

export const openLinkedinSuppression = () => open(PEOPLE_LISTS.linkedin);
export const openXSuppression = () => open(PEOPLE_LISTS.x);
export const openEmailSuppression = () => open(PEOPLE_LISTS.email);

/** The typed text of each list. It is kept when the dialog closes, since collecting many people takes long. */
const typed = new Map<string, string>();

function open<Entry>(list: PeopleList<Entry>): void {
  const { id, kicker } = list;
  const field = () => typed.get(kicker) ?? '';
  const [[heading, nameOf], ...facts] = Object.entries(list.columns);
  let entries: Entry[] | 'failed' | undefined;
  let report = '';
  let sought = '';
  let shown = PAGE;

  async function read(): Promise<void> {
    entries = (await list.read()) ?? 'failed';
    modal.draw();
  }

  async function add(): Promise<void> {
    const input = field();
    if (!input.trim()) return;
    const answer = await list.add(input.trim());
    const { invalid } = answer;
    if (!answer.ok) {
      report = invalid ? list.nothingValid : `Could not save: ${answer.error || 'unknown error'}`;
      return modal.draw();
    }
    // Unreadable lines stay, since nobody in them is protected yet. The user may have typed the next ones already.
    if (field() === input) typed.set(kicker, answer.invalid.join('\n'));
    const named = answer.invalid.slice(0, NAMED).join(', ');
    report =
      named && `Skipped ${several(answer.invalid.length, 'line')} that were not ${list.noun}: ${named}`;
    const { retracted = 0 } = answer;
    if (retracted > 0) showSimpleToast(`Added. ${several(retracted, 'queued draft')} dropped.`);
    else if (list.nothingDropped) showSimpleToast(list.nothingDropped);
    await read();
  }

  /** Asks first. If a person is removed by mistake, they get messages again, and nobody notices. */
  async function remove(entry: Entry): Promise<void> {
    const question = `Remove ${nameOf(entry)} from this list?\n\n${list.afterRemoval}`;
    if (!(await confirmDialog(question, { yes: 'Remove', danger: true }))) return;
    const answer = await answerTo(list.remove(entry));
    if (!answer.ok) showSimpleToast(answer.error || 'This entry could not be removed.');
    else if (answer.told) showSimpleToast(answer.told);
    await read();
  }

  const modal: Overlay = openModal({
    id: `${id}-modal`,
    title: list.title,
    kicker,
    size: 'wide',
    sticky: true,
    guarded: () => field().trim() !== '',
    // Agents may still write to people who were typed and not added.
    mayClose: () =>
      confirmDialog('What you typed is not on the list yet. Close without adding it?', {
        yes: 'Close',
        no: 'Keep editing',
        danger: true,
      }),
    body: () => html`<div class="suppression">
      <p><b>${list.lede}</b> ${list.explanation}</p>
      <div class="field">
        <textarea
          id="${id}-input"
          class="input"
          rows="3"
          aria-label="People to add"
          aria-describedby="${id}-report"
          placeholder=${list.placeholder}
          spellcheck="false"
          autocomplete="off"
          autofocus
          .value=${field()}
          @input=${(event: Event) => {
            typed.set(kicker, (event.target as HTMLTextAreaElement).value);
            modal.draw();
          }}
          @keydown=${(event: KeyboardEvent) => {
            if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
            event.preventDefault();
            add();
          }}
        ></textarea>
        <div class="add">
          <p id="${id}-report" class="remark waiting" role="status">${report ? html`${icon('warn')}<span>${report}</span>` : nothing}</p>
          ${workButton({ label: 'Add', id: `${id}-add`, run: add })}
        </div>
      </div>
      ${table()}
    </div>`,
  });
  read();

  function table() {
    if (!entries) return loadingState();
    if (entries === 'failed') return failedState('The list could not be read.', read);
    if (entries.length === 0) return emptyState({ icon: 'hand', text: list.empty });
    const found = entries.filter((entry) =>
      nameOf(entry).toLowerCase().includes(sought.trim().toLowerCase()),
    );
    const label = `Search ${entries.length.toLocaleString()} entries`;
    return html`${
      entries.length > LOOKED_THROUGH || sought
        ? html`<input
          class="input"
          type="search"
          aria-label=${label}
          placeholder=${label}
          spellcheck="false"
          autocomplete="off"
          @input=${(event: Event) => {
            sought = (event.target as HTMLInputElement).value;
            shown = PAGE;
            modal.draw();
          }}
        />`
        : nothing
    }<table>
      <thead><tr><th>${heading}</th>${facts.map(([name]) => html`<th>${name}</th>`)}<th><span class="unseen">Remove</span></th></tr></thead>
      <tbody>${found.slice(0, shown).map((entry) => {
        const name = nameOf(entry);
        return html`<tr>
          <td><span class="cut" data-tip=${name}>${name}</span></td>
          ${facts.map(([, tell]) => html`<td>${tell(entry)}</td>`)}
          <td><button class="button small quiet" aria-label="Remove ${name}" @click=${() => remove(entry)}>Remove</button></td>
        </tr>`;
      })}</tbody>
    </table>
    ${found.length > shown ? html`<button class="button quiet" @click=${showMore}>Show more (${shown} of ${found.length})</button>` : nothing}`;
  }

  function showMore(): void {
    shown += PAGE;
    modal.draw();
  }
}
