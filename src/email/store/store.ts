// Everything that e-mail outreach remembers, in `email-outreach.db`: mailboxes, campaigns, people, e-mails
// from draft to sent, who must get no more of them, and imported lists.

import { createResearchCache } from '../../outreach/outreach.ts';
import { createAccounts } from './accounts.ts';
import { createCampaigns } from './campaigns.ts';
import { createConnection, databaseFile } from './connection.ts';
import { createCounters } from './counters.ts';
import { createEvaluations } from './evaluations.ts';
import { createFollowUps } from './follow-ups.ts';
import { createHistory } from './history.ts';
import { createInbox } from './inbox.ts';
import { createListDuplicates } from './list-duplicates.ts';
import { createListRows } from './list-rows.ts';
import { createMessages } from './messages.ts';
import { createNewLists } from './new-lists.ts';
import { createProspects } from './prospects.ts';
import { createProtection } from './protection.ts';
import { createQueue } from './queue.ts';
import { createSuppression } from './suppression.ts';
import { createSync } from './sync.ts';

export { type EmailAccountInput, loginOf, type StoredEmailAccount } from './accounts.ts';
export type {
  CampaignChange,
  CampaignRow,
  NewCampaign,
  StoredCampaign,
} from './campaigns.ts';
export type { EmailDay } from './counters.ts';
export type { DueFollowUp } from './follow-ups.ts';
export type { EmailActivity, EmailEventInput, EmailEventType } from './history.ts';
export type { InboxPatch } from './inbox.ts';
export type { ListDuplicate, ListedPerson } from './list-duplicates.ts';
export type { ListRowInput, ListRowResult, RequeueOptions, StoredListRow } from './list-rows.ts';
export type {
  AddressedEmail,
  EmailDraftInput,
  EmailMessage,
  PlannedEmailRow,
  ScheduledEmail,
  StatusDetails,
} from './messages.ts';
export type { EmailProspect, EmailProspectInput } from './prospects.ts';
export { type Decision, IN_DOUBT } from './protection.ts';
export type { QueuedEmail } from './queue.ts';
export type { EarlierEmail, SuppressionInput } from './suppression.ts';
export { companyDomainOf, isFreeMailDomain, normDomain, normEmail } from './values.ts';

/**
 * Derived from the function, so the methods of a module that is spread into the result appear in
 * the type by themselves. If two modules return the same name, the one spread later replaces the
 * earlier without an error, so names must be unique across all of them.
 */
export type EmailStore = ReturnType<typeof openEmailStore>;

/** The file is opened by the first operation. */
export function openEmailStore(userDataDir?: string, { readOnly = false } = {}) {
  // All modules get this one connection object, while a second call of `openEmailStore` creates
  // another. A read-only store has the same type and still offers the writing methods, so its
  // callers must keep to reading.
  const connection = createConnection(databaseFile(userDataDir), readOnly);
  // Created before the others because campaigns, messages, the queue and the inbox take it as an
  // argument. The queue picks `replyProtection` out of it and calls it without the object, so that
  // method must not depend on `this`.
  const protection = createProtection(connection);
  // Kept in a variable because the same methods are needed twice: in the store itself and as a
  // part of what `createNewLists` works with.
  const campaigns = createCampaigns(connection, protection);
  // Also passed on to `createNewLists`, merged with the campaigns into one object, where a row
  // method would win over a campaign method of the same name.
  const listRows = createListRows(connection);
  return {
    ...connection,
    ...protection,
    ...campaigns,
    ...createAccounts(connection),
    ...createProspects(connection),
    ...createSuppression(connection),
    ...createEvaluations(connection),
    ...createMessages(connection, protection),
    ...createQueue(connection, protection),
    ...createFollowUps(connection),
    ...createHistory(connection),
    ...listRows,
    ...createNewLists(connection, { ...campaigns, ...listRows }),
    ...createListDuplicates(connection),
    ...createResearchCache(connection),
    ...createCounters(connection),
    ...createSync(connection),
    ...createInbox(connection, protection),
  };
}
