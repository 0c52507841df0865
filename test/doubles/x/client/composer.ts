// The composer for posts: in a dialog, on its own page on small screens, or inline.

import { createEditor, type Editor } from '../../feed/client/editor.ts';
import { settings } from './settings.ts';

const NARROW = 700;
const LONGEST_MS = 2000;

/**
 * The limit applies to the weighted length: 140 emoji count as 280 and can be sent, while 141
 * count as 282 and disable the button.
 */
const LONGEST = 280;
/** Letters of most alphabets count once, all other characters twice. */
const lengthOf = (text: string) => text.replace(/[^\0-\u10ff\u2000-\u201f]/gu, '..').length;

/** Text that was neither sent nor discarded comes back the next time. */
const UNSENT = 'unsent';

/**
 * Puts an editor and its button into the place, and returns the editor so that openDialog can
 * focus it and ask about its text. Inline composers take the post to answer from data-reply-to and
 * leave the stored text alone; the others read it and keep it up to date.
 */
export function fillComposer(place: HTMLElement, replyTo = place.dataset.replyTo, close = () => {}): Editor {
  const isInline = place.dataset.composer === 'inline';
  const send = document.createElement('button');
  send.className = 'button';
  send.dataset.testid = isInline ? 'tweetButtonInline' : 'tweetButton';
  send.textContent = replyTo ? 'Reply' : 'Post';
  // This reads the editor, which is assigned only when createEditor has returned, so it must not
  // run before that.
  const draw = () => {
    send.ariaDisabled = String(!editor.text() || lengthOf(editor.text()) > LONGEST);
    if (!isInline) sessionStorage.setItem(UNSENT, editor.text());
  };
  const editor = createEditor('Post text', draw, settings);
  editor.element.dataset.testid = 'tweetTextarea_0';
  place.replaceChildren(editor.element, send);
  // The stored text has to be read before the first draw, because draw writes the editor's current
  // text over it.
  if (!isInline) editor.fill(sessionStorage.getItem(UNSENT) ?? '');
  draw();

  const submit = async () => {
    // aria-disabled is only an attribute: clicks and Ctrl+Enter still arrive here. The check also
    // stops a second submission while the first one waits for its answer.
    if (send.ariaDisabled === 'true') return;
    if (settings.loses === 'click') return;
    send.ariaDisabled = 'true';
    // Without a post to answer, reply becomes undefined, and JSON.stringify leaves it out of the
    // request.
    const reply = replyTo && { in_reply_to_tweet_id: replyTo, exclude_reply_user_ids: [] };
    const error = await create({ tweet_text: editor.text(), reply: reply || undefined });
    // After an error the text stays, and the button works again for another attempt.
    if (error) {
      send.ariaDisabled = 'false';
      return say(error);
    }
    // Emptied before drawing, so that draw disables the button and stores an empty text instead of
    // the post just sent.
    editor.fill('');
    draw();
    close();
    say('Your post was sent.');
  };
  send.onclick = submit;
  editor.element.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      submit();
    }
  });
  return editor;
}

/** Creates a post. Resolves to an error message when the post was refused, or when the result is unknown. */
async function create(variables: object): Promise<string | undefined> {
  // Only the body decides, not the HTTP status: without errors the result is undefined, which
  // means success. A failed connection, a body that isn't JSON and a wait of more than 2000 ms all
  // end in the catch, although the server may have stored the post by then.
  try {
    const answer = await fetch('/i/api/graphql/oB-5XsHNAbjvARJEc8CZFw/CreateTweet', {
      method: 'POST',
      body: JSON.stringify({ variables }),
      signal: AbortSignal.timeout(LONGEST_MS),
    });
    return (await answer.json()).errors?.[0].message;
  } catch {
    return 'Something went wrong, but don’t fret — let’s give it another shot.';
  }
}

export function openDialog(replyTo?: string): void {
  const before = location.pathname + location.search;
  history.pushState(null, '', '/compose/post');
  const place = document.createElement('div');
  place.className = 'composer';
  const main = document.querySelector('main') as HTMLElement;
  const isPage = innerWidth < NARROW;
  const dialog = document.createElement('div');
  // A copy is needed because childNodes is live and would be empty after replaceChildren. Putting
  // the same nodes back keeps their listeners and state.
  const hidden = [...main.childNodes];
  const header = document.querySelector('header') as HTMLElement;
  if (isPage) {
    header.remove();
    main.replaceChildren(place);
  } else {
    dialog.setAttribute('role', 'dialog');
    dialog.ariaModal = 'true';
    dialog.append(place);
    document.body.append(dialog);
  }
  // Undoes what openDialog changed. The address is replaced rather than gone back to, so no
  // navigation takes place. On small screens the header returns to its place before main, followed
  // by the earlier content.
  const close = () => {
    removeEventListener('keydown', onKey, true);
    history.replaceState(null, '', before);
    dialog.remove();
    if (!isPage) return;
    main.before(header);
    main.replaceChildren(...hidden);
  };
  const editor = fillComposer(place, replyTo, close);
  editor.element.focus();
  // Escape works in steps: it first removes an open question and leaves the composer as it was,
  // then asks if there is text, and closes at once if there is none.
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    const sheet = document.querySelector('[data-testid="confirmationSheetDialog"]');
    if (sheet) sheet.remove();
    else if (editor.text()) askWhatToDo(editor, close);
    else close();
  };
  // In the capture phase, the window gets the key before the elements inside the page do. close
  // must pass the same true, or the listener would stay.
  addEventListener('keydown', onKey, true);
}

/**
 * Both buttons close the composer. Saving needs no work of its own, since draw has already stored
 * the text; discarding has to remove it.
 */
function askWhatToDo(editor: Editor, close: () => void): void {
  const sheet = document.createElement('div');
  sheet.dataset.testid = 'confirmationSheetDialog';
  sheet.setAttribute('role', 'alertdialog');
  sheet.innerHTML = `<h1>Save post?</h1><p>You can save this to send later from your drafts.</p>
    <button class="button">Save</button><button class="button">Discard</button>`;
  const [save, discard] = sheet.querySelectorAll('button');
  const end = () => {
    sheet.remove();
    close();
  };
  save.onclick = end;
  discard.onclick = () => {
    editor.fill('');
    // Removed after the editor is emptied, since any draw writes this entry again.
    sessionStorage.removeItem(UNSENT);
    end();
  };
  document.body.append(sheet);
}

/** Shows a notice for a few seconds. */
export function say(text: string): void {
  const toast = document.createElement('div');
  toast.className = 'toast';
  toast.dataset.testid = 'toast';
  toast.setAttribute('role', 'alert');
  toast.textContent = text;
  document.body.append(toast);
  setTimeout(() => toast.remove(), 5000);
}
