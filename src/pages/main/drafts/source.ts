// Adds drafts to the queue.

import type { PendingDraft } from '../../../shared/shared.ts';
import type { QueueRow, QueueSource } from '../queue/queue.ts';
import { capRow } from './cap.ts';
import { generateControls } from './generating.ts';
import { approvalAgents, draftsFailed, draftsOf, findDraft, keyOf, readAllDrafts } from './known-drafts.ts';
import { damagedRow, draftRow } from './row.ts';

/** A damaged draft must not hide the others. */
function rowOf(agentId: string, draft: PendingDraft, isCurrent: boolean): QueueRow {
  try {
    // Whatever draftRow throws while it builds the row ends in the catch below, so the rows of the
    // other drafts are still built.
    return draftRow(agentId, draft, isCurrent);
  } catch {
    return damagedRow(agentId, draft);
  }
}

export const draftSource: QueueSource = {
  agents: approvalAgents,
  // Counts the same list that items uses, damaged drafts included.
  count: (agentId) => draftsOf(agentId).length,
  items: (agents) =>
    agents.flatMap(({ id: agentId }) =>
      draftsOf(agentId).map((draft) => ({
        key: keyOf(agentId, draft.id),
        agentId,
        rank: 0,
        at: draft.generatedAt || 0,
        // The draft is looked up again whenever the row is built, so changes since the list was
        // made are shown. If it has gone meanwhile, the copy from the list is used.
        row: (isCurrent) => rowOf(agentId, findDraft(agentId, draft.id) ?? draft, isCurrent),
      })),
    ),
  load: readAllDrafts,
  hasFailed: draftsFailed,
  bar: (agentId) => [generateControls(agentId), capRow(agentId)],
};
