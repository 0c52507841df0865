// The Outreach tab with the e-mail workspace: its start page, or one campaign.

import { html } from 'lit-html';
import { region } from '../../kit/kit.ts';
import {
  campaignHome,
  campaignWorkspace,
  initEmailOutreachTab,
  onPlaceChange,
} from '../campaigns/campaigns.ts';
import { openEmailSuppression } from '../do-not-contact/do-not-contact.ts';
import {
  emailAgents,
  emailBook,
  onEmailsChange,
  selectedEmailCampaign,
  showEmailAgent,
} from '../emails/emails.ts';
import { openMailboxes, readMailboxes } from '../mailboxes/mailboxes.ts';
import { onAgentsChange, state } from '../state.ts';
import { type MainTab, tabHeader } from '../tabs.ts';
import './outreach.css';

export const outreachTab: MainTab = {
  key: 'outreach',
  label: 'Outreach',
  icon: 'send',
  mark: () => html`<span class="badge">Beta</span>`,
  content: () => workspace(),
  shown() {
    readMailboxes();
    initEmailOutreachTab();
  },
};

/** The campaign for which the tab was last drawn. */
let shownId: string | undefined;

const workspace = region(() => {
  shownId = selectedEmailCampaign()?.id;
  if (shownId) return campaignWorkspace();
  return html`${tabHeader(
    'Outreach',
    'Emails to businesses and people, which you review before they leave.',
    html`<span class="outreach-tools">
      <button class="button" @click=${openMailboxes}>Sending accounts</button>
      <button class="button" @click=${openEmailSuppression}>Suppression list</button>
    </span>`,
  )}
  ${campaignHome()}`;
});

export function startOutreach(): void {
  const follow = () => {
    if (selectedEmailCampaign()?.id === shownId) return;
    workspace.draw();
    document.getElementById('tab-outreach')?.scrollTo(0, 0);
  };
  onPlaceChange(follow);
  onEmailsChange((id) => {
    if (!id) follow();
  });
  // Another program or the set-up page can create or delete the profile while the tab is shown.
  onAgentsChange(() => {
    const ids = emailAgents().map(({ id }) => id);
    const isRight = emailBook.agentId ? ids.includes(emailBook.agentId) : ids.length === 0;
    if (state.tab === 'outreach' && !isRight) showEmailAgent();
  });
}
