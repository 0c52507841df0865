// The card of the business profile on the start page of the Outreach tab.

import { html, nothing } from 'lit-html';
import { EMAIL_TONE, type LiveAgent } from '../../../shared/shared.ts';
import { icon, menuButton, region } from '../../kit/kit.ts';
import { openAiEditModal } from '../edit-chat/edit-chat.ts';
import { onEmailsChange } from '../emails/emails.ts';
import { isProtected, mailboxName, mailboxWith, onMailboxes } from '../mailboxes/mailboxes.ts';
import { onAgentsChange } from '../state.ts';
import { deleteOutreachProfile, mayDelete, NEEDED } from './deleting.ts';
import { openOutreachProfileModal } from './modal.ts';
import { outreachProfileDisplayName, profileText, siteOf } from './name.ts';
import { outreachProfile } from './profile.ts';
import './business-profile.css';

/**
 * Draws the profile's card from whatever outreachProfile finds at that moment: an invitation to
 * set one up, or the name, text, mailbox and tone of the profile that exists. No data is kept
 * between draws, so the listeners of startProfileCard have to ask for a new draw when agents,
 * mailboxes or e-mails change. Editing and deleting are handed on to the chat, the modal and
 * deleteOutreachProfile.
 */
export const profileCard = region(() => {
  const profile = outreachProfile();
  return html`<section class="card profile-card" aria-labelledby="profile-name">${profile ? known(profile) : invitation()}</section>`;
});

/**
 * The heading needs the id `profile-name`, as in known(), because the section around both is
 * labelled by it.
 */
function invitation() {
  return html`<header>
      <span class="mark">${icon('sparkle')}</span>
      <h2 id="profile-name">Set up your Business Profile</h2>
    </header>
    <p>Add your business, proof points, offer, voice, signature, and default contact rules before creating campaigns.</p>
    <footer><button class="button primary" @click=${openOutreachProfileModal}>Set up profile</button></footer>`;
}

function known(profile: LiveAgent) {
  const name = outreachProfileDisplayName(profile.personaName);
  const text = profileText(profile) || 'Reusable business context, proof points, voice, and contact rules';
  const edit = () => openAiEditModal(profile, { byHand: openOutreachProfileModal });
  // Without a product URL, siteOf gives an empty string, which the filter drops. So the line reads
  // “Business Profile · northwind.example” or just “Business Profile”, without a dot at its end.
  const about = ['Business Profile', siteOf(profile)].filter(Boolean).join(' · ');
  // Spreading the name splits it by code points, so an emoji at its start is not cut into half a
  // surrogate pair. There is a first character even for an unnamed profile, since the name falls
  // back to “Business Profile”.
  return html`<header>
      <span class="mark">${[...name][0]}</span>
      <div>
        <h2 id="profile-name" class="cut" data-tip=${name}>${name}</h2>
        <small class="cut" data-tip=${about}>${about}</small>
      </div>
      <button class="button small" @click=${edit}>${icon('sparkle')}Edit</button>
      ${menuButton('outreach-profile', {
        content: icon('more'),
        label: 'Manage Business Profile',
        look: 'icon-button quiet small',
        items: () => [
          { label: 'Edit manually', icon: 'sliders', run: openOutreachProfileModal },
          {
            label: 'Delete profile',
            icon: 'trash',
            danger: true,
            disabled: !mayDelete(),
            tip: mayDelete() ? 'Delete this Business Profile' : NEEDED,
            run: deleteOutreachProfile,
          },
        ],
      })}
    </header>
    <p class="text" data-tip=${text}>${text}</p>
    <footer>${mailbox(profile)}<span class="cut">${profile.emailTone || EMAIL_TONE}</span></footer>`;
}

/** The mailbox for campaigns that have none of their own. */
function mailbox({ emailAccountId }: LiveAgent) {
  const account = mailboxWith(emailAccountId);
  // The footer then shows the tone alone.
  if (!account) return nothing;
  return html`<span class="cut"><i class="dot ${isProtected(account) ? 'good' : 'waiting'}"></i>${account.from_email || mailboxName(account)}</span>`;
}

export function startProfileCard(): void {
  onAgentsChange(() => profileCard.draw());
  onMailboxes(() => profileCard.draw());
  // A change that is reported with an id does not redraw the card.
  onEmailsChange((id) => {
    if (!id) profileCard.draw();
  });
}
