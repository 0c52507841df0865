// The people and companies of imported lists, which are worked through one by one. A row is claimed before
// any slow work begins, so that two workers never get the same one.

import { randomUUID } from 'node:crypto';
import type {
  CampaignStatus,
  ListFunnel,
  ListMeta,
  ListOverview,
  ListRow,
  ListRowStatus,
} from '../../shared/shared.ts';
import { isoTime, rowLimit } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { forgetListRows } from './forgetting.ts';
import { normDomain, normEmail, parsed } from './values.ts';

/** A row of the table `list_rows`. */
export interface StoredListRow {
  id: string;
  campaign_id: string;
  agent_id: string;
  /** The position in the list, from 0. */
  row_index: number;
  /** The columns that the user has chosen, as they were imported. */
  raw_json: string;
  company: string | null;
  domain: string | null;
  contact_name: string | null;
  contact_email: string | null;
  title: string | null;
  linkedin_url: string | null;
  external_source: string | null;
  external_ref: string | null;
  /**
   * `findListDuplicate` compares this with the identity keys of a new person.
   */
  identity_key: string | null;
  signals: string | null;
  location: string | null;
  status: ListRowStatus;
  /**
   * Replaced by each result, even with nothing, and cleared when the row is queued again.
   */
  fail_reason: string | null;
  found_name: string | null;
  found_email: string | null;
  icp_score: number | null;
  prospect_id: string | null;
  message_id: string | null;
  /** 1: a draft is written even if the person does not fit. */
  force_draft: number;
  /**
   * Goes up by one with each claim, not with each result. Only `requeueListRow` can take one back.
   */
  attempts: number;
  /**
   * Set by a claim and cleared when the row goes back to waiting. `resetStaleProcessing` measures
   * the age of a claim by it.
   */
  claimed_at: string | null;
  /**
   * When the latest result was stored. It stays when the row is queued again, so a waiting row can
   * have one.
   */
  processed_at: string | null;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/**
 * The names are those of the parameters in `INSERT`, so a new field has to be added in both
 * places.
 */
export interface ListRowInput {
  /**
   * To add to an existing list, continue from `nextListRowIndex`.
   */
  rowIndex: number;
  raw?: object | null;
  company?: string | null;
  domain?: string | null;
  contactName?: string | null;
  contactEmail?: string | null;
  title?: string | null;
  linkedinUrl?: string | null;
  source?: string | null;
  externalRef?: string | null;
  identityKey?: string | null;
  signals?: string | null;
  location?: string | null;
  /** Only for rows that are finished from the start. */
  status?: ListRowStatus | null;
  failReason?: string | null;
}

/** The result for a row. Absent fields keep the value of an earlier attempt, except the reason. */
export interface ListRowResult {
  status: ListRowStatus;
  failReason?: string | null;
  foundName?: string | null;
  foundEmail?: string | null;
  icpScore?: number | null;
  prospectId?: string | null;
  messageId?: string | null;
}

/**
 * What a caller may correct before another attempt. `requeueListRow` also accepts `isUntried`,
 * which is not part of this type.
 */
export interface RequeueOptions {
  /**
   * If blank, the stored address stays; it cannot be removed this way. The same goes for the
   * domain.
   */
  manualEmail?: string | null;
  manualDomain?: string | null;
  /**
   * Can only switch the flag on: false leaves a flag from an earlier request in place.
   */
  forceDraft?: boolean;
}

export function createListRows({ getDb }: Connection) {
  // With 3 pending and 2 drafted rows, the total is 5 and `byStatus` has just these two entries. A
  // status without rows is absent, not 0.
  function listRowFunnel(campaignId: string): ListFunnel {
    const rows = getDb().all<{ status: ListRowStatus; n: number }>(
      'SELECT status, count(*) n FROM list_rows WHERE campaign_id = ? AND deleted_at IS NULL GROUP BY status',
      campaignId,
    );
    return {
      total: rows.reduce((sum, { n }) => sum + n, 0),
      byStatus: Object.fromEntries(rows.map(({ status, n }) => [status, n])),
    };
  }

  return {
    listRowFunnel,

    /** Returns the number of rows. */
    insertListRows(campaignId: string, agentId: string, rows: ListRowInput[]): number {
      const db = getDb();
      // One transaction for the whole list, so that a row that cannot be inserted does not leave
      // half a list behind.
      db.transaction(() => {
        for (const row of rows) {
          // The spread comes first so that the prepared values below replace the raw ones. Domain
          // and address are normalised here because `findListDuplicate` compares normalised values
          // with these columns; blank ones become NULL.
          db.run(INSERT, {
            ...row,
            id: randomUUID(),
            campaignId,
            agentId,
            raw: JSON.stringify(row.raw ?? {}),
            domain: normDomain(row.domain) || null,
            contactEmail: normEmail(row.contactEmail) || null,
            status: row.status || 'pending',
            now: isoTime(),
          });
        }
      });
      return rows.length;
    },

    // With rows 0 to 4 the result is 5. In an empty list `max` is NULL, which `coalesce` turns
    // into 0. Deleted rows do not count, so their positions can be given out again.
    nextListRowIndex: (campaignId: string): number =>
      getDb().get<{ next: number }>(
        `SELECT coalesce(max(row_index) + 1, 0) AS next FROM list_rows
         WHERE campaign_id = ? AND deleted_at IS NULL`,
        campaignId,
      )?.next ?? 0,

    /** The first waiting rows, or one particular row if it is waiting. */
    claimListRows(campaignId: string, k: number, { only }: { only?: string | null } = {}): StoredListRow[] {
      const db = getDb();
      // Reading and marking belong in one transaction. Otherwise another worker could read the
      // same waiting rows before they are marked.
      return db.transaction(() => {
        // With `only`, `k` has no effect, and a row that is no longer waiting gives an empty
        // array.
        const rows = only
          ? db.all<StoredListRow>(`${WAITING} AND id = ?`, campaignId, only)
          : db.all<StoredListRow>(`${WAITING} ORDER BY row_index LIMIT ?`, campaignId, k);
        for (const { id } of rows) {
          db.run(
            `UPDATE list_rows SET status = 'processing', claimed_at = ?1, attempts = attempts + 1, updated_at = ?1
             WHERE id = ?2`,
            isoTime(),
            id,
          );
        }
        // These rows were read before the update. On a first claim they still say `pending` with 0
        // attempts, while the table already says `processing` with 1.
        return rows;
      });
    },

    // Each result sets `processed_at`, whatever its status. A blank address is passed as null, so
    // that `RESULT` keeps the address found earlier.
    setListRowResult(id: string, result: ListRowResult): void {
      getDb().run(RESULT, {
        ...result,
        id,
        foundEmail: normEmail(result.foundEmail) || null,
        now: isoTime(),
      });
    },

    /** Puts rows back whose worker has crashed. Returns their number. */
    resetStaleProcessing: (minutes = 30): number =>
      getDb().run(
        `UPDATE list_rows SET status = 'pending', claimed_at = NULL, updated_at = ?
         WHERE status = 'processing' AND deleted_at IS NULL
           AND (claimed_at IS NULL OR julianday(claimed_at) <= julianday(?))`,
        isoTime(),
        isoTime(Date.now() - minutes * 60_000),
      ).changes,

    // Makes a row claimable again, whatever its status was. What earlier attempts found stays
    // until a new result replaces it. `isUntried` takes back the attempt that the claim counted:
    // after a first claim, 1 becomes 0 again.
    requeueListRow(
      id: string,
      { manualEmail, manualDomain, forceDraft, isUntried }: RequeueOptions & { isUntried?: true } = {},
    ): void {
      getDb().run(
        `UPDATE list_rows SET status = 'pending', fail_reason = NULL, claimed_at = NULL,
           contact_email = coalesce(:email, contact_email), domain = coalesce(:domain, domain),
           force_draft = max(force_draft, :forceDraft), attempts = attempts - :untried, updated_at = :now
         WHERE id = :id`,
        {
          id,
          email: normEmail(manualEmail) || null,
          domain: normDomain(manualDomain) || null,
          forceDraft: forceDraft === true,
          untried: isUntried === true,
          now: isoTime(),
        },
      );
    },

    // The row stays in the list and its counts, but `claimListRows` no longer takes it and
    // `findListDuplicate` ignores it.
    skipListRow(id: string): void {
      getDb().run(`UPDATE list_rows SET status = 'skipped', updated_at = ? WHERE id = ?`, isoTime(), id);
    },

    // Finds a row in any status; a deleted or unknown one gives null.
    getListRow: (id: string): StoredListRow | null =>
      getDb().get<StoredListRow>('SELECT * FROM list_rows WHERE id = ? AND deleted_at IS NULL', id) ?? null,

    /** All rows of a list whose columns still have to be read, in the order of the list. */
    importedRows: (campaignId: string): { id: string; raw: Record<string, unknown> }[] =>
      getDb()
        .all<Pick<StoredListRow, 'id' | 'raw_json'>>(
          'SELECT id, raw_json FROM list_rows WHERE campaign_id = ? AND deleted_at IS NULL ORDER BY row_index',
          campaignId,
        )
        .map(({ id, raw_json: text }) => ({ id, raw: parsed<Record<string, unknown>>(text) ?? {} })),

    /**
     * Leaves out people of a list who want no e-mails (`failed`: may want none), and notes that the list has been
     * searched for them. Its other columns are deleted.
     */
    leaveOut(
      campaignId: string,
      refused: { id: string; status: 'suppressed' | 'failed'; reason: string }[],
    ): void {
      const db = getDb();
      // The statuses must be stored together with the deletion of the columns: once `raw_json` is
      // empty, the search cannot be repeated.
      db.transaction(() => {
        // A row already drafted or suppressed keeps its status and reason, so a `failed` here
        // never weakens an earlier `suppressed`.
        for (const { id, status, reason } of refused) {
          db.run(
            `UPDATE list_rows SET status = ?, fail_reason = ?, updated_at = ?
             WHERE id = ? AND status NOT IN ('drafted', 'suppressed')`,
            status,
            reason,
            isoTime(),
            id,
          );
        }
        // Affects all rows of the campaign, not just the refused ones. From then on `importedRows`
        // returns an empty object for each, so whatever is needed from the columns must be read
        // before.
        db.run(`UPDATE list_rows SET raw_json = '{}' WHERE campaign_id = ?`, campaignId);
        db.run(
          `UPDATE campaigns SET list_meta_json = json_remove(list_meta_json, '$.unreadHeaders') WHERE id = ?`,
          campaignId,
        );
      });
    },

    /** The rows with one of these statuses, among the first 500 at most. */
    listRows(
      campaignId: string,
      { statuses, limit }: { statuses?: ListRowStatus[] | null; limit?: number } = {},
    ): ListRow[] {
      // No statuses are passed to the query, so the limit counts rows of every status. If 30 of
      // the first 100 rows match, a limit of 100 returns 30, even if more follow further down.
      const rows = getDb().all<StoredListRow>(PAGE, {
        campaignId,
        limit: rowLimit(limit, 500, 500),
        offset: 0,
      });
      // Missing or empty `statuses` let every row through.
      return rows.filter(({ status }) => !statuses?.length || statuses.includes(status)).map(listRow);
    },

    /**
     * The rows with one of these statuses, from the cursor on. The arguments are unchecked, since they may
     * come from programs outside.
     */
    listRowsPage(
      campaignId: string,
      { statuses, limit, cursor }: { statuses?: unknown; limit?: unknown; cursor?: unknown } = {},
    ): { rows: ListRow[]; nextCursor: number | null } {
      const size = rowLimit(limit, 100, 500);
      // The cursor is a number of rows to skip. Text such as "abc" and negative numbers become 0,
      // 12.7 becomes 12, and huge values are capped at the largest exact integer.
      const offset = Math.trunc(Math.min(Math.max(Number(cursor) || 0, 0), Number.MAX_SAFE_INTEGER));
      // Drops entries that are not strings and keeps at most 20. If none remain, the query does
      // not filter by status.
      const wanted = Array.isArray(statuses)
        ? statuses.filter((status) => typeof status === 'string').slice(0, 20)
        : [];
      // Asks for one row more than the page holds, to learn whether another page follows without
      // counting.
      const rows = getDb().all<StoredListRow>(PAGE, {
        campaignId,
        statuses: wanted.length ? JSON.stringify(wanted) : null,
        limit: size + 1,
        offset,
      });
      // With a size of 100 and an offset of 200, a 101st row gives the cursor 300; without it the
      // cursor is null. It counts matching rows, so the next call must pass the same statuses.
      return {
        rows: rows.slice(0, size).map(listRow),
        nextCursor: rows.length > size ? offset + size : null,
      };
    },

    /** Deletes the list, but keeps its campaign in the archive. */
    deleteListCampaign(campaignId: string): void {
      const db = getDb();
      // Both steps succeed or fail together, so a campaign is not left active without its list.
      // Being archived also removes it from `csvListsStatus`.
      db.transaction(() => {
        forgetListRows(db, campaignId);
        db.run(
          `UPDATE campaigns SET status = 'archived', updated_at = ? WHERE id = ?`,
          isoTime(),
          campaignId,
        );
      });
    },

    /** The lists of an agent, the latest first. */
    csvListsStatus: (agentId: string): ListOverview[] =>
      getDb()
        .all<ListCampaign>(LISTS, agentId)
        .map(({ id, name, status, goal, created_at: createdAt, list_meta_json: text }) => {
          // If there are no details, the defaults below apply: a contact list, imported when the
          // campaign was created. `personalize` is on unless it is explicitly false.
          const meta = parsed<ListMeta>(text);
          return {
            campaignId: id,
            name,
            status,
            listType: meta?.listType ?? 'contact',
            fileName: meta?.fileName ?? null,
            importedAt: meta?.importedAt ?? createdAt,
            goal: goal || null,
            personalize: meta?.personalize !== false,
            contextFiles: meta?.contextFiles ?? [],
            ...listRowFunnel(id),
          };
        }),
  };
}

interface ListCampaign {
  id: string;
  name: string;
  status: CampaignStatus;
  goal: string | null;
  created_at: string;
  list_meta_json: string | null;
}

/**
 * The form in which rows are handed out. It leaves out the imported columns, the location, the
 * draft flag and the time of the claim. `external_ref` is called `externalId` here, but
 * `externalRef` on input.
 */
const listRow = (row: StoredListRow): ListRow => ({
  id: row.id,
  rowIndex: row.row_index,
  company: row.company,
  domain: row.domain,
  contactName: row.contact_name,
  contactEmail: row.contact_email,
  title: row.title,
  linkedinUrl: row.linkedin_url,
  source: row.external_source,
  externalId: row.external_ref,
  identityKey: row.identity_key,
  signals: row.signals,
  status: row.status,
  failReason: row.fail_reason,
  foundName: row.found_name,
  foundEmail: row.found_email,
  icpScore: row.icp_score,
  prospectId: row.prospect_id,
  messageId: row.message_id,
  attempts: row.attempts,
  processedAt: row.processed_at,
});

/**
 * `attempts` and `force_draft` are not listed, so new rows get the defaults of the table.
 */
const INSERT = `
  INSERT INTO list_rows (id, campaign_id, agent_id, row_index, raw_json, company, domain, contact_name,
    contact_email, title, linkedin_url, external_source, external_ref, identity_key, signals, location, status,
    fail_reason, created_at, updated_at)
  VALUES (:id, :campaignId, :agentId, :rowIndex, :raw, :company, :domain, :contactName,
    :contactEmail, :title, :linkedinUrl, :source, :externalRef, :identityKey, :signals, :location, :status,
    :failReason, :now, :now)`;

/**
 * `claimListRows` appends a condition or an order to this text, so the campaign must stay the
 * first parameter.
 */
const WAITING = `SELECT * FROM list_rows WHERE campaign_id = ? AND status = 'pending' AND deleted_at IS NULL`;

/**
 * `coalesce` keeps the old value only for NULL, so a score of 0 does replace an earlier one.
 * `fail_reason` goes without it, so that a success clears the reason of an earlier failure.
 */
const RESULT = `
  UPDATE list_rows SET
    status = :status,
    fail_reason = :failReason,
    found_name = coalesce(:foundName, found_name),
    found_email = coalesce(:foundEmail, found_email),
    icp_score = coalesce(:icpScore, icp_score),
    prospect_id = coalesce(:prospectId, prospect_id),
    message_id = coalesce(:messageId, message_id),
    processed_at = :now,
    updated_at = :now
  WHERE id = :id`;

/**
 * The statuses arrive as one JSON array, so a single parameter serves any number of them. NULL
 * switches the filter off.
 */
const PAGE = `
  SELECT * FROM list_rows
  WHERE campaign_id = :campaignId AND deleted_at IS NULL
    AND (:statuses IS NULL OR status IN (SELECT value FROM json_each(:statuses)))
  ORDER BY row_index LIMIT :limit OFFSET :offset`;

/**
 * For campaigns created at the same moment, `rowid` puts the one inserted later first.
 */
const LISTS = `
  SELECT id, name, status, goal, created_at, list_meta_json FROM campaigns
  WHERE agent_id = ? AND source IN ('csv', 'mcp') AND status <> 'archived' AND deleted_at IS NULL
  ORDER BY created_at DESC, rowid DESC`;
