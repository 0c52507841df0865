// The daily limits of an X account for all its agents together. The day is the UTC date. Setting the clock
// back does not give more.

import { DAY, HOUR } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { normalize, valid } from './x-handles.ts';

export const limits = {
  /** The number of people with whom an account may get in contact in a day. */
  newPerDay: 3,
  /** The number of people with whom an account may be getting in contact at the same time. */
  active: 21,
  /** The number of people who are checked in one round. */
  checks: 2,
  /** The number of pages that an account may load in a day. */
  pages: 70,
} as const;

export interface XBudget {
  account: string;
  /** The UTC date. */
  day: string;
  pages: number;
  relationships: number;
}

export function createXAllowances(db: Database, clock: () => number) {
  const dateOf = (time: number) => new Date(time).toISOString().slice(0, 10);

  const budget = (account: string): XBudget => {
    const key = normalize(account);
    const [today, tomorrow] = [dateOf(clock()), dateOf(clock() + DAY)];
    const latest = () =>
      db.get<XBudget>(
        'SELECT * FROM x_account_budget WHERE account = ? AND day >= ? ORDER BY day DESC LIMIT 1',
        key,
        today,
      );
    // A date after tomorrow comes from a wrong clock.
    db.run(
      'UPDATE OR REPLACE x_account_budget SET day = ? WHERE account = ? AND day > ?',
      tomorrow,
      key,
      tomorrow,
    );
    const known = latest();
    if (known) return known;
    // A damaged file was replaced today. What was used today is unknown, so the limits count as reached.
    const isLost = dateOf(db.beganAnewAt) === today;
    db.run(
      'INSERT OR IGNORE INTO x_account_budget (account, day, pages, relationships) VALUES (?, ?, ?, ?)',
      key,
      today,
      isLost ? limits.pages : 0,
      isLost ? limits.newPerDay : 0,
    );
    return latest() as XBudget;
  };

  /** A time more than a day ahead was stored before the clock was set back. */
  const forgetWrongTurns = (key: string) =>
    db.run('DELETE FROM x_relationship_dispatch WHERE account = ? AND next_at > ?', key, clock() + DAY);

  return {
    budget,

    countRelationship(account: string): void {
      const { account: key, day } = budget(account);
      db.run(
        'UPDATE x_account_budget SET relationships = relationships + 1 WHERE account = ? AND day = ?',
        key,
        day,
      );
    },

    /** Counts pages. If they would exceed the limit, returns false and counts nothing. */
    charge(account: string, totalCeiling: number = limits.pages, count = 1): boolean {
      if (!Number.isInteger(count) || count < 1) throw new Error('Invalid page count');
      return db.transaction(() => {
        const { account: key, day, pages } = budget(account);
        if (!(pages + count <= Math.min(limits.pages, totalCeiling))) return false;
        db.run(
          'UPDATE x_account_budget SET pages = pages + ? WHERE account = ? AND day = ?',
          count,
          key,
          day,
        );
        return true;
      });
    },

    /** Reserves the account's only round of checks in this hour. False when there was one already. */
    claimDispatch(account: string): boolean {
      if (!valid(account)) return false;
      return db.transaction(() => {
        const key = normalize(account);
        const now = clock();
        forgetWrongTurns(key);
        const waiting = db.get(
          'SELECT 1 FROM x_relationship_dispatch WHERE account = ? AND next_at > ?',
          key,
          now,
        );
        if (waiting) return false;
        db.run(
          `INSERT INTO x_relationship_dispatch (account, next_at) VALUES (?, ?)
           ON CONFLICT (account) DO UPDATE SET next_at = excluded.next_at`,
          key,
          now + HOUR,
        );
        return true;
      });
    },
  };
}
