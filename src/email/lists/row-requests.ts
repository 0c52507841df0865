// The rows of an imported list, one by one, and the pause of the whole list.

import { type Handlers, orRefusal } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

/** Work on a list that the user asked for. */
export interface ListDrain {
  /** The work ends after the row under way. */
  cancelled: boolean;
  /** Only these rows are worked on, in the order in which they were asked for; absent: the whole list. */
  rows?: string[];
}

/** By campaign. */
export type ListDrains = Map<string, ListDrain>;

export interface ListRowServices {
  db: EmailStore;
  /** Ends what a campaign has under way; nothing more of it leaves. */
  stopCampaign(campaignId: string): void;
}

export function listRowRequests(host: Host, { db, stopCampaign }: ListRowServices): Handlers {
  return {
    'email-list-rows': orRefusal(
      // Rows that need the user may stand far down in a long list.
      ({ campaignId, ...wanted }) => ({
        ok: true,
        ...db.listRowsPage(campaignId, { ...wanted, limit: 500 }),
      }),
      { rows: [] },
    ),
    'email-list-row-skip': orRefusal(({ agentId, rowId }) => {
      if (db.getListRow(rowId)?.agent_id !== agentId) return { ok: false, error: 'List row not found' };
      db.skipListRow(rowId);
      host.emit('outreach-email-updated', { agentId });
      return { ok: true };
    }),
    'email-list-pause': orRefusal(({ campaignId }) => {
      db.updateCampaign(campaignId, { status: 'paused' });
      stopCampaign(campaignId);
      return { ok: true };
    }),
  };
}
