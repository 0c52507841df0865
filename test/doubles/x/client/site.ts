// The script for the pages of the stand-in.

import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { drawChat, openChat } from './chat.ts';
import { fillComposer, openDialog, say } from './composer.ts';
import { settings } from './settings.ts';

// These three loops handle what the server has put into the page. Composers and chats that are
// opened later are filled by openDialog and openChat.
for (const place of document.querySelectorAll<HTMLElement>('[data-composer]')) fillComposer(place);
loadMoreWhileScrolling();
for (const place of document.querySelectorAll<HTMLElement>('[data-chat]')) drawChat(place);
for (const place of document.querySelectorAll<HTMLElement>('[data-loads]')) loadPosts(place);

// One listener on the document also serves the posts and buttons that are added later. closest
// finds the control when the click hits an element inside it.
document.addEventListener('click', (event) => {
  const control = (event.target as Element).closest<HTMLElement>('a, button');
  if (control?.matches('[href="/compose/post"]')) {
    event.preventDefault();
    openDialog();
  }
  if (control?.dataset.message) openChat(control.dataset.message);
  // An empty data-follow, as on somebody already followed, does nothing.
  if (control?.dataset.follow) follow(control);
  // A button with aria-disabled still receives clicks, so it must be checked here.
  if (control?.dataset.testid !== 'reply' || control.ariaDisabled === 'true' || settings.deafReply) return;
  const { id = '' } = control.closest<HTMLElement>('article')?.dataset ?? {};
  if (settings.name) openDialog(id);
  else say('Log in to reply.');
});

/**
 * Only a failure changes the place; a good answer is not drawn.
 */
async function loadPosts(place: HTMLElement): Promise<void> {
  const { ok } = await fetch(place.dataset.loads ?? '');
  if (!ok) place.textContent = 'Something went wrong. Try reloading.';
}

async function follow(button: HTMLElement): Promise<void> {
  const person = button.dataset.follow ?? '';
  const answer = await fetch(`/i/api/follow/${person}`, { method: 'POST' });
  const { isPending } = (await answer.json()) as { isPending?: true };
  // For example, 17-follow becomes 17-unfollow, or 17-cancel when the person must approve first.
  // Clearing data-follow makes later clicks do nothing.
  const id = (button.dataset.testid ?? '').replace('-follow', isPending ? '-cancel' : '-unfollow');
  Object.assign(button.dataset, { testid: id, follow: '' });
  button.ariaLabel = `${isPending ? 'Pending request to' : 'Following'} @${person}`;
  button.textContent = isPending ? 'Pending' : 'Following';
}
