// E-mail campaigns in the Outreach tab. The start page shows all of them; the workspace shows one, with
// everything that can be changed about it. E-mails are drawn by `emails/`. What campaigns with a list of
// people need is set through `setListWork`.

import { refreshOutreachAiModelLabels } from '../business-profile/business-profile.ts';
import { onEmailsChange, selectedEmailCampaign } from '../emails/emails.ts';
import { onMailboxes } from '../mailboxes/mailboxes.ts';
import { onAgentsChange } from '../state.ts';
import { onCampaignEdit } from './edits.ts';
import { campaignGrid, campaignHome, invitation, sortCampaigns } from './home.ts';
import { onPlaceChange, place } from './place.ts';
import { followProspects, prospectsTab, refreshCampaignProspects } from './prospects.ts';
import {
  beginning,
  campaignHead,
  campaignTabs,
  campaignWorkspace,
  emailCampaignDetails,
  toReview,
} from './workspace.ts';

export { setRunning } from './actions.ts';
export { isList, sequenceSteps } from './changes.ts';
export { type ListWork, setListWork } from './lists.ts';
export {
  initEmailOutreachTab,
  onPlaceChange,
  openEmailCampaign,
} from './place.ts';
export { campaignHome, campaignWorkspace };

export function startCampaigns(): void {
  onEmailsChange((id) => {
    if (id) return;
    const parts = selectedEmailCampaign()
      ? [campaignHead, campaignTabs, toReview, beginning, emailCampaignDetails, prospectsTab]
      : [campaignGrid, invitation];
    for (const part of parts) part.draw();
    followProspects();
  });
  onPlaceChange(() => {
    campaignWorkspace.draw();
    if (!selectedEmailCampaign()) return sortCampaigns();
    if (place.view === 'prospects') refreshCampaignProspects();
    if (place.view === 'settings') refreshOutreachAiModelLabels();
  });
  onCampaignEdit(() => emailCampaignDetails.draw());
  onMailboxes(() => {
    campaignHead.draw();
    emailCampaignDetails.draw();
  });
  // If the profile has changed, campaigns have to show again where they differ from it.
  onAgentsChange(() => {
    emailCampaignDetails.draw();
    invitation.draw();
    campaignGrid.draw();
  });
}
