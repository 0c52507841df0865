// The Outreach tab: the e-mail workspace.

import { html } from 'lit-html';
import { emptyState, region, tabs } from '../../kit/kit.ts';
import {
  emailAgents,
  emailBook,
  emailOverview,
  emailQueue,
  emailsInView,
  emailTools,
  inboxNotice,
  onEmailsChange,
  sendingLine,
  showCampaign,
  showEmailAgent,
} from '../emails/emails.ts';
import { openEmailSuppression, openMailboxes, readMailboxes } from '../mailboxes/mailboxes.ts';
import { type MainTab, tabHeader } from '../tabs.ts';
import './outreach.css';

type View = 'overview' | 'review';

let view: View = 'review';

export const outreachTab: MainTab = {
  key: 'outreach',
  label: 'Outreach',
  icon: 'send',
  mark: () => html`<span class="badge">Beta</span>`,
  content: () => html`
    ${tabHeader(
      'Outreach',
      '',
      html`<span class="outreach-tools">
        <button class="button" @click=${openMailboxes}>Sending accounts</button>
        <button class="button" @click=${openEmailSuppression}>Suppression list</button>
      </span>`,
    )}
    ${workspace()}`,
  shown() {
    readMailboxes();
    showEmailAgent();
  },
};

export function startOutreach(): void {
  onEmailsChange((id) => {
    if (!id) campaignBar.draw();
  });
}

const workspace = region(() => {
  if (emailAgents().length === 0) {
    return emptyState({
      icon: 'send',
      title: 'Set up your Business Profile first.',
      text: 'Campaign drafts will appear here after your Business Profile is ready.',
    });
  }
  return html`${campaignBar()} ${inboxNotice()} ${sendingLine()} ${view === 'overview' ? emailOverview() : emailQueue()}`;
});

const campaignBar = region(() => {
  const { campaigns, campaignId } = emailBook;
  const choose = (event: Event) => showCampaign((event.target as HTMLSelectElement).value || null);
  return html`<div class="campaign-bar">
      <select class="select" aria-label="Campaign" @change=${choose}>
        <option value="" ?selected=${campaignId === null}>All campaigns</option>
        ${campaigns.map(({ id, name }) => html`<option value=${id} ?selected=${id === campaignId}>${name}</option>`)}
      </select>
      ${emailTools()}
    </div>
    ${tabs<View>({
      label: 'What to show of the campaign',
      selected: view,
      select(chosen) {
        view = chosen;
        workspace.draw();
      },
      tabs: [
        { key: 'overview', label: 'Overview' },
        { key: 'review', label: 'Review queue', count: emailsInView().length || undefined },
      ],
    })}`;
});
