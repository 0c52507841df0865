// A shared cache of what agents have read about people, posts and companies. Entries are never deleted; each
// caller decides how old one may be.

import { DAY } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { isoTime } from './values.ts';

export function createResearchCache({ getDb }: Connection) {
  return {
    /** Null when there is no entry, or only one that is too old. */
    cacheGet<T = unknown>(key: string, maxAgeDays: number): T | null {
      const entry = getDb().get<{ payload: string; fetched_at: string }>(
        'SELECT payload, fetched_at FROM research_cache WHERE cache_key = ?',
        key,
      );
      if (!entry || Date.now() - Date.parse(entry.fetched_at) > maxAgeDays * DAY) return null;
      try {
        return JSON.parse(entry.payload);
      } catch {
        return null;
      }
    },

    cacheSet(key: string, value: unknown): void {
      getDb().run(
        `INSERT INTO research_cache (cache_key, payload, fetched_at) VALUES (?, ?, ?)
         ON CONFLICT (cache_key) DO UPDATE SET payload = excluded.payload, fetched_at = excluded.fetched_at`,
        key,
        JSON.stringify(value ?? null),
        isoTime(),
      );
    },
  };
}
