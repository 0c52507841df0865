// Drafts in the queue.

import type { QueueSource } from '../queue/queue.ts';
import { approvalAgents, draftsOf, findDraft, keyOf, readAllDrafts } from './book.ts';
import { capRow } from './cap.ts';
import { generateControls } from './generating.ts';
import { draftRow } from './row.ts';

export const draftSource: QueueSource = {
  agents: approvalAgents,
  count: (agentId) => draftsOf(agentId).length,
  items: (agents) =>
    agents.flatMap(({ id: agentId }) =>
      draftsOf(agentId).map((draft) => ({
        key: keyOf(agentId, draft.id),
        agentId,
        rank: 0,
        at: draft.generatedAt || 0,
        row: (isCurrent) => draftRow(agentId, findDraft(agentId, draft.id) ?? draft, isCurrent),
      })),
    ),
  load: readAllDrafts,
  bar: (agentId) => [generateControls(agentId), capRow(agentId)],
};
