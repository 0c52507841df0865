// The script for the pages of the stand-in.

import { createEditor } from '../../feed/client/editor.ts';
import { loadMoreWhileScrolling } from '../../feed/client/more.ts';

const settings: { name?: string; loses?: 'click' | 'post'; takesAtOnce?: number } = JSON.parse(
  document.body.dataset.settings ?? '{}',
);

const LONGEST = 500;

for (const place of document.querySelectorAll<HTMLElement>('[data-composer]')) {
  if (settings.name) fillComposer(place, place.dataset.replyTo);
}
loadMoreWhileScrolling();

document.addEventListener('click', ({ target }) => {
  const control = (target as Element).closest<HTMLElement>('[data-create], [data-reply]');
  if (!control || control.ariaDisabled === 'true') return;
  if (settings.name) openDialog(control.closest<HTMLElement>('.post')?.dataset.id);
  else location.href = '/login';
});

function fillComposer(place: HTMLElement, parent: string | undefined, close = () => {}): HTMLElement {
  const send = document.createElement('div');
  send.setAttribute('role', 'button');
  send.tabIndex = 0;
  send.className = 'button';
  send.textContent = 'Post';
  const draw = () => {
    send.ariaDisabled = String(!editor.text() || editor.text().length > LONGEST);
  };
  const editor = createEditor('Empty text field. Type to compose a new post.', draw, settings);
  editor.element.dataset.lexicalEditor = 'true';
  place.replaceChildren(editor.element, send);
  draw();
  send.onclick = async () => {
    if (send.ariaDisabled === 'true' || settings.loses === 'click') return;
    send.ariaDisabled = 'true';
    const body = JSON.stringify({ text: editor.text(), parent });
    const answer = await fetch('/api/posts', { method: 'POST', body });
    draw();
    if (!answer.ok) return;
    editor.fill('');
    draw();
    close();
  };
  return editor.element;
}

function openDialog(parent?: string): void {
  const dialog = document.createElement('div');
  dialog.setAttribute('role', 'dialog');
  const place = document.createElement('div');
  place.className = 'composer';
  dialog.append(place);
  document.body.append(dialog);
  fillComposer(place, parent, () => dialog.remove()).focus();
}
