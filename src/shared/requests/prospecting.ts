// Interacting with people on X before writing to them.

import type { Agent } from '../records/records.ts';
import type { MessageStatus, XRelationship } from './messaging.ts';
import { answers } from './request.ts';

/** For an agent that is still being set up, the companion is created at the end of the set-up. */
export type RelationshipSetup = { agent: Agent } & (
  | { plannedCompanion: true; created?: undefined; companion?: undefined }
  | { created: boolean; companion?: { id: string; name: string }; plannedCompanion?: undefined }
);

export interface OneProspectRun {
  messageId: number | null;
  status: MessageStatus | null;
  relationship: XRelationship | null;
  /** Pages loaded today for the account, and those of this run. */
  pages: number;
  pageLoadsThisRun: number;
  sentBefore: number;
  sentAfter: number;
  /** Why no draft was written. */
  reason: string | null;
}

export const prospectingRequests = {
  'configure-x-relationships': answers<
    { agentId: string; engage: boolean; follow: boolean; linkedAgentId?: string | null },
    RelationshipSetup
  >().as('configureXRelationships'),
  'run-x-relationship-once': answers<{ agentId: string; linkedAgentId: string }, OneProspectRun>().unsentAs(
    'runXRelationshipOnce',
  ),
};
