// Entries of the account book that lie in the future: either the clock was ahead when they were made, or it is
// behind now, perhaps only until the computer has found the network. Nobody can tell which at that moment.

import { DAY, type Ms } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';

/** A clock that has gone on for this long without reaching the time of an entry is right. */
const CERTAIN_AFTER = 7 * DAY;

/**
 * Dates future entries and rests to now, so that they count, but do not block the account until then. They get
 * their own time back if the clock reaches it soon. Returns when to call this again.
 */
export function dateAnew(db: Database, now: Ms): Ms {
  return db.transaction(() => {
    const certain = now - CERTAIN_AFTER;
    db.run('UPDATE account_book SET at = was_at, was_at = NULL WHERE was_at <= ?', now);
    // With the plus, SQLite looks through the few entries that were dated anew, and not through all earlier ones.
    db.run('UPDATE account_book SET was_at = NULL WHERE was_at IS NOT NULL AND +at <= ?', certain);
    db.run('UPDATE account_book SET was_at = coalesce(was_at, at), at = ?1 WHERE at > ?1', now);
    db.run(
      'UPDATE account_rests SET until = until - at + was_at, at = was_at, was_at = NULL WHERE was_at <= ?',
      now,
    );
    db.run('UPDATE account_rests SET was_at = NULL WHERE was_at IS NOT NULL AND at <= ?', certain);
    db.run(
      'UPDATE account_rests SET until = until - at + ?1, was_at = coalesce(was_at, at), at = ?1 WHERE at > ?1',
      now,
    );
    const next = db.get<{ at: Ms | null }>(
      `SELECT min(min(was_at, at + ?)) at
       FROM (SELECT at, was_at FROM account_book UNION ALL SELECT at, was_at FROM account_rests)
       WHERE was_at IS NOT NULL`,
      CERTAIN_AFTER,
    );
    return next?.at ?? Infinity;
  });
}
