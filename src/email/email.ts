// E-mail outreach: mailboxes, campaigns and their sequences, sending, and answers. Each subject has its own
// folder; this file connects them.

import type { TimedJob } from '../engine/engine.ts';
import { forgetFeedback } from '../generation/generation.ts';
import type { SecretBox } from '../platform/platform.ts';
import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { accountRequests } from './accounts/accounts.ts';
import { campaignEditing } from './campaigns/edit-chat.ts';
import { type CampaignServices, campaignRequests } from './campaigns/requests.ts';
import { campaignResearch, type ResearchServices } from './campaigns/research.ts';
import { suggestionRequests } from './campaigns/suggestions.ts';
import { createInbox, type InboxServices } from './inbox/inbox.ts';
import { createIntegrations } from './integrations/integrations.ts';
import { type BriefServices, briefRequests } from './lists/brief.ts';
import { importRequests } from './lists/import.ts';
import { pushRequests } from './lists/push.ts';
import { type ListDrains, listRowRequests } from './lists/row-requests.ts';
import { createMailSecrets } from './mail-secrets.ts';
import { type ProfileServices, profileRequests } from './profile/profile.ts';
import { suppressionRequests } from './review/never-written.ts';
import { type PolishingServices, polishingRequests } from './review/polishing.ts';
import { reviewRequests } from './review/review.ts';
import { createSending, type SendingOptions } from './sending/sending.ts';
import { openEmailStore, type StoredCampaign } from './store/store.ts';

export { customerText } from './campaigns/customer-text.ts';
export { buildEmailCampaign, CAMPAIGN_FIELDS } from './campaigns/from-outside.ts';
export { mayWriteAgain } from './campaigns/recontact.ts';
export { maxUnreviewed } from './campaigns/settings-reader.ts';
export { enrichEmail, type PersonToFind, verifyProviderKey } from './enrichment/enrichment.ts';
export { leaveOutRefusals } from './lists/late-refusals.ts';
export type { ListDrain, ListDrains } from './lists/row-requests.ts';
export { asLocalPart, isNamedAfter } from './name-in-address.ts';
export {
  type EmailStore,
  isFreeMailDomain,
  type ListRowResult,
  normDomain,
  openEmailStore,
  type StoredCampaign,
  type StoredListRow,
} from './store/store.ts';

export interface EmailServices
  extends PolishingServices,
    Pick<SendingOptions, 'isPaused' | 'isSignedOut' | 'isTextOpen'>,
    Pick<InboxServices, 'openAddress' | 'env' | 'neverOnLinkedin'>,
    Pick<CampaignServices, 'searchNow'>,
    Omit<ResearchServices, 'db'>,
    BriefServices,
    ProfileServices {
  secrets: SecretBox;
  /** Removes what the activity log tells of these e-mails. */
  forgetEmails(messageIds: string[]): void;
}

export type Email = ReturnType<typeof createEmail>;

export function createEmail(host: Host, services: EmailServices) {
  const db = openEmailStore(host.store.userDataDir);
  const secrets = createMailSecrets(services.secrets);
  const inbox = createInbox(host, { ...services, db, secrets });
  const sending = createSending(host, { ...services, db, secrets, inbox });
  const integrations = createIntegrations(host, { db, secrets });
  const emailListDrains: ListDrains = new Map();
  const isListBusy = (campaignId: string) => {
    const drain = emailListDrains.get(campaignId);
    return drain !== undefined && !drain.cancelled && !drain.rows;
  };
  const deleteCampaign = ({ id, agent_id: agentId }: Pick<StoredCampaign, 'id' | 'agent_id'>) => {
    const { addresses, messageIds } = db.deleteCampaign(id);
    stopCampaign(id);
    services.forgetEmails(messageIds);
    const gone = new Set([...addresses, ...messageIds]);
    forgetFeedback(host.store.getMemoryFile(agentId), ({ messageId, context }) =>
      gone.has(messageId ?? context),
    );
  };
  const stopCampaign = (campaignId: string) => {
    const drain = emailListDrains.get(campaignId);
    if (drain) drain.cancelled = true;
    sending.withdrawCampaign(campaignId);
  };

  const handlers: Handlers[] = [
    inbox.handlers,
    sending.handlers,
    accountRequests(host, { db, secrets, sending, inbox }),
    reviewRequests(host, { db, sending }),
    profileRequests(host, { ...services, db }),
    suppressionRequests(host, db),
    polishingRequests(host, services),
    campaignRequests(host, {
      ...services,
      db,
      stopCampaign,
      deleteCampaign,
      keepTimes: sending.keepTimes,
      refusedLogin: sending.refusedLogin,
      mailboxOf: sending.mailboxOf,
      isListBusy,
    }),
    campaignEditing(host, { ...services, db }),
    suggestionRequests(host, services),
    importRequests(host, { ...services, db, defaultSendingAccountId: sending.defaultSendingAccountId }),
    briefRequests(host, services),
    pushRequests(host, { db, defaultSendingAccountId: sending.defaultSendingAccountId }),
    listRowRequests(host, { db, stopCampaign }),
    integrations.handlers,
  ];
  const jobs: TimedJob[] = [
    ...inbox.jobs,
    ...sending.jobs,
    ...integrations.jobs,
    campaignResearch(host, { ...services, db }),
  ];
  return {
    emailOutreachDb: db,
    /** What the calendar shows of e-mails. */
    calendar: { listActivity: db.listActivity, listScheduled: sending.listScheduled },
    /** The path of a module with which another thread can read the sent e-mails. */
    sentEmails: new URL('./store/sent-emails.ts', import.meta.url).href,
    handlers,
    jobs,
    /** Stops all e-mails of a deleted agent. */
    forgetAgent(agentId: string): void {
      for (const campaign of db.listCampaigns(agentId)) deleteCampaign(campaign);
    },
    emailListDrains,
    stopCampaign,
    /** True while an e-mail is being sent or a list is being worked through. */
    isAtWork: () => sending.isSending() || emailListDrains.size > 0,
    /** Tells a newly loaded page which e-mails are being sent. */
    tellSends: sending.tellSends,
    /** Adds the user's connected services to the settings of a run. */
    withIntegrations: integrations.withIntegrations,
    /**
     * Call this after an agent has worked: copies what it did into the user's own database, if there is one.
     */
    syncSoon: integrations.syncSoon,
    /** Call this after the computer has slept: nothing is sent until all inboxes have been read again. */
    woken: inbox.woken,
    /** Stops reading mailboxes, and waits for an e-mail that is just being sent. */
    shutDown(): Promise<void> {
      const closed = sending.close();
      integrations.close();
      inbox.stop();
      return closed;
    },
  };
}
