// The editor for a comment, which opens after a click and accepts only typed keys.

import { createEditor } from '../../feed/client/editor.ts';
import { button, say, send, settings } from './settings.ts';

/** Shows the comments below the post, also in search results. */
export async function showComments({ dataset, parentElement }: HTMLElement): Promise<void> {
  // The attribute for all comments has no value, so it arrives as an empty string. Comparing with
  // undefined tells it from a missing one.
  const { showsComments: post = '', all } = dataset;
  // The button for further comments is inside the list itself; in a search result, the button's
  // row and the list are siblings in the card.
  const list =
    parentElement?.closest('.comments-comments-list') ??
    parentElement?.parentElement?.querySelector('.comments-comments-list');
  const answer = await fetch(`/voyager/comments?post=${post}${all === undefined ? '' : '&all'}`);
  list?.replaceChildren(document.createRange().createContextualFragment(await answer.text()));
}

export function openCommentBox(opener: Element): void {
  const box = opener.closest('.feed-shared-update-v2')?.querySelector<HTMLElement>('[data-comment-on]');
  if (!box) return;
  box.hidden = false;
  // The editor is built at the first click. Later clicks just focus it, so a text already begun is
  // kept.
  if (box.childElementCount > 0) {
    box.querySelector<HTMLElement>('.ql-editor')?.focus();
    return;
  }

  const submit = button('Comment', async () => {
    if (settings.loses === 'click') return;
    submit.disabled = true;
    const body = { post: box.dataset.commentOn, text: editor.text() };
    const written = await send<{ markup: string }>('comments', body);
    // Enabled before the result is checked, so that after a failure the text can be sent again.
    submit.disabled = false;
    if (!written) return say('Your comment could not be posted.');
    editor.fill('');
    draw();
    // Goes to the top, because the list shows the latest comments first.
    const fragment = document.createRange().createContextualFragment(written.markup);
    document.querySelector('.comments-comments-list')?.prepend(fragment);
  });
  submit.className = 'button comments-comment-box__submit-button';
  const draw = () => {
    submit.hidden = !editor.text();
  };
  const editor = createEditor('Text editor for creating comment', draw, { takesAtOnce: 0 });
  editor.element.classList.add('ql-editor');
  const form = document.createElement('form');
  // Together with the button's type, this keeps the browser from submitting the form, which would
  // load another page.
  form.onsubmit = (event) => event.preventDefault();
  submit.type = 'button';
  form.append(editor.element, submit);
  box.append(form);
  draw();
  editor.element.focus();
}
