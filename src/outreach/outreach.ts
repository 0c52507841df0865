// Stores whom agents wrote to, and who must never be written to again: people, drafted messages,
// conversations, the counters and budgets of the agents, and the do-not-contact lists. Everything is in
// `outreach.db`, except those lists and the recent actions of the LinkedIn account.

import type { Host } from '../store/store.ts';
import { createAccountBook } from './account-book.ts';
import { type Connection, createConnection, databaseFile } from './connection.ts';
import { createCounters } from './counters.ts';
import { createEvaluations } from './evaluations.ts';
import { createForgetting } from './forgetting.ts';
import { createLinkedInCandidates } from './linkedin-candidates.ts';
import { createLinkedInSafety } from './linkedin-safety.ts';
import { safetyFile } from './linkedin-safety-file.ts';
import { createMessageViews } from './message-views.ts';
import { createMessages } from './messages.ts';
import { createPageBudgets } from './page-budget.ts';
import { createProspects } from './prospects.ts';
import { createResearchCache } from './research-cache.ts';
import { createSendRequests } from './send-requests.ts';
import { createSocialRelationships } from './social-relationships.ts';
import { createSuppressionRequests } from './suppression-requests.ts';
import { createThreadSources } from './thread-sources.ts';
import { createStore, type XRelationshipStore } from './x-relationships.ts';

export {
  type AccountBook,
  type Claim,
  createAccountBook,
  type Remembered,
  SUSPECTED,
  UNSEARCHED,
  USER_ASKED,
} from './account-book.ts';
export {
  AUTO_SENDING_PAUSE_MS,
  type Rest,
  type RestingSite,
  type RestReason,
  SITE_RESTS,
} from './account-rests.ts';
export type { EarlierContact } from './evaluations.ts';
export { accountKey, publicHandle, shownHandle, storageHandle } from './handles.ts';
export { instagramDraftAccountMatches } from './instagram-account.ts';
export type {
  CandidateDetails,
  CandidateInput,
  CandidateStatus,
  LinkedInCandidate,
} from './linkedin-candidates.ts';
export type { LinkedInAction, SendCheck } from './linkedin-checks.ts';
export { warmupCaps, weeklyCounts } from './linkedin-checks.ts';
export type { LinkedInAgent } from './linkedin-limits.ts';
export { ceilingText, type LinkedInSafety } from './linkedin-safety.ts';
export type { MessageActivity, SentMessage } from './message-views.ts';
export type { DraftInput, MessageStep, StoredMessage } from './messages.ts';
export { agentPageShare, type PageBudget, type PageBudgetOptions, type PageCeiling } from './page-budget.ts';
export { createResearchCache } from './research-cache.ts';
export { dmSendCapFor } from './send-cap.ts';
export type { SendRequest, StoredSendRequest } from './send-requests.ts';
export type { ConversationState, SocialRelationship } from './social-relationships.ts';
export { isSuppressed, parseProfileUrl, suppressedSlugs } from './suppression.ts';
export { normalize, valid } from './x-handles.ts';
export {
  createStore as createXRelationshipStore,
  hadLastLook,
  type XRelationshipStore,
} from './x-relationships.ts';
export { isXSuppressed, parseXHandle, suppressedXHandles } from './x-suppression.ts';

export type Outreach = ReturnType<typeof openOutreach>;

/** The application's service. `handlers` answers requests about the do-not-contact lists. */
export function createOutreach(host: Host) {
  const outreach = openOutreach(host.store.userDataDir);
  const handlers = createSuppressionRequests(host, outreach);
  return {
    ...outreach,
    handlers,
    forgetAgent: (agentId: string) =>
      outreach.forgetAgent(
        agentId,
        host.store.loadAgents().map(({ id }) => id),
      ),
    /** Adds a person to the do-not-contact list, as the user does in the window. */
    neverOnLinkedin: (input: string, name?: string) =>
      handlers['add-linkedin-suppression']?.({ input, name }, { via: 'app' }),
  };
}

/** Only the database, for a worker, a script or a test. The file is opened by the first operation. */
export function openOutreach(userDataDir?: string, { readOnly = false } = {}) {
  const connection = createConnection(databaseFile(userDataDir), readOnly);
  const xRelationships = oneStore(connection);
  const linkedinSafety = createLinkedInSafety(safetyFile(userDataDir));
  const accountBook = createAccountBook(connection);
  return {
    ...connection,
    /** The account book: everything that the user's accounts have sent. */
    accountBook,
    ...createProspects(connection),
    ...createEvaluations(connection),
    ...createMessages(connection, accountBook),
    ...createForgetting(connection),
    ...createMessageViews(connection),
    ...createSendRequests(connection),
    ...createCounters(connection),
    ...createResearchCache(connection),
    ...createThreadSources(connection),
    ...createLinkedInCandidates(connection),
    /** Conversations on all platforms, and what each account has done there. */
    social: createSocialRelationships(connection),
    /** Shared by all agents of an X account. */
    xRelationships,
    /** Limits shared by all agents of the LinkedIn account. */
    linkedinSafety,
    ...createPageBudgets(connection, xRelationships, linkedinSafety),
  };
}

function oneStore({ getDb }: Connection): () => XRelationshipStore {
  let store: XRelationshipStore | undefined;
  return () => {
    const db = getDb();
    if (store?.db !== db) store = createStore(db);
    return store;
  };
}
