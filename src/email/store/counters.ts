// Counts what agents, mailboxes and paid look-ups did today. The counters start from zero at the user's
// midnight.

import { type Iso, todayKey } from '../../shared/shared.ts';
import { localDay } from '../../store/store.ts';
import type { Connection } from './connection.ts';

/**
 * One row for each agent and day. It exists only once something was counted on that day.
 */
export interface EmailDay {
  agent_id: string;
  date: string;
  discovered: number;
  drafted: number;
  pages_visited: number;
}

/**
 * Nothing is reset at midnight: the date is part of each key, so a new day simply finds no row
 * yet. Rows of earlier days stay.
 */
export function createCounters({ getDb }: Connection) {
  // The date is read once, so that the query and the substitute row name the same day even around
  // midnight.
  const getDaily = (agentId: string): EmailDay => {
    const date = todayKey();
    const row = getDb().get<EmailDay>(
      'SELECT * FROM daily_stats WHERE agent_id = ? AND date = ?',
      agentId,
      date,
    );
    // Only returned, not stored. The first `bumpDaily` of the day creates the row.
    return row ?? { agent_id: agentId, date, discovered: 0, drafted: 0, pages_visited: 0 };
  };

  /** How many first e-mails were drafted since then. Follow-ups do not count. */
  const draftedSince = (agentId: string, at: Iso, campaignId: string | null = null): number =>
    getDb().get<{ n: number }>(
      `SELECT count(*) n FROM messages
       WHERE agent_id = ? AND created_at >= ? AND campaign_id = coalesce(?, campaign_id) AND sequence_step = 0
         AND deleted_at IS NULL`,
      agentId,
      at,
      campaignId,
    )?.n ?? 0;

  return {
    getDaily,

    // The numbers are added to those of today, and omitted ones add 0. With 4 drafted so far, `{
    // drafted: 1 }` makes 5 and leaves the other two as they are.
    bumpDaily(agentId: string, { discovered = 0, drafted = 0, pages = 0 } = {}): void {
      // On a conflict, the bare column is the stored number and `excluded` the one passed in.
      // Adding within one statement avoids a gap between reading and writing.
      getDb().run(
        `INSERT INTO daily_stats (agent_id, date, discovered, drafted, pages_visited) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (agent_id, date) DO UPDATE SET discovered = discovered + excluded.discovered,
           drafted = drafted + excluded.drafted, pages_visited = pages_visited + excluded.pages_visited`,
        agentId,
        todayKey(),
        discovered,
        drafted,
        pages,
      );
    },

    /** How many first e-mails the campaign has drafted today. */
    draftedToday: (agentId: string, campaignId: string): number =>
      draftedSince(agentId, localDay().from, campaignId),

    draftedSince,

    // Counted under the id of the mailbox. `accountSentToday` later adds up the ids that share an
    // address.
    bumpAccountSent(accountId: string): void {
      getDb().run(
        `INSERT INTO account_daily (account_id, date, sent) VALUES (?, ?, 1)
         ON CONFLICT (account_id, date) DO UPDATE SET sent = sent + 1`,
        accountId,
        todayKey(),
      );
    },

    /**
     * Counted by address, as providers do. Deleting a mailbox and adding it again does not reset its limit.
     */
    accountSentToday: (accountId: string): number =>
      getDb().get<{ sent: number | null }>(
        `SELECT sum(sent) AS sent FROM account_daily
         WHERE date = :today AND (account_id = :accountId OR account_id IN (
           SELECT other.id FROM email_accounts other JOIN email_accounts present ON present.id = :accountId
           WHERE other.from_email = present.from_email))`,
        { accountId, today: todayKey() },
      )?.sent ?? 0,

    // The provider's name is the key as it stands, so `enrichmentCallsToday` has to be asked with
    // the same spelling.
    bumpEnrichment(provider: string): void {
      getDb().run(
        `INSERT INTO enrichment_daily (provider, date, calls) VALUES (?, ?, 1)
         ON CONFLICT (provider, date) DO UPDATE SET calls = calls + 1`,
        provider,
        todayKey(),
      );
    },

    // No sum is needed, as a provider has a single row for each day; without one, the answer is 0.
    enrichmentCallsToday: (provider: string): number =>
      getDb().get<{ calls: number }>(
        'SELECT calls FROM enrichment_daily WHERE provider = ? AND date = ?',
        provider,
        todayKey(),
      )?.calls ?? 0,
  };
}
