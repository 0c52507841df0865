// The start page of the Outreach tab: the business profile, a new campaign, and the existing ones with their
// progress.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { CampaignOverview } from '../../../shared/shared.ts';
import { emptyState, failedState, loadingState, region } from '../../kit/kit.ts';
import { outreachProfile, profileCard } from '../business-profile/business-profile.ts';
import { emailBook, readCampaigns, sendingLine } from '../emails/emails.ts';
import { campaignCard } from './card.ts';
import { openPathChooser } from './chooser.ts';
import './home.css';

export const campaignHome = region(
  () => html`<div class="campaign-home">
    <div class="foundation">${profileCard()} ${invitation()}</div>
    ${sendingLine()}
    ${campaignGrid()}
  </div>`,
);

export const invitation = region(() => {
  const hasProfile = outreachProfile() !== undefined;
  return html`<section class="card invitation" aria-labelledby="campaign-invitation">
    <span class="kicker">Email campaigns</span>
    <h2 id="campaign-invitation">Turn business context into focused email outreach.</h2>
    <p>Tarvo finds businesses or takes your list, and writes to each of them from your own mailbox. Your Business Profile supplies reusable context, proof points, voice, and contact rules. Every campaign controls its own audience, goal, sequence, and timing.</p>
    <button
      class="button primary"
      ?disabled=${!hasProfile}
      data-tip=${hasProfile ? nothing : 'Set up your Business Profile first'}
      @click=${openPathChooser}
    >Create campaign →</button>
  </section>`;
});

/** The order of the cards on the page. */
let order: string[] = [];

/** Called when the user opens the start page. Running and recently changed campaigns come first. */
export function sortCampaigns(): void {
  order = [];
  campaignGrid.draw();
}

export const campaignGrid = region(() => {
  // Cards keep their places while the page is open. Otherwise another one could move under the mouse pointer.
  const placeOf = ({ id }: CampaignOverview) => (order.includes(id) ? order.indexOf(id) : order.length);
  const campaigns = emailBook.campaigns.toSorted((a, b) => placeOf(a) - placeOf(b));
  order = campaigns.map(({ id }) => id);
  return html`<section aria-labelledby="campaigns">
    <header><h2 id="campaigns">Campaigns</h2><span class="dim">${campaigns.length} total</span></header>
    ${
      campaigns.length > 0
        ? html`<div class="campaign-grid">${repeat(campaigns, ({ id }) => id, campaignCard)}</div>`
        : instead()
    }
  </section>`;
});

function instead() {
  if (!outreachProfile()) {
    return emptyState({
      icon: 'send',
      title: 'Set up your Business Profile first.',
      text: 'Then create campaigns to find prospects or work through a list.',
    });
  }
  if (emailBook.campaignsStanding === 'not yet') return loadingState();
  if (emailBook.campaignsStanding === 'failed') {
    return failedState('The campaigns could not be read.', readCampaigns);
  }
  return emptyState({
    icon: 'send',
    title: 'No campaigns yet.',
    text: 'Create a campaign, then choose whether Tarvo should find prospects or work from your existing list.',
  });
}
