// The addresses that never get an e-mail from any campaign. People who unsubscribe are added automatically.

import { html } from 'lit-html';
import { answerTo, type SuppressedEmail } from '../../../shared/shared.ts';
import {
  emptyState,
  failedState,
  isDone,
  loadingState,
  type Overlay,
  openModal,
  showSimpleToast,
  workButton,
} from '../../kit/kit.ts';
import { mayLeaveUnadded, mayRemove } from '../do-not-contact/do-not-contact.ts';

/**
 * Runs the modal where suppressed addresses are listed, added and removed. The list, the typed
 * text and the modal itself live in one call of the function below, so each opening starts with
 * nothing typed and nothing loaded. Adding and removing don't touch the list directly: they wait
 * for the main process and then read the list again, which also redraws the modal. The body takes
 * the current values on every draw, so a change to them shows up only after the next draw.
 */
const ADDRESSES = /[^\s,;<>()"']+@[^\s,;<>()"']+/g;

export function openEmailSuppression(): void {
  // Undefined until the first answer arrives, which shows the loading state. A failed read
  // replaces even a list that was already shown, and a retry that works brings it back.
  let entries: SuppressedEmail[] | 'failed' | undefined;
  let typed = '';

  async function read(): Promise<void> {
    const answer = await answerTo(tarvo.listEmailSuppression());
    entries = answer.ok ? answer.entries : 'failed';
    modal.draw();
  }

  async function add(): Promise<void> {
    const input = typed;
    /** Entries that could not be read or saved stay in the field. */
    const left = input.split(/[\n,;]/).filter((one) => one.trim() && one.search(ADDRESSES) < 0);
    if (left.length > 0 || !input.trim()) showSimpleToast('Enter a valid email address.');
    for (const email of input.match(ADDRESSES) ?? []) {
      if (!(await isDone(tarvo.addEmailSuppression({ email })))) left.push(email);
    }
    // The user may already have typed the next address.
    if (typed === input) typed = left.join('\n');
    // Also shows the new text of the field, because reading ends in a draw.
    await read();
  }

  async function remove({ email }: SuppressedEmail): Promise<void> {
    if (!(await mayRemove(email, 'Every campaign may write to this address again.'))) return;
    const answer = await answerTo(tarvo.removeEmailSuppression({ email }));
    if (!answer.ok) showSimpleToast(answer.error || 'The address could not be removed.');
    else if (answer.isOnLinkedinList) {
      showSimpleToast(
        `${email} may get emails again. Their profile stays on the LinkedIn do-not-contact list.`,
      );
    }
    // Reached after a failure too, so the table shows what is really stored.
    await read();
  }

  const modal: Overlay = openModal({
    id: 'email-suppression-modal',
    kicker: 'Sending safety',
    title: 'Suppression list',
    subtitle: 'These addresses are excluded from every campaign.',
    size: 'wide',
    sticky: true,
    // Spaces and line breaks alone don't count as typed text.
    guarded: () => typed.trim() !== '',
    mayClose: mayLeaveUnadded,
    body: () => html`<div class="suppression">
      <p>Addresses here are never emailed. Add replies, unsubscribes, or bounced addresses manually in this release.</p>
      <form
        class="add"
        @submit=${(event: Event) => {
          event.preventDefault();
          add();
        }}
      >
        <textarea
          class="input"
          rows="1"
          aria-label="Addresses to add"
          placeholder="jonas@praxis-brandt.example"
          spellcheck="false"
          autocomplete="off"
          autofocus
          .value=${typed}
          @input=${(event: Event) => {
            typed = (event.target as HTMLTextAreaElement).value;
            modal.draw();
          }}
          @keydown=${(event: KeyboardEvent) => {
            if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
            event.preventDefault();
            add();
          }}
        ></textarea>
        ${workButton({ label: 'Add', id: 'email-suppression-add', run: add })}
      </form>
      ${table()}
    </div>`,
  });
  // Not awaited: the modal is already open and shows the loading state until the answer draws it
  // again.
  read();

  function table() {
    if (!entries) return loadingState();
    if (entries === 'failed') return failedState('The list could not be read.', read);
    if (entries.length === 0) return emptyState({ icon: 'hand', text: 'No suppressed addresses.' });
    return html`<table>
      <thead><tr><th>Email</th><th>Reason</th><th>Date</th><th><span class="unseen">Remove</span></th></tr></thead>
      <tbody>${entries.map(
        (entry) => html`<tr>
          <td><span class="cut" data-tip=${entry.email}>${entry.email}</span></td>
          <td>${entry.reason || 'manual'}</td>
          <td>${entry.created_at ? new Date(entry.created_at).toLocaleDateString() : '—'}</td>
          <td><button class="button small quiet" aria-label="Remove ${entry.email}" @click=${() => remove(entry)}>Remove</button></td>
        </tr>`,
      )}</tbody>
    </table>`;
  }
}
