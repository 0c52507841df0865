// Counts what an agent has done today, and how many pages it may still load.

import { DAY, type Iso, type OutreachStats, todayKey } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { isoTime, localDay } from './values.ts';

/** A row of the table `daily_stats`. */
export interface DailyStats {
  agent_id: string;
  /** Local date. */
  date: string;
  prospects_added: number;
  pages_visited: number;
}

/** The numbers shown on the pages, as far as this database knows them. */
export type MessageCounts = Pick<
  OutreachStats,
  'queuedToday' | 'sentToday' | 'pending' | 'approved' | 'sent' | 'lastSentAt' | 'skipped' | 'pagesToday'
>;

export function createCounters({ getDb }: Connection) {
  const count = (sql: string, ...values: string[]) => getDb().get<{ n: number }>(sql, ...values)?.n ?? 0;

  const countCreatedToday = (agentId: string) => {
    const { from, to } = localDay();
    return count(
      'SELECT count(*) n FROM messages WHERE agent_id = ? AND created_at >= ? AND created_at < ?',
      agentId,
      from,
      to,
    );
  };

  const countSentToday = (agentId: string) => {
    const { from, to } = localDay();
    return count(
      `SELECT count(*) n FROM messages WHERE agent_id = ? AND sent_at >= ? AND sent_at < ? AND +status = 'sent'`,
      agentId,
      from,
      to,
    );
  };

  const lastSentAt = (agentId: string) =>
    getDb().get<{ at: string | null }>(
      `SELECT max(sent_at) at FROM messages WHERE agent_id = ? AND +status = 'sent'`,
      agentId,
    )?.at ?? null;

  const getDaily = (agentId: string): DailyStats => {
    const date = todayKey();
    const row = getDb().get<DailyStats>(
      'SELECT * FROM daily_stats WHERE agent_id = ? AND date = ?',
      agentId,
      date,
    );
    return row ?? { agent_id: agentId, date, prospects_added: 0, pages_visited: 0 };
  };

  const visitsSince = (agents: string | string[], windowMs: number) =>
    getDb().all<{ at: string }>(
      'SELECT at FROM page_visits WHERE agent_id IN (SELECT value FROM json_each(?)) AND at > ? ORDER BY at',
      JSON.stringify([agents].flat()),
      isoTime(Date.now() - windowMs),
    );

  return {
    countCreatedToday,

    hasDraftedSince: (agentId: string, at: Iso): boolean =>
      Boolean(
        getDb().get('SELECT 1 FROM messages WHERE agent_id = ? AND created_at > ? LIMIT 1', agentId, at),
      ),

    countSentToday,
    getDaily,

    /** Counts drafted people and loaded pages. Pages also count for the budget of the last hours. */
    bumpDaily(
      agentId: string,
      { prospects = 0, pages = 0 }: { prospects?: number; pages?: number } = {},
    ): void {
      const db = getDb();
      const now = Date.now();
      db.transaction(() => {
        db.run(
          `INSERT INTO daily_stats (agent_id, date, prospects_added, pages_visited) VALUES (?, ?, ?, ?)
           ON CONFLICT (agent_id, date) DO UPDATE SET
             prospects_added = prospects_added + excluded.prospects_added,
             pages_visited = pages_visited + excluded.pages_visited`,
          agentId,
          todayKey(),
          prospects,
          pages,
        );
        if (!(pages > 0)) return;
        for (let page = 0; page < pages; page++) {
          db.run('INSERT INTO page_visits (agent_id, at) VALUES (?, ?)', agentId, isoTime(now));
        }
        db.run('DELETE FROM page_visits WHERE agent_id = ? AND at < ?', agentId, isoTime(now - DAY));
      });
    },

    /** Exact for periods of up to a day. Pass all agents of an account, since sites count by account. */
    pagesInWindow: (agents: string | string[], windowMs: number) => visitsSince(agents, windowMs).length,

    /** When `need` more pages will fit under `cap` again; null when they fit now. */
    pageBudgetFreeAt(agents: string | string[], windowMs: number, cap: number, need: number): string | null {
      const visits = visitsSince(agents, windowMs);
      const room = cap - visits.length;
      if (room >= need) return null;
      const lastToLeave = visits[need - room - 1] ?? visits.at(-1);
      return lastToLeave ? isoTime(Date.parse(lastToLeave.at) + windowMs) : null;
    },

    /**
     * Drafts that wait for the user's decision. Not counted are those that wait for a follow-back, and those
     * written for another account.
     */
    waitingForUser: (agentId: string, account: string | null = null): number =>
      getDb().get<{ n: number }>(WAITING_FOR_USER, { agentId, account })?.n ?? 0,

    stats(agentId: string): MessageCounts {
      const byStatus = getDb().all<{ status: string; n: number }>(
        'SELECT status, count(*) n FROM messages WHERE agent_id = ? GROUP BY status',
        agentId,
      );
      const inStatus = (status: string) => byStatus.find((row) => row.status === status)?.n ?? 0;
      return {
        queuedToday: countCreatedToday(agentId),
        sentToday: countSentToday(agentId),
        pending: inStatus('pending_review'),
        approved: inStatus('approved'),
        sent: inStatus('sent'),
        lastSentAt: lastSentAt(agentId),
        skipped: inStatus('skipped'),
        pagesToday: getDaily(agentId).pages_visited,
      };
    },
  };
}

const WAITING_FOR_USER = `
  SELECT count(*) n FROM messages
  WHERE agent_id = :agentId AND (:account IS NULL OR account_key IS :account)
    AND (status = 'pending_review' OR (status = 'approved' AND follow_state IS NOT 'waiting'))`;
