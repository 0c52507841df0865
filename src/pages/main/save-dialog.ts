// The dialog that asks where to save a file.

import { html, nothing } from 'lit-html';
import { confirmDialog, openModal } from '../kit/kit.ts';

export function startSaveDialog(): void {
  tarvo.onChooseSavePath(({ title, path }) => askPath(title, path));
}

let questions = 0;

function askPath(title: string, path: string): void {
  const question = ++questions;
  let problem = '';
  let isAnswered = false;

  const save = async (event: SubmitEvent) => {
    event.preventDefault();
    const entered = field().value;
    let answer = await tarvo.answerSavePath({ path: entered });
    if (!answer.ok && answer.reason === 'exists') {
      const replace = await confirmDialog(`${answer.error} Replace it?`, { yes: 'Replace', danger: true });
      if (!replace) return;
      answer = await tarvo.answerSavePath({ path: entered, replace });
    }
    isAnswered = answer.ok;
    problem = answer.ok ? '' : (answer.error ?? 'This file cannot be saved.');
    if (answer.ok) modal.close();
    else modal.draw();
  };

  const modal = openModal({
    id: 'save-modal',
    title,
    body: () => html`<form id="save-form" class="field" @submit=${save}>
      <label for="save-path">Save as</label>
      <input class="input" id="save-path" value=${path} spellcheck="false" aria-invalid=${problem !== ''} autofocus />
      ${problem ? html`<small class="error" role="alert">${problem}</small>` : nothing}
    </form>`,
    actions: () => html`
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      <button class="button primary" form="save-form">Save</button>`,
    onClose() {
      // If this dialog was replaced by a newer one, the user still has to answer that.
      if (!isAnswered && question === questions) tarvo.answerSavePath({ path: null });
    },
  });
  const field = () => modal.element.querySelector('input') as HTMLInputElement;

  // Selects the file's name, which is what most users change.
  const name = path.search(/[^\\/]*$/);
  field().setSelectionRange(name, Math.max(name, path.lastIndexOf('.')));
}
