// The comment editor. It keeps the text itself and draws the field again each time, so text that a script
// writes into it disappears. When the field is clicked, it is replaced by another one.

const settings: { loses?: 'click' | 'comment' | 'answer'; takesAtOnce?: number } = JSON.parse(
  document.body.dataset.settings ?? '{}',
);

/**
 * The variable `text` holds the truth, and the textarea is only a view of it. Input events and a
 * successful send change `text`, then draw() copies it back into the field.
 */
export function addCommentBox(form: HTMLFormElement): void {
  let text = '';
  const field = createField();
  const button = document.createElement('div');
  button.setAttribute('role', 'button');
  button.tabIndex = 0;
  button.textContent = 'Post';
  const note = document.createElement('p');
  note.className = 'refusal';
  form.replaceChildren(field, button, note);

  const draw = () => {
    // Looked up on each call, because the first click puts another textarea in place of the one
    // created above.
    const shown = form.querySelector('textarea');
    if (shown && shown.value !== text) shown.value = text;
    button.ariaDisabled = String(!text.trim());
  };

  async function send(): Promise<void> {
    // Enter comes here without passing the button's check, so blank text has to be stopped here
    // too.
    if (!text.trim() || settings.loses === 'click') return;
    button.ariaDisabled = 'true';
    note.textContent = '';
    const body = JSON.stringify({ text: text.trim(), parent: form.dataset.post });
    const answer = await fetch('/api/comments', { method: 'POST', body });
    // A 204 also counts as ok: its empty body adds no comment, yet the text is cleared. After a
    // failure the text stays in the field, so that it can be sent again.
    if (answer.ok) {
      const comments = form.parentElement?.querySelector('.comments');
      comments?.append(document.createRange().createContextualFragment(await answer.text()));
      text = '';
    } else {
      note.textContent = "Couldn't post comment.";
    }
    draw();
  }

  function listen(to: HTMLTextAreaElement): void {
    to.addEventListener('input', (event) => {
      const { data } = event as InputEvent;
      // With takesAtOnce 5, text "Hi" and an insertion of "wonderful", 9 is more than 5, so text
      // becomes "Hiwonde" and draw() shortens the field to match. Events whose data is null, such
      // as deletions, take the field's value as it is.
      const isCut = data !== null && data.length > (settings.takesAtOnce ?? Number.POSITIVE_INFINITY);
      text = isCut ? text + data.slice(0, settings.takesAtOnce) : to.value;
      draw();
    });
    to.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || event.shiftKey) return;
      event.preventDefault();
      send();
    });
  }

  // Only the replacement gets the input and key listeners. What is typed into the first field
  // without a click never reaches `text`.
  field.addEventListener(
    'click',
    () => {
      const opened = createField();
      listen(opened);
      field.replaceWith(opened);
      opened.focus();
    },
    { once: true },
  );
  button.onclick = () => void (button.ariaDisabled === 'true' || send());
  form.onsubmit = (event) => event.preventDefault();
  draw();
}

function createField(): HTMLTextAreaElement {
  const field = document.createElement('textarea');
  field.ariaLabel = 'Add a comment…';
  field.placeholder = 'Add a comment…';
  field.autocomplete = 'off';
  return field;
}
