// The user's account at the bottom of the sidebar, and its menu.

import { html, nothing } from 'lit-html';
import { icon, menuButton, region, showTermsModal } from '../../kit/kit.ts';
import { openAiSettings } from '../ai-settings/ai-settings.ts';
import { openMcpModal } from '../assistants/assistants.ts';
import { openFeedback } from '../feedback.ts';
import { openIntegrations } from '../integrations/integrations.ts';
import { openLearningsModal } from '../learnings/learnings.ts';
import { initials } from '../sidebar-model.ts';
import { state } from '../state.ts';
import { hasNews, onNewsSeen, openWhatsNew } from '../whats-new/whats-new.ts';

/**
 * Draws the account button with its menu, using the name, e-mail and picture of the current user.
 * The region is drawn again when the user's data arrives, when the news has been seen and when the
 * picture fails to load. `startProfile` sets up the first two, and the picture's error handler
 * does the third through the shared `broken` address.
 */
export const profile = region(() => {
  // Before `init` there is no user, so both are empty: the button then says "Account", and the
  // tooltips are left out.
  const { name = '', email = '' } = state.currentUser ?? {};
  return html`<div class="profile">${menuButton('profile', {
    id: 'btn-profile',
    look: 'profile-button',
    upwards: true,
    content: html`${avatar()}<span class="cut" data-tip=${name || nothing}>${name || 'Account'}</span>${icon('chev')}`,
    head: html`<div class="profile-head">
      <p class="cut" data-tip=${name || nothing}>${name || 'Account'}</p>
      <p class="cut dim" data-tip=${email || nothing}>${email}</p>
    </div><hr />`,
    items: () => [
      { label: 'AI settings', icon: 'cpu', run: openAiSettings },
      { id: 'btn-learnings', label: 'Agent learnings', icon: 'brain', run: () => openLearningsModal() },
      { label: 'Connect Claude / Codex', icon: 'plug', run: openMcpModal },
      { label: 'Integrations', icon: 'swap', run: openIntegrations },
      'line',
      { label: "What's new", icon: 'gift', mark: newsDot(), run: openWhatsNew },
      { label: 'Give feedback', icon: 'heart', run: openFeedback },
      { label: 'Open data folder', icon: 'folder', run: () => tarvo.openDataDir() },
      { label: 'Terms and conditions', icon: 'file', run: showTermsModal },
      'line',
      { label: 'Sign out', icon: 'out', danger: true, run: () => tarvo.logout() },
    ],
  })}</div>`;
});

/**
 * `onNewsSeen` keeps a single listener, so this one replaces any set before it.
 */
export function startProfile(): void {
  tarvo.onInit(() => profile.draw());
  onNewsSeen(() => profile.draw());
}

/** The address of a picture that could not be loaded. */
let broken: string | undefined;

function avatar() {
  const { avatarUrl } = state.currentUser ?? {};
  // Comparing addresses, rather than keeping a flag, means that a failed picture is not requested
  // again at each draw, while a new address gets its chance.
  const picture = avatarUrl && avatarUrl !== broken;
  const failed = () => {
    // Has to be set before drawing, or the same image would be put back instead of the initials.
    broken = avatarUrl;
    profile.draw();
  };
  return html`<span class="avatar">${
    picture
      ? html`<img src=${avatarUrl} alt="" referrerpolicy="no-referrer" @error=${failed} />`
      : html`<span aria-hidden="true">${initials(state.currentUser)}</span>`
  }${newsDot()}</span>`;
}

/**
 * Used twice, on the avatar and beside "What's new" in the menu.
 */
function newsDot() {
  return hasNews()
    ? html`<i class="dot accent" role="img" aria-label="New in Tarvo AI" data-tip="New in Tarvo AI"></i>`
    : nothing;
}
