// Getting to know people on X before writing to them.

import type { Agent } from '../records/records.ts';
import type { MessageStatus, XRelationship } from './messaging.ts';
import { answers } from './request.ts';

/** An agent still being set up gets its companion when it is completed. */
export type RelationshipSetup = { agent: Agent } & (
  | { plannedCompanion: true; created?: undefined; companion?: undefined }
  | { created: boolean; companion?: { id: string; name: string }; plannedCompanion?: undefined }
);

export interface OneProspectRun {
  messageId: number | null;
  status: MessageStatus | null;
  relationship: XRelationship | null;
  /** Pages loaded today for the account, and by this run alone. */
  pages: number;
  pageLoadsThisRun: number;
  sentBefore: number;
  sentAfter: number;
  /** Why there is no draft. */
  reason: string | null;
}

export const prospectingRequests = {
  'configure-x-relationships': answers<
    { agentId: string; engage: boolean; follow: boolean; linkedAgentId?: string | null },
    RelationshipSetup
  >().as('configureXRelationships'),
  'run-x-relationship-once': answers<{ agentId: string; linkedAgentId: string }, OneProspectRun>().as(
    'runXRelationshipOnce',
  ),
};
