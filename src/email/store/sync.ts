// Finds rows, including deleted ones, that have changed since they were last copied into the user's own
// database.

import type { Connection } from './connection.ts';
import type { EmailMessage } from './messages.ts';
import type { EmailProspect } from './prospects.ts';

interface Copied {
  prospects: EmailProspect;
  messages: EmailMessage;
}

export function createSync({ getDb }: Connection) {
  return {
    getSyncMeta: (key: string): string | null =>
      getDb().get<{ value: string | null }>('SELECT value FROM sync_meta WHERE key = ?', key)?.value ?? null,

    setSyncMeta(key: string, value: string): void {
      getDb().run(
        'INSERT INTO sync_meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
        key,
        value,
      );
    },

    forgetSyncMeta(prefix: string): void {
      getDb().run('DELETE FROM sync_meta WHERE substr(key, 1, length(?1)) = ?1', prefix);
    },

    /** The next rows after the last copied one, which is identified by its time and id. */
    listChangedSince<Table extends keyof Copied>(
      table: Table,
      time?: string | null,
      id?: string | null,
      limit = 200,
    ): Copied[Table][] {
      if (table !== 'prospects' && table !== 'messages') throw new Error(`Not a syncable table: ${table}`);
      return getDb().all<Copied[Table]>(
        `SELECT * FROM ${table} WHERE (updated_at, id) > (?, ?) ORDER BY updated_at, id LIMIT ?`,
        time ?? '',
        id ?? '',
        limit,
      );
    },
  };
}
