// Budgets for the pages that agents load through an account. Sites limit the account and not the agent, so
// all agents of an account share the pages of an hour and a day. Restarting the application or changing the
// clock does not give them more.

import { DAY, HOUR, normHandle, tryOrLog } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { type LinkedInAgent, limitsFor } from './linkedin-limits.ts';
import type { LinkedInSafety } from './linkedin-safety.ts';
import { isoTime, localDay } from './values.ts';
import { limits } from './x-allowances.ts';
import type { XRelationshipStore } from './x-relationships.ts';

export interface PageCeiling {
  /**
   * The limit that was reached. `share`: the rest of the day is reserved for the account's other agents.
   * `window`: the last three hours, on LinkedIn. `pause`: the site has objected to something.
   */
  limit: 'run' | 'hour' | 'window' | 'share' | 'day' | 'pause';
  used: number;
  max: number;
  /** What the site objected to, for the user. */
  reason?: string;
}

/** Both functions return the limit that was reached; null when the pages fit. */
export interface AccountPages {
  /** Whether `count` more pages are left, apart from `reserve` pages for later steps. */
  look(count: number, reserve: number): PageCeiling | null;
  /** Takes all of these pages, or none if they do not fit. */
  take(count: number, reserve: number): PageCeiling | null;
}

/** The pages that one run may load. A page must be taken before it is loaded. */
export interface PageBudget {
  /** Pages loaded by this run. */
  used(): number;
  look(count?: number, reserve?: number): PageCeiling | null;
  take(count?: number, reserve?: number): PageCeiling | null;
  /** How many more this run could load now. */
  left(): number;
}

export type PageBudgetOptions =
  | {
      site: 'instagram';
      account: string;
      agentId: string;
      run: number;
      /** The maximum is 50. */
      hour: number;
      day: number;
      /** The other agents on this account, whether they are running or not. */
      peers?: number;
    }
  /** On X, the day is the UTC date. */
  | { site: 'x'; account: string; run: number; day: number }
  /** For LinkedIn, the application has its own limits for hours and days. */
  | { site: 'linkedin'; agent: LinkedInAgent; run: number };

/** The run's own limit is checked first, and then `account`. */
function createPageBudget(run: number, account: AccountPages): PageBudget {
  let used = 0;
  const inRun = (count: number, reserve: number): PageCeiling | null =>
    used + count + reserve > run ? { limit: 'run', used, max: run } : null;
  return {
    used: () => used,
    look: (count = 1, reserve = 0) => inRun(count, reserve) ?? account.look(count, reserve),
    take(count = 1, reserve = 0) {
      const ceiling = inRun(count, reserve) ?? account.take(count, reserve);
      if (!ceiling) used += count;
      return ceiling;
    },
    left() {
      let pages = run - used;
      while (pages > 0) {
        const ceiling = account.look(pages, 0);
        if (!ceiling) return pages;
        pages = Math.min(pages - 1, ceiling.max - ceiling.used);
      }
      return 0;
    },
  };
}

export function createPageBudgets(
  connection: Connection,
  xRelationships: () => XRelationshipStore,
  linkedin: Pick<LinkedInSafety, 'pages'>,
) {
  const accountOf = (options: PageBudgetOptions): AccountPages => {
    switch (options.site) {
      case 'linkedin':
        return careful(limitsFor(options.agent).pagesPerDay, linkedin.pages(options.agent));
      case 'x':
        return careful(options.day, xPages(xRelationships, options));
      case 'instagram':
        return careful(options.day, instagramPages(connection, options));
    }
  };
  return {
    pageBudget: (options: PageBudgetOptions): PageBudget => createPageBudget(options.run, accountOf(options)),
  };
}

/**
 * Each agent's share of an Instagram account's daily pages, so that some are left for agents that run later.
 */
export function agentPageShare(day: number, peers = 0): number {
  return Math.max(12, day - 15 * Math.max(0, Number(peers) || 0));
}

/** If the pages cannot be counted, none are left, to be safe. */
function careful(day: number, pages: AccountPages): AccountPages {
  const ask = (work: () => PageCeiling | null) => {
    const answer = tryOrLog('pages of an account', work);
    return answer === undefined ? { limit: 'day' as const, used: day, max: day } : answer;
  };
  return {
    look: (count, reserve) => ask(() => pages.look(count, reserve)),
    take: (count, reserve) => ask(() => pages.take(count, reserve)),
  };
}

/** Each page is stored as an entry in the list of the account's interactions. */
function instagramPages(
  { getDb }: Connection,
  { account, agentId, hour, day, peers }: Extract<PageBudgetOptions, { site: 'instagram' }>,
): AccountPages {
  const key = normHandle(account);

  const look = (count: number, reserve: number): PageCeiling | null => {
    const db = getDb();
    const now = Date.now();
    // Pages with a time in the future were loaded before the clock was set back, and count as well. Those
    // more than a day ahead would block the account for too long, so they are set to now.
    db.run(
      `UPDATE social_interactions SET happened_at = ? WHERE ${VISITS}`,
      isoTime(now),
      key,
      isoTime(now + DAY),
    );
    const midnight = localDay().from;
    const ceilings = [
      { limit: 'hour', max: Math.min(hour, 50), since: isoTime(now - HOUR), by: null },
      { limit: 'share', max: agentPageShare(day, peers), since: midnight, by: agentId },
      { limit: 'day', max: day, since: midnight, by: null },
    ] as const;
    for (const { limit, max, since, by } of ceilings) {
      const isKnown = db.beganAnewAt < Date.parse(since);
      const used = isKnown ? (db.get<{ n: number }>(COUNT, key, since, by)?.n ?? 0) : max;
      if (used + count + reserve > max) return { limit, used, max };
    }
    return null;
  };

  return {
    look,
    take: (count, reserve) =>
      getDb().transaction(() => {
        const ceiling = look(count, reserve);
        if (ceiling) return ceiling;
        for (let page = 0; page < count; page++) getDb().run(VISIT, key, key, agentId, isoTime());
        return null;
      }),
  };
}

function xPages(
  xRelationships: () => XRelationshipStore,
  { account, day }: Extract<PageBudgetOptions, { site: 'x' }>,
): AccountPages {
  const max = Math.min(day, limits.pages);
  const look = (count: number, reserve: number): PageCeiling | null => {
    const used = xRelationships().budget(account).pages;
    return used + count + reserve > max ? { limit: 'day', used, max } : null;
  };
  return {
    look,
    take: (count, reserve) =>
      xRelationships().db.transaction(() => {
        const ceiling = look(count, reserve);
        if (!ceiling) xRelationships().charge(account, max, count);
        return ceiling;
      }),
  };
}

const VISITS = `
  platform = 'instagram' AND account_key = ? AND action_type = 'page_visit' AND happened_at >= ?
  AND status = 'completed'`;

const COUNT = `
  SELECT count(*) n FROM social_interactions WHERE ${VISITS} AND agent_id IS coalesce(?, agent_id)`;

const VISIT = `
  INSERT INTO social_interactions (platform, identity_key, account_key, agent_id, action_type, status, happened_at)
  VALUES ('instagram', ?, ?, ?, 'page_visit', 'completed', ?)`;
