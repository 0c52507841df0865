// The script of the stand-in's pages.

import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { fillComposer, openDialog, say } from './composer.ts';
import { settings } from './settings.ts';

for (const place of document.querySelectorAll<HTMLElement>('[data-composer]')) fillComposer(place);
loadMoreWhileScrolling();

document.addEventListener('click', (event) => {
  const control = (event.target as Element).closest<HTMLElement>('a, button');
  if (control?.matches('[href="/compose/post"]')) {
    event.preventDefault();
    openDialog();
  }
  if (control?.dataset.testid !== 'reply' || control.ariaDisabled === 'true' || settings.deafReply) return;
  const { id = '' } = control.closest<HTMLElement>('article')?.dataset ?? {};
  if (settings.name) openDialog(id);
  else say('Log in to reply.');
});
