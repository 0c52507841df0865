// Which posts an X account has answered or is about to answer, over all its agents: never two
// replies to a post, and one reply to an author in seven days.

import type { Database } from '../store/store.ts';
import { DAY } from './values.ts';
import { normalize, valid } from './x-handles.ts';

const AUTHOR_REST = 7 * DAY;

/** `attempted` is set right before the reply is submitted: from then on it may be live. */
export type ReservationStatus = 'queued' | 'attempted' | 'confirmed' | 'cancelled';

export interface XReservation {
  account: string;
  post_id: string;
  /** The post's author. */
  handle: string;
  owner: string;
  status: ReservationStatus;
  /** When it was made or last changed. */
  at: number;
}

export function createXReplyLedger(db: Database, clock: () => number) {
  return {
    /** True when the post is the owner's to answer; false means "take the next post". */
    reserve(account: string, postId: string, handle: string, owner: string): boolean {
      if (!valid(account) || !/^\d+$/.test(postId)) return false;
      return db.transaction(() => {
        const key = normalize(account);
        const author = normalize(handle);
        const now = clock();
        const taken = db.get<XReservation>(
          'SELECT * FROM x_reply_reservations WHERE account = ? AND post_id = ?',
          key,
          postId,
        );
        if (taken) return taken.owner === owner && taken.status === 'queued';
        const answered = db.get(
          `SELECT 1 FROM x_reply_reservations
           WHERE account = ? AND handle = ? AND at > ? AND status <> 'cancelled' LIMIT 1`,
          key,
          author,
          now - AUTHOR_REST,
        );
        if (answered) return false;
        db.run(
          `INSERT INTO x_reply_reservations (account, post_id, handle, owner, status, at)
           VALUES (?, ?, ?, ?, 'queued', ?)`,
          key,
          postId,
          author,
          owner,
          now,
        );
        return true;
      });
    },

    /** Enters a draft made elsewhere; a post that is taken keeps its owner. */
    noteDraft(account: string, postId: string, handle: string, owner: string, at: number): void {
      db.run(
        `INSERT OR IGNORE INTO x_reply_reservations (account, post_id, handle, owner, status, at)
         VALUES (?, ?, ?, ?, 'queued', ?)`,
        normalize(account),
        postId,
        normalize(handle),
        owner,
        at,
      );
    },

    /** Who answers the post, and how far that has come. */
    reservation: (account: string, postId: string): XReservation | null =>
      db.get<XReservation>(
        'SELECT * FROM x_reply_reservations WHERE account = ? AND post_id = ?',
        normalize(account),
        postId,
      ) ?? null,

    /** The account answers this post already, or has answered its author in the last seven days. */
    isTaken(account: string, postId: string, handle: string): boolean {
      const row = db.get(
        `SELECT 1 FROM x_reply_reservations
         WHERE account = ? AND status <> 'cancelled' AND (post_id = ? OR (handle = ? AND at > ?)) LIMIT 1`,
        normalize(account),
        postId,
        normalize(handle),
        clock() - AUTHOR_REST,
      );
      return row !== undefined;
    },

    /** Gives a post back that was never answered. */
    releaseReservation(account: string, postId: string, owner: string): void {
      db.run(
        `DELETE FROM x_reply_reservations
         WHERE account = ? AND post_id = ? AND owner = ? AND status = 'queued'`,
        normalize(account),
        postId,
        owner,
      );
    },

    /** Of owners whose names begin like that: the application ended before they sent anything. */
    releaseInterrupted(ownerPrefix: string): void {
      db.run(
        "DELETE FROM x_reply_reservations WHERE status = 'queued' AND substr(owner, 1, ?) = ?",
        ownerPrefix.length,
        ownerPrefix,
      );
    },

    reservationStatus(account: string, postId: string, status: ReservationStatus): void {
      db.run(
        'UPDATE x_reply_reservations SET status = ?, at = ? WHERE account = ? AND post_id = ?',
        status,
        clock(),
        normalize(account),
        postId,
      );
    },

    /** Counted from local midnight, as the agents count their own replies. */
    repliesToday(account: string): number {
      const midnight = new Date(clock()).setHours(0, 0, 0, 0);
      const row = db.get<{ n: number }>(
        `SELECT count(*) n FROM x_reply_reservations
         WHERE account = ? AND at >= ? AND status IN ('attempted', 'confirmed')`,
        normalize(account),
        midnight,
      );
      return row?.n ?? 0;
    },
  };
}
