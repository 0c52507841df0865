// The rows of an imported list, one by one, and the pause of the whole list.

import { type Handlers, orRefusal } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

/** Lists that are being worked on, by campaign; the row under way is finished after `cancelled`. */
export type ListDrains = Map<string, { cancelled: boolean }>;

export function listRowRequests(
  host: Host,
  { db, emailListDrains }: { db: EmailStore; emailListDrains: ListDrains },
): Handlers {
  return {
    'email-list-rows': orRefusal(
      ({ campaignId, statuses }) => ({
        ok: true,
        // Those that need the user may stand far down in a long list.
        rows: db.listRowsPage(campaignId, { statuses, limit: 500 }).rows,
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
      const drain = emailListDrains.get(campaignId);
      if (drain) drain.cancelled = true;
      db.updateCampaign(campaignId, { status: 'paused' });
      return { ok: true };
    }),
  };
}
