// Inviting somebody to connect, with or without a note.

import { button, openDialog, say, send, settings } from './settings.ts';

export function openInvitation(to: string, name: string): void {
  const dialog = openDialog('Invitation');
  // Both ways to send end here; without a note, the text is empty. The dialog closes once send has
  // resolved, even after a failure, but stays open when the invitation is dead.
  const invite = async (text: string) => {
    if (settings.invitation === 'dead') return;
    const answer = await send<{ refusal?: string }>('invitations', { to, text });
    dialog.remove();
    // A refusal arrives as a successful answer with a text, whereas undefined means that send
    // failed, so the two cases lead to different messages.
    if (answer?.refusal) {
      openDialog('Limit').textContent = answer.refusal;
      return;
    }
    if (!answer) return say('Something went wrong.');
    say(`Invitation sent to ${name}.`);
    document
      .querySelector('[data-connect]')
      ?.replaceWith(button('Pending', () => {}, 'Pending, click to withdraw'));
  };
  // Neither answer has an effect, and returning here leaves out the buttons that send, so no
  // invitation can leave this dialog.
  if (settings.invitation === 'asks-how') {
    dialog.append(
      `How do you know ${name}?`,
      button('Colleague', () => {}),
      button('Other', () => {}),
    );
    return;
  }
  dialog.append(`Add a note to your invitation? Personalize your invitation to ${name}.`);
  const plain = button('Send without a note', () => void invite(''));
  const withNote = button('Add a note', () => {
    const note = document.createElement('textarea');
    note.id = 'custom-message';
    note.name = 'message';
    note.maxLength = 200;
    const submit = button('Send', () => void invite(note.value.trim()), 'Send invitation');
    submit.disabled = true;
    // Spaces alone do not enable the button, in line with the trimmed text that is sent.
    note.oninput = () => {
      submit.disabled = !note.value.trim();
    };
    dialog.replaceChildren(
      note,
      button('Cancel', () => dialog.remove()),
      submit,
    );
    note.focus();
  });
  if (settings.invitation !== 'no-note') dialog.append(withNote);
  dialog.append(plain);
}

/**
 * For people whose "Connect" is not on their profile. It leads to a special page that contains only the
 * invitation.
 */
export function openMoreActions(opener: HTMLElement): void {
  // A second click closes the menu instead of opening another.
  const open = document.querySelector('[role="menu"]');
  if (open) {
    open.remove();
    return;
  }
  const { slug = '', name = '' } = opener.closest<HTMLElement>('[data-slug]')?.dataset ?? {};
  const menu = document.createElement('div');
  menu.setAttribute('role', 'menu');
  menu.append(
    button('Save to PDF', () => {}),
    button('Report / Block', () => {}),
  );
  // The click listener in site.ts checks just that the attribute exists. With another value, the
  // menu opens without this entry.
  if (opener.dataset.moreActions === 'true') {
    const connect = document.createElement('a');
    connect.setAttribute('role', 'menuitem');
    connect.ariaLabel = `Invite ${name} to connect`;
    connect.textContent = 'Connect';
    connect.href = `/preload/custom-invite/?vanityName=${encodeURIComponent(slug)}`;
    menu.append(connect);
  }
  document.body.append(menu);
}
