// The modal to manage mailboxes: the list of all, or the form for one.

import { html, nothing } from 'lit-html';
import { answerTo, type ListedEmailAccount } from '../../../shared/shared.ts';
import { icon, type Overlay, openModal } from '../../kit/kit.ts';
import { onMailboxes, readMailboxes } from './accounts.ts';
import { createEditor, type Editor } from './editor.ts';
import { mailboxFields } from './fields.ts';
import { mailboxList } from './list.ts';
import './mailboxes.css';

/**
 * Undefined while the modal is closed, which is why each use has `?.`.
 */
let modal: Overlay | undefined;

// Registered once when the module loads. Inside `openMailboxes`, each opening would add another
// listener.
onMailboxes(() => modal?.draw());

export function openMailboxes(): void {
  tarvo.trackEvent({ event: 'email_account_setup_started', properties: { source: 'outreach_workspace' } });
  // Changed in place once the answer arrives; each draw reads it again. Until then, Google is
  // disabled.
  const google = { enabled: false, reason: '' };
  // Decides what the modal shows: the list when undefined, otherwise the form. Title, subtitle,
  // body and buttons all read it at each draw.
  let editor: Editor | undefined;

  function edit(account?: ListedEmailAccount, isGoogle?: boolean): Editor {
    const opened = createEditor({
      account,
      isGoogle,
      draw: () => modal?.draw(),
      done: showList,
      reopen: (id) => editStored(id),
      // True once another editor, the list or closing has replaced this one, so late results can
      // be told apart. It reads `opened`, so it must not be called before `createEditor` has
      // returned.
      isGone: () => editor !== opened,
    });
    editor = opened;
    // The form has to be drawn before its elements can be found. `preventScroll` keeps the focus
    // from undoing the scroll to the top.
    modal?.draw();
    modal?.element.querySelector('.modal')?.scrollTo(0, 0);
    modal?.element.querySelector<HTMLElement>('[autofocus]')?.focus({ preventScroll: true });
    return opened;
  }

  function editStored(id: string): void {
    // Taken from the current editor before `edit` replaces it. If the account is not there or has
    // another id, the list is shown instead.
    const account = editor?.stored();
    if (account?.id === id) edit(account);
    else showList();
  }

  function showList(): void {
    editor = undefined;
    modal?.draw();
  }

  const leave = async () => {
    // `mayLeave` may take its time to answer; the form stays until it has agreed.
    if (await editor?.mayLeave()) showList();
  };

  const subtitle = () => {
    if (!editor) return 'Choose the mailbox campaigns send reviewed emails from.';
    if (editor.id) {
      const address = editor.stored()?.from_email || 'this mailbox';
      return `Update the connection and sender details for ${address}.`;
    }
    return editor.isGoogle
      ? 'Connect Google, then add your sender name and postal address.'
      : 'Connect a mailbox with its SMTP credentials. Use an app password where available.';
  };
  const title = () => {
    if (!editor) return 'Sending accounts';
    return editor.id ? 'Edit sending account' : 'Add sending account';
  };

  modal = openModal({
    id: 'email-account-modal',
    kicker: 'Outreach settings',
    title,
    subtitle,
    size: 'wide',
    sticky: true,
    guarded: () => editor?.isTouched ?? false,
    body: () =>
      editor
        ? html`<button class="button quiet small back" @click=${leave}>${icon('left')}All sending accounts</button>
            ${mailboxFields(editor, google)}`
        : mailboxList({
            google,
            edit: (account) => edit(account),
            // Wrapped because this becomes a click handler: `edit` itself would take the event for
            // an account.
            add: () => edit(),
            // Opens the form first and then starts connecting, so the progress shows in the new
            // editor.
            addGoogle: () => edit(undefined, true).connect(),
          }),
    actions: () => (editor ? buttons(editor) : nothing),
    // Clearing `editor` makes `isGone` true for work still running, and clearing `modal` turns its
    // later draws into nothing.
    onClose() {
      modal = undefined;
      editor = undefined;
    },
  });
  // Not awaited: the modal is already open.
  readMailboxes();
  answerTo(tarvo.googleEmailAvailability()).then((answer) => {
    google.enabled = answer.ok && answer.enabled;
    // Covers both outcomes, and falls back to the general sentence when the reason or error is
    // empty.
    google.reason =
      (answer.ok ? answer.reason : answer.error) || 'Google sign-in connects sending and reply protection.';
    modal?.draw();
  });
}

/**
 * One piece of work locks all buttons, so saving, testing and deleting cannot overlap. Google
 * mailboxes have no sending test here, and only stored ones can be deleted.
 */
function buttons({ id, isGoogle, work, result, test, save, remove }: Editor) {
  return html`<p class="result ${result.tone}" role="status">${result.text}</p>
    ${
      id
        ? html`<button class="button danger quiet" ?disabled=${work !== undefined} aria-busy=${work === 'removing'} @click=${remove}>Delete</button>`
        : nothing
    }
    <span class="aside"></span>
    ${
      isGoogle
        ? nothing
        : html`<button class="button" ?disabled=${work !== undefined} aria-busy=${work === 'testing'} @click=${test}>${
            work === 'testing' ? 'Testing…' : 'Test sending connection'
          }</button>`
    }
    <button class="button primary" ?disabled=${work !== undefined} aria-busy=${work === 'saving'} @click=${save}>${
      id ? 'Save changes' : 'Add account'
    }</button>`;
}
