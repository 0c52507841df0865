// Where the user is in the Outreach tab: on its start page, or in one of the six views of a campaign.

import {
  emailBook,
  selectedEmailCampaign,
  showCampaign,
  showEmailAgent,
  takeWantedCampaign,
} from '../emails/emails.ts';

export type WorkspaceView = 'overview' | 'prospects' | 'review' | 'sequence' | 'schedule' | 'settings';

export const place = { view: 'overview' as WorkspaceView };

const listeners: (() => void)[] = [];

/** Called when the user has switched to another view within the tab. */
export function onPlaceChange(listener: () => void): void {
  listeners.push(listener);
}

function placeChanged(): void {
  for (const listener of listeners) listener();
}

export function setEmailWorkspaceView(view: WorkspaceView): void {
  place.view = view;
  placeChanged();
}

/** Does nothing if the campaign no longer exists. */
export async function openEmailCampaign(campaignId: string, view: WorkspaceView = 'overview'): Promise<void> {
  const campaign = emailBook.campaigns.find(({ id }) => id === campaignId);
  if (!campaign) return;
  place.view = view;
  const reading = showCampaign(campaignId);
  placeChanged();
  tarvo.trackEvent({
    event: 'outreach_campaign_opened',
    properties: { campaign_id: campaignId, source_mode: campaign.source || 'organic' },
  });
  await reading;
}

export function showEmailCampaignHome(): void {
  if (selectedEmailCampaign()) showCampaign(null);
  placeChanged();
  homeShown();
}

/** Reports that the start page was shown, unless the user has opened a campaign in the meantime. */
function homeShown(): void {
  if (selectedEmailCampaign() || !emailBook.agentId) return;
  tarvo.trackEvent({
    event: 'outreach_tab_viewed',
    properties: { has_campaigns: emailBook.campaigns.length > 0 },
  });
}

/** Called whenever the tab is shown. */
export async function initEmailOutreachTab(): Promise<void> {
  emailBook.campaignId = null;
  placeChanged();
  const wanted = takeWantedCampaign();
  await showEmailAgent();
  if (wanted && !selectedEmailCampaign()) await openEmailCampaign(wanted, 'review');
  homeShown();
}
