// The recipient's address. If the user corrects it, the new one applies to all drafts to this person.

import { html, nothing } from 'lit-html';
import { answerTo, type EmailQueueItem } from '../../../shared/shared.ts';
import { icon, showSimpleToast } from '../../kit/kit.ts';
import { setUiState, uiStateOf, working } from './edits.ts';
import { book } from './known-emails.ts';
import { refreshEmails } from './refresh.ts';
import { focusIn, rowOf } from './view.ts';

/**
 * An undefined recipient means that the field is closed. An empty string keeps it open, so the
 * user can clear the address and type a new one.
 */
export function addressLine({ id, to }: EmailQueueItem, mayEdit: boolean) {
  const { recipient, work } = uiStateOf(id);
  const address = to.email ?? '';
  if (!mayEdit || recipient === undefined) {
    return html`<p class="address"><span class="cut" data-tip=${address}>${address}</span>${
      mayEdit
        ? html`<button
            class="icon-button quiet"
            aria-label="Edit the destination email — updates every draft for this person"
            data-tip="Edit the destination email — updates every draft for this person"
            @click=${() => edit(id, address)}
          >${icon('pencil')}</button>`
        : nothing
    }</p>`;
  }
  const isSaving = work === 'readdressing';
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') close(id);
    else if (event.key === 'Enter') save(id);
    else return;
    // Enter and Escape are used up here, so that key handlers further up the page do not act on
    // them too. Other keys have already returned and work as usual.
    event.preventDefault();
    event.stopPropagation();
  };
  return html`<p class="address" @keydown=${onKey}>
    <input
      class="input"
      type="email"
      aria-label="Email address"
      spellcheck="false"
      ?readonly=${isSaving}
      .value=${recipient}
      @input=${(event: Event) => setUiState(id, { recipient: (event.target as HTMLInputElement).value })}
    />
    <button class="button small" ?disabled=${isSaving} aria-busy=${isSaving} @click=${() => save(id)}>${isSaving ? 'Saving…' : 'Save'}</button>
  </p>`;
}

function edit(id: string, address: string): void {
  setUiState(id, { recipient: address });
  // This lookup relies on setUiState calling its listeners synchronously: the row must already
  // have been drawn with the input, or there is nothing to focus.
  const field = rowOf(id)?.querySelector<HTMLInputElement>('.address input');
  field?.focus();
  field?.select();
}

function close(id: string): void {
  setUiState(id, { recipient: undefined });
  focusIn(id, '.address button');
}

async function save(id: string): Promise<void> {
  const email = book.emails.get(id);
  const address = uiStateOf(id).recipient?.trim() ?? '';
  // An empty or unchanged address closes the field without a request. Case is ignored, so changing
  // only capitals counts as unchanged.
  if (!email || !address || address.toLowerCase() === email.to.email?.toLowerCase()) return close(id);
  // Does nothing if another request for this e-mail is running; the typed address then stays in
  // the field.
  await working(id, 'readdressing', async () => {
    const answer = await answerTo(
      tarvo.updateEmailRecipient({ agentId: email.agentId, messageId: id, email: address }),
    );
    // The typed address is kept on a refusal, so the field stays open for another try.
    if (!answer.ok) return showSimpleToast(answer.error || 'Couldn’t update the address');
    const who = email.to.name || 'this prospect';
    showSimpleToast(`Recipient updated — every draft for ${who} now goes to ${answer.email || address}`);
    close(id);
    // Other drafts to the same person have changed as well, so the list is loaded again. Since
    // this is awaited, the e-mail counts as busy until the refresh ends.
    await refreshEmails();
  });
  // Meant for a refused request, where the input is still open. After a success close() has
  // removed it and moved the focus to the pencil button.
  focusIn(id, '.address input');
}
