// E-mail campaigns, the steps of their sequences, and the people linked to them. Deleted campaigns only
// remain in the history, where their sent e-mails still count.

import { randomUUID } from 'node:crypto';
import {
  type CampaignOverview,
  type CampaignProspect,
  type CampaignSettings,
  type CampaignSource,
  type CampaignStatus,
  type CampaignStep,
  type ContextSnapshot,
  DEFAULT_SEQUENCE,
  type EmailCampaign,
  type EmailSequenceStep,
  type EmailTemplate,
  type ListMeta,
} from '../../shared/shared.ts';
import { type Database, isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { type Forgotten, forgetCampaign, forgetListRows } from './forgetting.ts';
import type { EmailProspect, InCampaign } from './prospects.ts';
import { ANSWERED, type Protection, WAITS_FOR_LOOK } from './protection.ts';
import { IN_QUEUE, IS_MISSED, json, parsed, UNSENT } from './values.ts';

/** A row of `campaigns`. */
export interface CampaignRow
  extends Omit<EmailCampaign, 'settings' | 'contextSnapshot' | 'listMeta' | 'steps'> {
  /**
   * The four JSON and deletion columns keep their database form. `withRecords` adds the parsed
   * objects beside them and does not remove the text, so a change to one is not reflected in the
   * other.
   */
  settings_json: string | null;
  context_snapshot_json: string | null;
  list_meta_json: string | null;
  /**
   * Null while the campaign exists for the user. The row outlives its deletion, so a query that
   * should show only existing campaigns has to test this column itself.
   */
  deleted_at: string | null;
}

/**
 * Built by `complete`: the raw columns, the parsed objects, and the steps that are enabled now. It
 * is a snapshot, so later changes in the database do not reach it.
 */
export type StoredCampaign = CampaignRow & EmailCampaign & { template: EmailTemplate | null };

export interface NewCampaign {
  agentId: string;
  name: string;
  goal?: string | null;
  status?: CampaignStatus | null;
  templateJson?: EmailTemplate | null;
  /**
   * On creation, anything but `true` is stored as false. In a change, an absent value keeps what
   * is stored, while false overwrites it.
   */
  allowRecontact?: boolean;
  /**
   * On creation, null or absent becomes 90 days, but 0 is kept as 0. In a change, null keeps the
   * stored number.
   */
  recontactCooldownDays?: number | null;
  /** If empty, the usual three steps. */
  steps?: Partial<EmailSequenceStep>[] | null;
  source?: CampaignSource | null;
  listMeta?: ListMeta | null;
  contextSnapshot?: ContextSnapshot | null;
  settings?: Partial<CampaignSettings> | null;
}

/** Absent fields stay unchanged. An object replaces the whole stored one. */
export type CampaignChange = Partial<Omit<NewCampaign, 'agentId' | 'steps' | 'source'>>;

/**
 * `getDb` is called inside each method and its result is not kept here, because the first
 * operation opens the file and an operation after `close()` must open it again.
 */
export function createCampaigns({ getDb }: Connection, { replyProtection }: Protection) {
  // Positions in the result need not equal `step_index`: if step 1 of 0, 1 and 2 is disabled, the
  // result holds steps 0 and 2. Use `step_index` to relate a step to a message.
  const listSteps = (campaignId: string) =>
    getDb().all<CampaignStep>(
      `SELECT * FROM sequence_steps WHERE campaign_id = ? AND enabled = 1 AND deleted_at IS NULL
       ORDER BY step_index`,
      campaignId,
    );

  // Costs one more query for each campaign, for its steps. The template is parsed here because
  // `withRecords`, which the overview also uses, leaves it as text.
  const complete = (row: CampaignRow): StoredCampaign => ({
    ...withRecords(row),
    template: parsed(row.template_json),
    steps: listSteps(row.id),
  });

  // Stores the campaign and its steps in one transaction, so that a failed step does not leave a
  // campaign with half a sequence. The id is made beforehand, since the steps refer to it and the
  // caller gets it back.
  function createCampaign(campaign: NewCampaign): string {
    const id = randomUUID();
    const db = getDb();
    db.transaction(() => {
      db.run(INSERT, {
        id,
        agentId: campaign.agentId,
        name: campaign.name,
        goal: campaign.goal,
        status: campaign.status || 'active',
        template: json(campaign.templateJson),
        allowRecontact: campaign.allowRecontact === true,
        cooldown: campaign.recontactCooldownDays ?? 90,
        source: campaign.source ?? 'organic',
        listMeta: json(campaign.listMeta),
        snapshot: json(campaign.contextSnapshot),
        settings: json(campaign.settings),
        now: isoTime(),
      });
      // An empty list counts as none here and gives the default sequence. `replaceSteps` differs:
      // there, an empty list leaves the campaign without steps.
      insertSteps(db, id, campaign.steps?.length ? campaign.steps : DEFAULT_SEQUENCE);
    });
    return id;
  }

  // The order matters. `forgetCampaign` removes only people whom no undeleted campaign knows, so
  // the campaign has to be marked as deleted first; otherwise its own people would still count as
  // known and keep their data. The returned addresses and message ids can only be collected before
  // they are blanked.
  function deleteCampaign(id: string): Forgotten {
    const db = getDb();
    return db.erase(() => {
      // Deleting a campaign a second time keeps the time of the first deletion, because rows
      // already marked do not match.
      db.run(
        `UPDATE campaigns SET status = 'archived', deleted_at = ?1, updated_at = ?1
         WHERE id = ?2 AND deleted_at IS NULL`,
        isoTime(),
        id,
      );
      db.run(WITHDRAW, isoTime(), id);
      forgetListRows(db, id);
      // Comes after `forgetListRows`, which marks the rows of this campaign's own list as deleted.
      // Run earlier, it would set that list's duplicates back to pending too. It reaches the lists
      // of all other campaigns, whichever agent they belong to.
      db.run(LOOK_AGAIN, isoTime());
      return forgetCampaign(db, id);
    });
  }

  // Returns plain rows, with the JSON still as text and without steps. Archived campaigns are
  // included as long as they were not deleted.
  const listCampaigns = (agentId: string) =>
    getDb().all<CampaignRow>(
      'SELECT * FROM campaigns WHERE agent_id = ? AND deleted_at IS NULL ORDER BY created_at, rowid',
      agentId,
    );

  return {
    createCampaign,
    listCampaigns,
    listSteps,

    // Null for a deleted campaign as well as for an unknown id. A null id finds nothing, since in
    // SQL no comparison with NULL is true.
    getCampaign(id: string | null | undefined): StoredCampaign | null {
      const row = getDb().get<CampaignRow>('SELECT * FROM campaigns WHERE id = ? AND deleted_at IS NULL', id);
      return row ? complete(row) : null;
    },

    /** Stores why a search found nobody new; null if it found somebody, or has just begun. */
    recordSearch(id: string, foundNobody: string | null): void {
      // `updated_at` is left alone, so recording a search does not move the campaign in the lists
      // that are sorted by it.
      getDb().run('UPDATE campaigns SET found_nobody = ? WHERE id = ?', foundNobody, id);
    },

    /** Every e-mail needs a campaign. This creates one for an agent without any. */
    ensureDefaultCampaign({
      agentId,
      name,
      goal,
      steps,
    }: Pick<NewCampaign, 'agentId' | 'goal' | 'steps'> & { name?: string | null }): string {
      // The oldest active organic campaign wins, and then the given name, goal and steps are
      // ignored. Paused campaigns and those from another source do not count: an agent that has
      // only these gets a new one.
      const [first] = getDb().all<CampaignRow>(ACTIVE_ORGANIC, agentId);
      return (
        first?.id ??
        createCampaign({
          agentId,
          name: name || 'Outreach campaign',
          goal: goal || '',
          steps: Array.isArray(steps) ? steps : null,
        })
      );
    },

    /** Changes whenever planned e-mails may need other times. */
    sendingConditions: () => getDb().all(CONDITIONS),

    // Oldest first, by the same query as in `ensureDefaultCampaign`, so the first entry is the
    // campaign which that method would return.
    activeOrganicCampaigns: (agentId: string) =>
      getDb().all<CampaignRow>(ACTIVE_ORGANIC, agentId).map(complete),

    /** The active campaigns of every agent, the least recently updated first. */
    activeCampaigns: () =>
      getDb()
        .all<CampaignRow>(
          `SELECT * FROM campaigns WHERE status = 'active' AND deleted_at IS NULL ORDER BY updated_at, rowid`,
        )
        .map(complete),

    // Treats null in two ways. For the four JSON records, only undefined means unchanged, and null
    // is written as the JSON text `null`. For the plain columns, null also means unchanged, so a
    // goal can be emptied with '' but not with null.
    updateCampaign(id: string, change: CampaignChange): void {
      const { templateJson, contextSnapshot, settings, listMeta } = change;
      // These keys become column names and placeholders in the SQL text, so they have to be the
      // exact names of columns. The values are bound separately.
      const records = {
        template_json: templateJson,
        context_snapshot_json: contextSnapshot,
        settings_json: settings,
        list_meta_json: listMeta,
      };
      // With only `settings` given, the SET clause begins `settings_json = :settings_json, ` and
      // goes on with `CHANGED`. With no record given, it consists of `CHANGED` alone. Each part
      // ends in a comma, so `CHANGED` has to come last.
      const replaced = Object.entries(records).filter(([, record]) => record !== undefined);
      getDb().run(
        `UPDATE campaigns SET ${replaced.map(([column]) => `${column} = :${column}, `).join('')} ${CHANGED}
         WHERE id = :id`,
        {
          ...Object.fromEntries(replaced.map(([column, record]) => [column, JSON.stringify(record)])),
          id,
          name: change.name,
          goal: change.goal,
          status: change.status,
          cooldown: change.recontactCooldownDays,
          allowRecontact: change.allowRecontact,
          now: isoTime(),
        },
      );
    },

    /**
     * Moves e-mails that were not sent yet to another mailbox that the user chose. Follow-ups stay with the
     * mailbox of their conversation, unless it was deleted.
     */
    moveUnsent: (campaignId: string, accountId: string) =>
      getDb().run(MOVE_UNSENT, { campaignId, accountId, now: isoTime() }).changes,

    deleteCampaign,

    /** The progress of an agent's campaigns. Active ones come first, then the most recently changed. */
    campaignOverview: (agentId: string): CampaignOverview[] =>
      getDb()
        .all<CampaignRow & Counts>(OVERVIEW, agentId)
        .map((row) => ({ ...withRecords(row), steps: listSteps(row.id) })),

    // The new steps get new ids and are numbered from 0 again. People in the middle of the
    // sequence go on by number: whoever got step 1 is next considered for whatever is now step 2.
    // What somebody already received is recognised by its prompt hint, not by the step's id.
    replaceSteps(campaignId: string, steps: Partial<EmailSequenceStep>[]): void {
      const db = getDb();
      db.transaction(() => {
        // Removes the rows themselves, including steps that are disabled or marked as deleted.
        db.run('DELETE FROM sequence_steps WHERE campaign_id = ?', campaignId);
        insertSteps(db, campaignId, steps);
      });
    },

    // Linking somebody again overwrites the status, even with the default `researched` when none
    // is passed. The time of the first link stays in `created_at`.
    linkCampaignProspect(
      campaignId: string,
      prospectId: string,
      status: CampaignProspect['campaign_status'] = 'researched',
    ): void {
      getDb().run(
        `INSERT INTO campaign_prospects (campaign_id, prospect_id, status, created_at, updated_at)
         VALUES (?1, ?2, ?3, ?4, ?4)
         ON CONFLICT (campaign_id, prospect_id) DO UPDATE SET status = excluded.status, updated_at = excluded.updated_at`,
        campaignId,
        prospectId,
        status,
        isoTime(),
      );
    },

    /** First those who answered, then the most recently changed. */
    listCampaignProspects: (campaignId: string, limit = 500): CampaignProspect[] =>
      getDb()
        .all<EmailProspect & InCampaign>(LINKED_PROSPECTS, { campaignId, limit, now: isoTime() })
        .map((row) => ({
          ...row,
          research: parsed(row.research_json),
          replyProtection: replyProtection(row.email, campaignId),
        })),
  };
}

/**
 * The columns that `OVERVIEW` computes. Their names have to match its aliases, since the rows are
 * only typed as this and not converted.
 */
type Counts = Pick<
  CampaignOverview,
  | 'researched'
  | 'drafted'
  | 'awaiting_review'
  | 'scheduled'
  | 'sent'
  | 'failed'
  | 'held'
  | 'next_activity'
  | 'last_activity'
  | 'missed'
  | 'missed_since'
>;

/**
 * Generic, so that extra columns such as the counts of the overview keep their types.
 */
const withRecords = <Row extends CampaignRow>(row: Row) => ({
  ...row,
  settings: parsed<CampaignSettings>(row.settings_json),
  contextSnapshot: parsed<ContextSnapshot>(row.context_snapshot_json),
  listMeta: parsed<ListMeta>(row.list_meta_json),
});

/**
 * The position in the array becomes `step_index`, so the numbers have no gaps. Follow-ups depend
 * on this: they look for exactly the furthest step plus one. Callers wrap this in their own
 * transaction.
 */
function insertSteps(db: Database, campaignId: string, steps: Partial<EmailSequenceStep>[]): void {
  for (const [index, { waitDays, promptHint }] of steps.entries()) {
    // The wait counts from the e-mail before. With waits of 0, 3 and 4 days, the third e-mail is
    // due 4 days after the second, or 7 days after the first if the second was skipped.
    db.run(
      `INSERT INTO sequence_steps (id, campaign_id, step_index, wait_days, prompt_hint, created_at, updated_at)
       VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?6)`,
      randomUUID(),
      campaignId,
      index,
      waitDays ?? 0,
      promptHint,
      isoTime(),
    );
  }
}

/**
 * One `:now` fills all three times, so a new campaign has equal launch, creation and update times,
 * whatever its status.
 */
const INSERT = `
  INSERT INTO campaigns (id, agent_id, name, goal, status, template_json, allow_recontact, recontact_cooldown_days,
    source, list_meta_json, context_snapshot_json, settings_json, launched_at, created_at, updated_at)
  VALUES (:id, :agentId, :name, :goal, :status, :template, :allowRecontact, :cooldown,
    :source, :listMeta, :snapshot, :settings, :now, :now, :now)`;

/**
 * People whom a list left out because another campaign was about to write to them: that may have been the deleted
 * one. Repetitions within a file were never worked on.
 */
const LOOK_AGAIN = `
  UPDATE list_rows SET status = 'pending', fail_reason = NULL, updated_at = ?
  WHERE status = 'duplicate' AND processed_at IS NOT NULL AND deleted_at IS NULL`;

/**
 * `:status` is null when the status does not change, which leads to the ELSE branch and keeps
 * `completed_at`. Archiving sets it; making the campaign active again does not clear it.
 * `updated_at` changes even if nothing else does.
 */
const CHANGED = `
  name = coalesce(:name, name),
  goal = coalesce(:goal, goal),
  status = coalesce(:status, status),
  recontact_cooldown_days = coalesce(:cooldown, recontact_cooldown_days),
  allow_recontact = coalesce(:allowRecontact, allow_recontact),
  completed_at = CASE :status WHEN 'archived' THEN :now ELSE completed_at END,
  updated_at = :now`;

/**
 * The two halves are matched by position, not by name: `daily_cap` arrives under `settings_json`,
 * and `from_email` under `status`. The NULL fills the fourth place for campaigns, so a column
 * added to one half needs a partner in the other.
 */
const CONDITIONS = `
  SELECT id, status, settings_json, NULL AS warmup_started_at FROM campaigns WHERE deleted_at IS NULL
  UNION ALL
  SELECT id, from_email, daily_cap, warmup_started_at FROM email_accounts WHERE deleted_at IS NULL`;

const ACTIVE_ORGANIC = `
  SELECT * FROM campaigns
  WHERE agent_id = ? AND status = 'active' AND source = 'organic' AND deleted_at IS NULL
  ORDER BY created_at, rowid`;

/**
 * Cancels the drafts of a deleted campaign. They could not be reviewed any more, would use up the room for
 * new drafts, and would keep their recipients from getting any other e-mail. Those that may have been sent
 * keep their hold.
 */
const WITHDRAW = `
  UPDATE messages SET status = 'cancelled', scheduled_at = NULL, error = 'The campaign of this email was deleted.',
    archived_at = ?1, updated_at = ?1
  WHERE campaign_id = ?2 AND status IN ('pending_review', 'approved', 'failed') AND id NOT IN (
    SELECT message_id FROM email_reply_protection WHERE kind = 'held' AND message_id IS NOT NULL)`;

/**
 * `IS NOT` also matches e-mails without a mailbox, which `<>` would pass over. Those already in
 * the chosen mailbox are left out, so the returned number counts real moves. For follow-ups,
 * `named` is the mailbox of the e-mail, perhaps deleted, and `present` an existing one with the
 * same id or address. A mailbox that was deleted and added again under its address therefore still
 * holds its follow-ups.
 */
const MOVE_UNSENT = `
  UPDATE messages SET account_id = :accountId, updated_at = :now
  WHERE campaign_id = :campaignId AND status IN ('pending_review', 'approved', 'failed') AND deleted_at IS NULL
    AND account_id IS NOT :accountId
    AND (sequence_step = 0 OR NOT EXISTS (
      SELECT 1 FROM email_accounts named JOIN email_accounts present
        ON present.id = named.id OR present.from_email = named.from_email COLLATE NOCASE
      WHERE named.id = messages.account_id AND present.deleted_at IS NULL))`;

/**
 * The inner query sorts and limits the links first, so the latest sent e-mail is looked up for at
 * most `:limit` people. Sorting by `answered` before the limit keeps those who answered from being
 * cut off. The order is repeated outside, because a join does not promise to keep it; both must
 * stay the same. People who were sent nothing remain, with null in the message columns.
 */
const LINKED_PROSPECTS = `
  SELECT p.*, cp.status AS campaign_status, cp.updated_at AS campaign_updated_at, m.sent_at AS last_sent_at,
    m.id AS last_message_id
  FROM (
    SELECT cp.rowid AS place, ${ANSWERED('cp.campaign_id')} AS answered
    FROM campaign_prospects cp JOIN prospects p ON p.id = cp.prospect_id
    WHERE cp.campaign_id = :campaignId AND p.deleted_at IS NULL
    ORDER BY answered DESC, cp.updated_at DESC, cp.rowid DESC LIMIT :limit)
  CROSS JOIN campaign_prospects cp ON cp.rowid = place
  JOIN prospects p ON p.id = cp.prospect_id
  LEFT JOIN messages m ON m.id = (
    SELECT id FROM messages WHERE prospect_id = p.id AND campaign_id = cp.campaign_id AND status = 'sent'
    ORDER BY sent_at DESC LIMIT 1)
  ORDER BY answered DESC, cp.updated_at DESC, cp.rowid DESC`;

/** Failed e-mails count as waiting for the user, until they are removed from the queue. */
const OVERVIEW = `
  SELECT c.*,
    (SELECT count(*) FROM (
      SELECT prospect_id FROM campaign_prospects WHERE campaign_id = c.id
      UNION SELECT prospect_id FROM messages
        WHERE agent_id = c.agent_id AND campaign_id = c.id AND deleted_at IS NULL)) AS researched,
    coalesce(n.drafted, 0) AS drafted, coalesce(q.awaiting_review, 0) AS awaiting_review,
    coalesce(n.scheduled, 0) AS scheduled, coalesce(n.sent, 0) AS sent, coalesce(q.failed, 0) AS failed,
    n.next_activity, n.last_activity, coalesce(q.missed, 0) AS missed, q.missed_since,
    (SELECT count(*) FROM email_reply_protection r WHERE r.campaign_id = c.id AND ${WAITS_FOR_LOOK}) AS held
  FROM campaigns c
  LEFT JOIN (
    SELECT campaign_id,
      count(*) AS drafted,
      count(scheduled_at) FILTER (WHERE status = 'approved') AS scheduled,
      count(*) FILTER (WHERE status = 'sent') AS sent,
      min(scheduled_at) FILTER (WHERE status = 'approved') AS next_activity,
      max(scheduled_at) FILTER (WHERE status = 'approved' AND scheduled_at = given_at) AS last_activity
    FROM messages WHERE agent_id = ?1 AND deleted_at IS NULL GROUP BY campaign_id) n ON n.campaign_id = c.id
  LEFT JOIN (
    SELECT campaign_id, count(*) FILTER (WHERE status = 'failed') AS failed,
      count(*) FILTER (WHERE ${IS_MISSED}) AS missed, min(missed_at) FILTER (WHERE ${IS_MISSED}) AS missed_since,
      count(*) FILTER (WHERE status <> 'approved' OR scheduled_at IS NULL) AS awaiting_review
    FROM messages WHERE agent_id = ?1 AND ${UNSENT} AND ${IN_QUEUE} GROUP BY campaign_id
  ) q ON q.campaign_id = c.id
  WHERE c.agent_id = ?1 AND c.deleted_at IS NULL
  ORDER BY CASE c.status WHEN 'active' THEN 0 WHEN 'paused' THEN 1 ELSE 2 END, c.updated_at DESC`;
