// A LinkedIn agent's stored pool of people, so that later runs can continue without a new search.

import { type CandidateStatus as CountedStatus, DAY, HOUR } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { slugKey } from './handles.ts';
import { given, isoTime, json, rowLimit } from './values.ts';

/**
 * In rows the status is spelled `pending_invitation`, while the counts use `pendingInvitation`.
 * `linkedinCandidateStats` translates between the two, so a new status has to be added there as
 * well.
 */
export type CandidateStatus = Exclude<CountedStatus, 'pendingInvitation'> | 'pending_invitation';

/** A row of the table `linkedin_candidates`, with its JSON columns as text. */
export interface LinkedInCandidate {
  /**
   * Together with `prospect_key` this identifies a row, so two agents can each hold the same
   * person with a separate status and score.
   */
  agent_id: string;
  /**
   * The slug as `slugKey` returns it, without the `linkedin:` prefix that `storageHandle` adds.
   * Lookups with a raw slug would miss rows.
   */
  prospect_key: string;
  profile_url: string;
  display_name: string | null;
  status: CandidateStatus;
  source_type: string | null;
  source_role: string | null;
  source_url: string | null;
  source_context: string | null;
  topic: string | null;
  profile_json: string | null;
  score: number | null;
  score_reasoning: string | null;
  action_type: 'direct_message' | 'connection_request' | null;
  relationship_snapshot: string | null;
  drafted_message_id: number | null;
  /**
   * Set on insert only. Finding a known person again leaves it unchanged.
   */
  discovered_at: string;
  /**
   * Null until an update passes `researched: true`. In SQL a comparison with null is not true, so
   * the age rule in `refreshStaleLinkedInCandidates` skips such rows.
   */
  researched_at: string | null;
  /**
   * Every write renews it. For `researching` rows it also tells how long ago the work began or
   * last changed.
   */
  updated_at: string;
}

/** A person found by a search; `key` is the profile's slug. */
export interface CandidateInput {
  key?: string | null;
  prospectKey?: string | null;
  /**
   * Without an address the person is skipped and not counted.
   */
  profileUrl?: string | null;
  name?: string | null;
  displayName?: string | null;
  sourceType?: string | null;
  sourceRole?: string | null;
  sourceUrl?: string | null;
  /** What the person wrote or did where they were found. */
  hook?: string | null;
  sourceContext?: string | null;
  topic?: string | null;
}

/** Missing fields keep their stored value. */
export interface CandidateDetails {
  displayName?: string | null;
  /**
   * Its `name` becomes the display name when `displayName` is missing.
   */
  profile?: { name?: string | null; [more: string]: unknown } | null;
  score?: number | null;
  reasoning?: string | null;
  actionType?: 'direct_message' | 'connection_request' | null;
  relationship?: object | null;
  /** The profile was read just now. */
  researched?: boolean;
}

/**
 * Rows are added by a search, move on through `updateLinkedInCandidate` and
 * `markLinkedInCandidateDrafted`, and can return to `discovered` through the refresh. No method
 * checks the previous status, so callers are responsible for the order. The database is requested
 * inside each method, not when this object is created.
 */
export function createLinkedInCandidates({ getDb }: Connection) {
  const getLinkedInCandidate = (agentId: string, key: string): LinkedInCandidate | null =>
    getDb().get<LinkedInCandidate>(
      'SELECT * FROM linkedin_candidates WHERE agent_id = ? AND prospect_key = ?',
      agentId,
      slugKey(key),
    ) ?? null;

  return {
    getLinkedInCandidate,

    /** Returns how many of these people are new to the agent. Known people keep their status. */
    saveLinkedInCandidates(agentId: string, candidates: CandidateInput[]): number {
      const db = getDb();
      const now = isoTime();
      return db.transaction(() => {
        let added = 0;
        for (const candidate of candidates) {
          // Different spellings must lead to one row: `jos%C3%A9` and `josé` both become
          // `jos%c3%a9`. `prospectKey` counts only if `key` gives an empty slug.
          const key = slugKey(candidate.key) || slugKey(candidate.prospectKey);
          if (!key || !candidate.profileUrl) continue;
          // Has to run before the insert, after which the row would always be found. A person
          // listed twice is counted once, since the second lookup sees the first insert.
          if (!getLinkedInCandidate(agentId, key)) added++;
          db.run(SAVE, {
            agentId,
            key,
            profileUrl: candidate.profileUrl,
            name: given(candidate.name) ?? given(candidate.displayName),
            sourceType: given(candidate.sourceType),
            sourceRole: given(candidate.sourceRole),
            sourceUrl: given(candidate.sourceUrl),
            context: given(candidate.hook) ?? given(candidate.sourceContext),
            topic: given(candidate.topic),
            now,
          });
        }
        return added;
      });
    },

    /**
     * For the status `qualified`, those with the best score; for any other, the most promising ones that were
     * not looked at yet.
     */
    listLinkedInCandidates: (agentId: string, status: CandidateStatus, limit?: number) =>
      getDb().all<LinkedInCandidate>(
        status === 'qualified' ? BEST_QUALIFIED : MOST_PROMISING,
        agentId,
        rowLimit(limit, 20, 100),
      ),

    updateLinkedInCandidate(
      agentId: string,
      key: string,
      status: CandidateStatus,
      details: CandidateDetails = {},
    ): void {
      // An unknown person matches no row, and nothing is inserted or reported.
      getDb().run(UPDATE, {
        agentId,
        key: slugKey(key),
        status,
        name: given(details.displayName) ?? given(details.profile?.name),
        profile: json(details.profile),
        score: given(details.score),
        reasoning: given(details.reasoning),
        actionType: given(details.actionType),
        relationship: json(details.relationship),
        researchedAt: details.researched === true ? isoTime() : null,
        now: isoTime(),
      });
    },

    // The only method here that sets `drafted_message_id`. A later status change leaves that
    // number in place.
    markLinkedInCandidateDrafted(agentId: string, key: string, messageId: number): void {
      getDb().run(
        `UPDATE linkedin_candidates SET status = 'drafted', drafted_message_id = ?, updated_at = ?
         WHERE agent_id = ? AND prospect_key = ?`,
        messageId,
        isoTime(),
        agentId,
        slugKey(key),
      );
    },

    /** `usable` people are those with whom a run can continue without a new search. */
    linkedinCandidateStats(agentId: string): Record<CountedStatus | 'usable', number> {
      const rows = getDb().all<{ status: CandidateStatus; n: number }>(
        'SELECT status, count(*) n FROM linkedin_candidates WHERE agent_id = ? GROUP BY status',
        agentId,
      );
      // Grouping returns no row for a status that nobody has, hence the 0.
      const count = (status: CandidateStatus) => rows.find((row) => row.status === status)?.n ?? 0;
      // `usable` overlaps with the other counts: 12 discovered, 3 qualified and 4 researching give
      // 15.
      return {
        discovered: count('discovered'),
        researching: count('researching'),
        qualified: count('qualified'),
        drafted: count('drafted'),
        rejected: count('rejected'),
        unreachable: count('unreachable'),
        pendingInvitation: count('pending_invitation'),
        contacted: count('contacted'),
        usable: count('discovered') + count('qualified'),
      };
    },

    // Tells when someone new was last added, not when the last search ran: a search that finds
    // only known people does not change it.
    latestLinkedInDiscoveryAt: (agentId: string): string | null =>
      getDb().get<{ at: string | null }>(
        'SELECT max(discovered_at) at FROM linkedin_candidates WHERE agent_id = ?',
        agentId,
      )?.at ?? null,

    /**
     * Puts people back into the pool whose research is too old, or was interrupted when a run was stopped.
     * Returns their number.
     */
    refreshStaleLinkedInCandidates(agentId: string, maxAgeDays?: number): number {
      // Missing, invalid or 0 becomes 14 days; 0.5 or -3 becomes 1.
      const days = Math.max(Number(maxAgeDays) || 14, 1);
      // Drafted, rejected and contacted people are never put back. Interrupted research is
      // recognised by an hour without an update, so longer work on one person must renew
      // `updated_at`. The old profile and score stay until new ones replace them.
      return getDb().run(
        `UPDATE linkedin_candidates SET status = 'discovered', updated_at = ?
         WHERE agent_id = ? AND (
           (status IN ('qualified', 'unreachable', 'pending_invitation') AND researched_at < ?)
           OR (status = 'researching' AND updated_at < ?))`,
        isoTime(),
        agentId,
        isoTime(Date.now() - days * DAY),
        isoTime(Date.now() - HOUR),
      ).changes;
    },
  };
}

/**
 * `excluded` is the new row, and a bare column name is the stored one. The address is always
 * replaced, since the caller skips people without one. `status` is not listed, so new rows get the
 * table's default and known ones keep theirs.
 */
const SAVE = `
  INSERT INTO linkedin_candidates (agent_id, prospect_key, profile_url, display_name, source_type, source_role,
    source_url, source_context, topic, discovered_at, updated_at)
  VALUES (:agentId, :key, :profileUrl, :name, :sourceType, :sourceRole, :sourceUrl, :context, :topic, :now, :now)
  ON CONFLICT (agent_id, prospect_key) DO UPDATE SET
    profile_url = excluded.profile_url,
    display_name = coalesce(excluded.display_name, display_name),
    source_type = coalesce(excluded.source_type, source_type),
    source_role = coalesce(excluded.source_role, source_role),
    source_url = coalesce(excluded.source_url, source_url),
    source_context = coalesce(excluded.source_context, source_context),
    topic = coalesce(excluded.topic, topic),
    updated_at = excluded.updated_at`;

/**
 * Null means "keep", so these details can be replaced but not cleared. Status and `updated_at` are
 * always overwritten.
 */
const UPDATE = `
  UPDATE linkedin_candidates SET
    status = :status,
    display_name = coalesce(:name, display_name),
    profile_json = coalesce(:profile, profile_json),
    score = coalesce(:score, score),
    score_reasoning = coalesce(:reasoning, score_reasoning),
    action_type = coalesce(:actionType, action_type),
    relationship_snapshot = coalesce(:relationship, relationship_snapshot),
    researched_at = coalesce(:researchedAt, researched_at),
    updated_at = :now
  WHERE agent_id = :agentId AND prospect_key = :key`;

/**
 * With equal scores, the research that will expire first comes first. It takes the same two
 * parameters in the same order as `MOST_PROMISING`, because one call serves both.
 */
const BEST_QUALIFIED = `
  SELECT * FROM linkedin_candidates WHERE agent_id = ? AND status = 'qualified'
  ORDER BY score DESC, researched_at LIMIT ?`;

/**
 * `IS` yields 0 for a missing source type, where `=` would yield null. An engaged author therefore
 * comes before a commenter from any other source; the role only decides within each group, then
 * the earliest discovery.
 */
const MOST_PROMISING = `
  SELECT * FROM linkedin_candidates WHERE agent_id = ? AND status = 'discovered'
  ORDER BY source_type IS 'engaged' DESC,
    CASE source_role WHEN 'commenter' THEN 0 WHEN 'author' THEN 1 ELSE 2 END, discovered_at
  LIMIT ?`;
