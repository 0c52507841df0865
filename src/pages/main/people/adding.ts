// Adds a person whom the user knows.

import { html } from 'lit-html';
import { answerTo } from '../../../shared/shared.ts';
import { openModal } from '../../kit/kit.ts';
import { readPeople } from './known-people.ts';

/**
 * The form's state lives in these variables, so each opening starts empty and nothing is left from
 * an earlier attempt.
 */
export function addPerson(agentId: string): void {
  let handle = '';
  let error = '';
  let isBusy = false;
  // The defaults are the current values, so a key that is left out keeps its value: `draw({ error
  // })` does not touch `isBusy`. `modal` is declared further down, which works because this runs
  // only after the dialog exists.
  const draw = (change: { error?: string; isBusy?: boolean }) => {
    ({ error = error, isBusy = isBusy } = change);
    modal.draw();
  };

  async function add(event: Event): Promise<void> {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Ignores a second submit while the first request is still waiting.
    if (isBusy) return;
    const wanted = handle.trim().replace(/^@/, '');
    if (!wanted) {
      draw({ error: 'Enter an Instagram handle.' });
      modal.element.querySelector('input')?.focus();
      return;
    }
    // Clears the old error and disables the button before the wait begins.
    draw({ error: '', isBusy: true });
    const answer = await answerTo(tarvo.mutateInstagramWatchlist({ agentId, action: 'add', handle: wanted }));
    // A refusal leaves the dialog open with the handle still typed in, so the user can correct it
    // and try again.
    draw({ error: answer.ok ? '' : answer.error || 'Could not add this profile.', isBusy: false });
    if (!answer.ok) return;
    modal.close();
    // The list is read again only after a success, which also redraws the cards and the queue.
    await readPeople();
  }

  const modal = openModal({
    id: 'add-person',
    title: 'Add Instagram profile',
    subtitle: "This profile will be checked first on the agent's next run.",
    size: 'narrow',
    body: () => html`<form id="add-person-form" class="people-form" @submit=${add}>
      <label class="field"><span>Instagram handle</span>
        <span class="handle"><span aria-hidden="true">@</span><input
          class="input"
          placeholder="username"
          autocomplete="off"
          spellcheck="false"
          autofocus
          @input=${(event: Event) => (handle = (event.target as HTMLInputElement).value)}
        /></span></label>
    </form>`,
    // The button stands outside the form, so its `form` attribute has to match the form's id for a
    // click to reach `add`.
    actions: () => html`<p class="error" role="status">${error}</p>
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      <button class="button primary" form="add-person-form" ?disabled=${isBusy} aria-busy=${isBusy}>${isBusy ? 'Adding…' : 'Add profile'}</button>`,
  });
}
