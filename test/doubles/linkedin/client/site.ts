// The script for the pages of the stand-in.

import { forgetWhatIsOutOfView } from '../../feed/client/forget.ts';
import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { openChat } from './chat.ts';
import { openCommentBox, showComments } from './comments.ts';
import { openInvitation, openMoreActions } from './invitations.ts';
import { openPostComposer } from './post-composer.ts';
import { openControlMenu } from './results.ts';
import { settings } from './settings.ts';

loadMoreWhileScrolling();
forgetWhatIsOutOfView('[data-testid="lazy-column"]');

// One listener serves the whole document, so buttons in markup that is loaded later work too.
// Attributes such as data-opens-comment have no value and read as an empty string, which is falsy,
// so their presence is tested with the in operator.
document.addEventListener('click', ({ target }) => {
  // The click may land on something inside a button, such as the picture next to Me.
  const control = (target as Element).closest<HTMLElement>('button');
  if (!control) return;
  const { slug = '', name = '' } = control.closest<HTMLElement>('[data-slug]')?.dataset ?? {};
  if (control.ariaLabel === 'Start a post' || 'startsAnother' in control.dataset) openPostComposer();
  if (control.ariaLabel?.startsWith('Open control menu')) openControlMenu(control);
  if ('showsComments' in control.dataset) void showComments(control);
  if ('opensComment' in control.dataset) openCommentBox(control);
  if ('connect' in control.dataset) openInvitation(slug, name);
  if ('message' in control.dataset) void openChat(slug, name);
  if ('moreActions' in control.dataset) openMoreActions(control);
});

document.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') document.querySelector('[role="menu"]')?.remove();
});

/**
 * A page with this attribute opens its invitation without a click.
 */
const shell = document.querySelector<HTMLElement>('[data-invite]');
if (shell) openInvitation(shell.dataset.invite ?? '', shell.dataset.name ?? '');
// The name is missing for visitors who are not logged in, so they get no conversation.
if (settings.chat && settings.name) void openChat('pia-lindqvist', 'Pia Lindqvist');

/** Sections of a profile load when the reader comes near them. */
addEventListener('scroll', () => {
  for (const section of document.querySelectorAll<HTMLElement>('[data-experience]')) {
    // In a window 800 pixels high, a section at 900 waits and one at 790 is filled.
    if (section.getBoundingClientRect().top > innerHeight) continue;
    section.append(document.createRange().createContextualFragment(section.dataset.experience ?? ''));
    // Without the attribute, the section no longer matches the selector, so its content is added
    // once.
    delete section.dataset.experience;
  }
});
