// The reply and the follow with which agents get in contact with people on X. Each is stored before it
// happens, so that it is not repeated if its result is unknown.

import type { Database } from '../store/store.ts';
import { normalize } from './x-handles.ts';

export interface XAction {
  /** A random UUID. */
  id: string;
  account: string;
  handle: string;
  kind: 'reply' | 'follow';
  status: 'attempted' | 'queued' | 'confirmed' | 'uncertain' | 'failed' | 'cancelled';
  at: number;
  detail: string | null;
}

export function createXActions(db: Database, clock: () => number) {
  return {
    /** Returns the new action's id; null when an earlier action of this kind may have succeeded. */
    recordAction(account: string, handle: string, kind: XAction['kind']): string | null {
      const id = crypto.randomUUID();
      const { changes } = db.run(RECORD_ACTION, {
        id,
        account: normalize(account),
        handle: normalize(handle),
        kind,
        now: clock(),
      });
      return changes > 0 ? id : null;
    },

    finishAction(id: string, status: XAction['status'], detail: string | null = null): void {
      db.run('UPDATE x_relationship_actions SET status = ?, detail = ? WHERE id = ?', status, detail, id);
    },

    /** The oldest first. */
    actions: (account: string, handle: string) =>
      db.all<XAction>(
        'SELECT * FROM x_relationship_actions WHERE account = ? AND handle = ? ORDER BY at, rowid',
        normalize(account),
        normalize(handle),
      ),
  };
}

const RECORD_ACTION = `
  INSERT INTO x_relationship_actions (id, account, handle, kind, status, at)
  SELECT :id, :account, :handle, :kind, 'attempted', :now
  WHERE NOT EXISTS (SELECT 1 FROM x_relationship_actions
    WHERE account = :account AND handle = :handle AND kind = :kind
      AND status IN ('attempted', 'uncertain', 'confirmed', 'queued'))`;
