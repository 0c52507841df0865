// The editor for comments and messages. It keeps the text itself and draws it again each time, so text that a
// script writes into its elements disappears. The key for a line break sends.

import { createEditor, type Editor } from '../../feed/client/editor.ts';
import { button, settings } from './settings.ts';

export function addCommentBox(form: HTMLFormElement): void {
  const editor = addEditor(form, 'Write a comment…', send);
  const submit = button('', send, 'Post comment');
  if (!settings.hasNoButton) form.append(submit);

  async function send(): Promise<void> {
    const text = editor.text();
    if (!text || settings.loses === 'click') return;
    // The comment appears at once, before the server has accepted it.
    editor.fill('');
    const shown = document.createElement('div');
    shown.className = 'comment';
    shown.setAttribute('role', 'article');
    shown.ariaLabel = `Comment by ${settings.name}`;
    const words = document.createElement('div');
    words.dir = 'auto';
    words.textContent = text;
    const note = document.createElement('span');
    note.textContent = 'Posting…';
    shown.append(words, note);
    form.parentElement?.querySelector('.comments')?.append(shown);
    const body = JSON.stringify({ text, parent: form.dataset.commentOn });
    const answer = await fetch('/api/comments', { method: 'POST', body });
    if (answer.status === 400) note.textContent = "Couldn't post comment. Try again";
    // No result: the comment simply disappears.
    else if (!answer.ok || answer.status === 204) shown.remove();
    else shown.replaceWith(document.createRange().createContextualFragment(await answer.text()));
  }
}

/** Adds another editor. Text written there belongs to somebody else's comment, or to a conversation. */
export function addOtherBox(form: HTMLElement, label: string): void {
  const send = () => {
    const said = document.createElement('p');
    said.textContent = `Sent: ${editor.text()}`;
    editor.fill('');
    form.append(said);
  };
  const editor = addEditor(form, label, send);
}

function addEditor(form: HTMLElement, label: string, send: () => void): Editor {
  const editor = createEditor(label, () => {}, settings);
  const { element } = editor;
  element.dataset.lexicalEditor = 'true';
  element.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    send();
  });
  element.addEventListener('paste', (event) => {
    event.preventDefault();
    editor.fill(editor.text() + (event.clipboardData?.getData('text/plain') ?? ''));
  });
  if (form instanceof HTMLFormElement) form.onsubmit = (event) => event.preventDefault();
  form.append(element);
  return editor;
}
