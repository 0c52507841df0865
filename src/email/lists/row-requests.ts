// Requests about single rows of an imported list, and for pausing the whole list.

import { type Handlers, orRefusal } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

/** Work on a list at the user's request. */
export interface ListDrain {
  /** The work ends after the current row. */
  cancelled: boolean;
  /** Only these rows, in the order in which they were requested. Absent: the whole list. */
  rows?: string[];
}

/** By campaign. */
export type ListDrains = Map<string, ListDrain>;

export interface ListRowServices {
  db: EmailStore;
  /** Cancels everything that the campaign has planned, so that no more of its e-mails are sent. */
  stopCampaign(campaignId: string): void;
}

export function listRowRequests(host: Host, { db, stopCampaign }: ListRowServices): Handlers {
  return {
    'email-list-rows': orRefusal(
      // A large limit, since rows that need the user may be far down in a long list.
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
