// The two do-not-contact lists, for LinkedIn and X.

import { html, nothing } from 'lit-html';
import { several } from '../../../shared/shared.ts';
import {
  confirmDialog,
  emptyState,
  failedState,
  icon,
  isDone,
  loadingState,
  type Overlay,
  openModal,
  showSimpleToast,
  workButton,
} from '../../kit/kit.ts';
import { type Entry, SUPPRESSION_MODES, type SuppressionMode } from './lists.ts';
import './do-not-contact.css';

/** Kept when the modal is closed, since collecting many people takes long. */
const typed = { linkedin: '', x: '' };

/** At most this many unreadable lines are listed in the error. */
const NAMED = 3;

export function openSuppressionModal(mode: SuppressionMode): void {
  const list = SUPPRESSION_MODES[mode];
  let entries: Entry[] | 'failed' | undefined;
  let report = '';

  async function read(): Promise<void> {
    entries = (await list.read()) ?? 'failed';
    modal.draw();
  }

  async function add(): Promise<void> {
    const input = typed[mode].trim();
    if (!input) return;
    const answer = await list.add(input);
    if (!answer.ok) {
      report = answer.invalid ? list.nothingValid : `Could not save: ${answer.error || 'unknown error'}`;
      return modal.draw();
    }
    // The user may already have typed the next entries.
    if (typed[mode].trim() === input) typed[mode] = '';
    const { invalid = [], retracted = 0 } = answer;
    const named = invalid.slice(0, NAMED).join(', ');
    report = named && `Skipped ${several(invalid.length, 'line')} that were not ${list.noun}: ${named}`;
    modal.draw();
    if (retracted > 0) showSimpleToast(`Added. ${several(retracted, 'queued draft')} dropped.`);
    else if (list.nothingDropped) showSimpleToast(list.nothingDropped);
    await read();
  }

  async function remove(entry: Entry): Promise<void> {
    if (!(await mayRemove(list.label(entry), list.afterRemoval))) return;
    await isDone(list.remove(entry));
    await read();
  }

  const modal: Overlay = openModal({
    id: 'suppression-modal',
    title: 'Do not contact',
    kicker: list.kicker,
    size: 'wide',
    sticky: true,
    guarded: () => typed[mode].trim() !== '',
    mayClose: mayLeaveUnadded,
    body: () => html`<div class="suppression">
      <p><b>${list.lede}</b> ${list.explanation}</p>
      <div class="field">
        <textarea
          id="suppression-input"
          class="input"
          rows="3"
          aria-label="People to add"
          aria-describedby="suppression-report"
          placeholder=${list.placeholder}
          autofocus
          .value=${typed[mode]}
          @input=${(event: Event) => {
            typed[mode] = (event.target as HTMLTextAreaElement).value;
            modal.draw();
          }}
        ></textarea>
        <div class="add">
          <p id="suppression-report" class="remark waiting" role="status">${report ? html`${icon('warn')}<span>${report}</span>` : nothing}</p>
          ${workButton({ label: 'Add', id: 'suppression-add', run: add })}
        </div>
      </div>
      ${table()}
    </div>`,
  });
  read();

  function table() {
    if (!entries) return loadingState();
    if (entries === 'failed') return failedState('The list could not be read.', read);
    if (entries.length === 0) return emptyState({ icon: 'hand', text: 'Nobody on the list yet.' });
    return html`<table>
      <thead><tr><th>Profile</th><th>Added</th><th><span class="unseen">Remove</span></th></tr></thead>
      <tbody>${entries.map((entry) => {
        const name = list.label(entry);
        return html`<tr>
          <td><span class="cut" data-tip=${name}>${name}</span></td>
          <td>${dateOf(entry.addedAt)}</td>
          <td><button class="button small quiet" aria-label="Remove ${name}" @click=${() => remove(entry)}>Remove</button></td>
        </tr>`;
      })}</tbody>
    </table>`;
  }
}

/** Asks first. If a person is removed by mistake, they get messages again, and nobody notices. */
export function mayRemove(who: string, afterwards: string): Promise<boolean> {
  return confirmDialog(`Remove ${who} from this list?\n\n${afterwards}`, { yes: 'Remove', danger: true });
}

/**
 * Asks before the modal is closed if typed names were not added, since agents may still write to these
 * people.
 */
export function mayLeaveUnadded(): Promise<boolean> {
  return confirmDialog('What you typed is not on the list yet. Close without adding it?', {
    yes: 'Close',
    no: 'Keep editing',
    danger: true,
  });
}

function dateOf(time: string): string {
  const at = Date.parse(time);
  return Number.isNaN(at) ? '·' : new Date(at).toLocaleDateString();
}
