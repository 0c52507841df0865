// Asks why people are removed, so that the agent finds better ones.

import { html } from 'lit-html';
import { openModal } from '../../kit/kit.ts';

/**
 * The options have no value of their own, so the browser reports their text. These words therefore
 * end up in the note exactly as written here.
 */
const REASONS = ['Not my audience', 'Wrong topic', 'Low-quality or promotional content', 'Other'];

export interface Removal {
  /** Empty when the user gave no reason. */
  note: string;
  /**
   * Never true together with an empty note, as there would be nothing to learn from.
   */
  teach: boolean;
}

/** Undefined when the user cancelled. */
export function askProfileRemovalReason(label: string): Promise<Removal | undefined> {
  // Filled by the fields as the user edits them, without a redraw. `isTeaching` starts as true to
  // match the checkbox, which is drawn checked.
  const answer = { reason: '', wish: '', isTeaching: true };
  return new Promise((resolve) => {
    let removal: Removal | undefined;
    const remove = () => {
      // "Wrong topic" with the wish " founders " becomes "Wrong topic: founders". If only one of
      // them is given, it stands alone without the colon.
      const note = [answer.reason, answer.wish.trim()].filter(Boolean).join(': ');
      removal = { note, teach: note !== '' && answer.isTeaching };
      // `removal` has to be set before this, because `onClose` resolves the promise with it.
      modal.close();
    };
    const modal = openModal({
      id: 'remove-people',
      title: `Remove ${label}?`,
      subtitle: 'These profiles will stay excluded until you add them again.',
      size: 'narrow',
      // The single place that settles the promise. Closing without "Remove" leaves `removal`
      // undefined, which tells the caller that the user cancelled.
      onClose: () => resolve(removal),
      body: () => html`<div class="people-form">
        <label class="field"><span>Why? (optional)</span>
          <select class="select" autofocus @change=${(event: Event) => (answer.reason = (event.target as HTMLSelectElement).value)}>
            <option value="">Just remove</option>
            ${REASONS.map((reason) => html`<option>${reason}</option>`)}
          </select></label>
        <label class="field"><span>What should we look for instead? (optional)</span>
          <input class="input" @input=${(event: Event) => (answer.wish = (event.target as HTMLInputElement).value)} /></label>
        <label class="check"><input
            type="checkbox"
            checked
            @change=${(event: Event) => (answer.isTeaching = (event.target as HTMLInputElement).checked)}
          />Use this reason to improve future profile choices</label>
      </div>`,
      actions: () => html`<button class="button" @click=${() => modal.close()}>Cancel</button>
        <button class="button danger" @click=${remove}>Remove</button>`,
    });
  });
}
