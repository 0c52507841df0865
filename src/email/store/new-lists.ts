// Stores a new list completely or not at all. Since it has many rows, they are written in portions, and the
// campaign stays hidden until the last one is stored.

import { type Database, inChunks, isoTime } from '../../store/store.ts';
import type { NewCampaign } from './campaigns.ts';
import type { Connection } from './connection.ts';
import { forgetListRows } from './forgetting.ts';
import type { ListRowInput } from './list-rows.ts';

const AT_ONCE = 50;

interface Storing {
  createCampaign(campaign: NewCampaign): string;
  insertListRows(campaignId: string, agentId: string, rows: ListRowInput[]): number;
}

export function createNewLists({ getDb }: Connection, { createCampaign, insertListRows }: Storing) {
  const setHidden = (id: string, isHidden: boolean) =>
    getDb().run(
      'UPDATE campaigns SET deleted_at = ?1, updated_at = ?2 WHERE id = ?3',
      isHidden ? isoTime() : null,
      isoTime(),
      id,
    );

  async function addListRows(campaignId: string, agentId: string, rows: ListRowInput[]): Promise<void> {
    const parts = Array.from({ length: Math.ceil(rows.length / AT_ONCE) }, (_, part) =>
      rows.slice(part * AT_ONCE, (part + 1) * AT_ONCE),
    );
    await inChunks(parts, (part) => insertListRows(campaignId, agentId, part));
  }

  return {
    addListRows,

    /** Returns the new campaign's id. */
    async createList(campaign: NewCampaign, rows: ListRowInput[]): Promise<string> {
      const db = getDb();
      const id = db.transaction(() => {
        const id = createCampaign(campaign);
        setHidden(id, true);
        return id;
      });
      try {
        await addListRows(id, campaign.agentId, rows);
      } catch (error) {
        forgetListRows(db, id);
        throw error;
      }
      setHidden(id, false);
      return id;
    },
  };
}

/**
 * After a crash: deletes lists that were not stored completely, and puts back rows that were being worked on.
 */
export function settleInterruptedLists(db: Database): void {
  db.transaction(() => {
    // The plus makes SQLite use the index of these few rows.
    db.run(
      `UPDATE list_rows SET status = 'pending', claimed_at = NULL, updated_at = ?
       WHERE status = 'processing' AND +deleted_at IS NULL`,
      isoTime(),
    );
    const half = db.all<{ id: string }>(
      `SELECT id FROM campaigns WHERE deleted_at IS NOT NULL
         AND EXISTS (SELECT 1 FROM list_rows WHERE campaign_id = campaigns.id AND deleted_at IS NULL)`,
    );
    for (const { id } of half) forgetListRows(db, id);
  });
}
