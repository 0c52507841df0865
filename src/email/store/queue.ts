// The review queue: e-mails with everything that the user needs to decide about them, and how many there are.

import type { EmailQueueCounts, EmailQueueItem, EmailQueuePart, EmailStatus } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { ADDRESSED_EMAIL_COLUMNS, type AddressedEmail } from './messages.ts';
import { NO_FOLLOW_UP, type Protection } from './protection.ts';
import { IN_QUEUE, parsed, UNSENT } from './values.ts';

/** The footer is missing here; it is added by `src/email/sending/`. */
export type QueuedEmail = Omit<EmailQueueItem, 'footerText'>;

interface Whose {
  agentId: string;
  campaignId?: string | null;
}

export function createQueue({ getDb }: Connection, { replyProtection }: Protection) {
  const complete = (row: QueueRow): QueuedEmail => ({
    ...queueItem(row),
    replyProtection: row.is_protected
      ? replyProtection(row.email, row.campaign_id, row.sequence_step === 0 && row.status !== 'sent')
      : null,
  });

  /**
   * First selects the e-mails by id, then loads the details only for these. Sorting complete rows would be
   * slow.
   */
  function read(choice: string, values: Record<string, string | number | null>): QueuedEmail[] {
    const ids = getDb()
      .all<{ id: string }>(choice, values)
      .map(({ id }) => id);
    const rows = getDb().all<QueueRow>(CHOSEN, { ids: JSON.stringify(ids), now: isoTime() });
    const found = new Map(rows.map((row) => [row.id, complete(row)]));
    return ids.flatMap((id) => found.get(id) ?? []);
  }

  return {
    /**
     * E-mails that the user has to decide on or has planned. Those that need a check come first; otherwise
     * the newest.
     */
    reviewQueue({ agentId, campaignId }: Whose, part: EmailQueuePart = 'all', limit = 200): QueuedEmail[] {
      return read(PART[part], { agentId, campaignId: campaignId || null, limit });
    },

    queueCounts({ agentId, campaignId }: Whose): EmailQueueCounts {
      const values = { agentId, campaignId: campaignId || null };
      return getDb().get<EmailQueueCounts>(COUNTS, values) as EmailQueueCounts;
    },

    /** The number of people whose first e-mail waits for review. */
    toReview: (agentId: string, campaignId?: string | null): number =>
      getDb().get<{ n: number }>(FIRST_TO_REVIEW, { agentId, campaignId: campaignId || null })?.n ?? 0,

    /** The ids of all drafts that were not approved yet. */
    idsToReview: ({ agentId, campaignId }: Whose): string[] =>
      getDb()
        .all<{ id: string }>(IDS_TO_REVIEW, { agentId, campaignId: campaignId || null })
        .map(({ id }) => id),

    /** Approved e-mails without a planned time, the oldest first. */
    readyToSend: ({ agentId, campaignId }: Whose) =>
      getDb().all<{ id: string; email: string | null }>(READY, { agentId, campaignId: campaignId || null }),

    /** The number of e-mails that can still be sent, of one agent or all. */
    unsentCount: (agentId?: string | null): number =>
      getDb().get<{ n: number }>(agentId ? UNSENT_OF_AGENT : UNSENT_OF_ALL, { ...(agentId && { agentId }) })
        ?.n ?? 0,

    /**
     * E-mails of one agent or all, with certain statuses or any. First those that can still be sent, then the
     * latest of the others.
     */
    listQueue(agentId?: string | null, statuses?: EmailStatus[] | null, limit = 200): QueuedEmail[] {
      const values = {
        ...(agentId && { agentId }),
        statuses: statuses?.length ? JSON.stringify(statuses) : null,
      };
      const [unsent, finished] = agentId ? OF_AGENT : OF_ALL;
      const first = read(unsent, { ...values, limit });
      return [...first, ...read(finished, { ...values, limit: limit - first.length })];
    },
  };
}

interface QueueRow extends AddressedEmail {
  parent_subject: string | null;
  parent_body: string | null;
  parent_sent_at: string | null;
  total_steps: number;
  next_wait_days: number | null;
  is_protected: number;
}

const queueItem = (row: QueueRow): Omit<QueuedEmail, 'replyProtection'> => ({
  id: row.id,
  campaignId: row.campaign_id,
  agentId: row.agent_id,
  prospectId: row.prospect_id,
  accountId: row.account_id,
  fromEmail: row.sent_from,
  sequenceStep: row.sequence_step,
  parentMessageId: row.parent_message_id,
  subject: row.subject,
  bodyText: row.body_text,
  status: row.status,
  error: row.error,
  createdAt: row.created_at,
  sentAt: row.sent_at,
  scheduledAt: row.scheduled_at,
  askedAt: row.asked_at,
  to: {
    email: row.email,
    name: row.prospect_name,
    company: row.company,
    domain: row.domain,
    phone: row.phone,
    location: row.location,
  },
  score: row.icp_score,
  reasoning: row.prospect_reasoning,
  emailConfidence: row.email_confidence,
  emailMethod: row.email_method,
  source: row.source,
  sourceUrl: row.source_url,
  research: parsed<Record<string, unknown>>(row.research_json) ?? {},
  parentSubject: row.parent_subject,
  parentBody: row.parent_body,
  parentSentAt: row.parent_sent_at,
  totalSteps: row.total_steps,
  nextWaitDays: row.next_wait_days,
});

const STEPS =
  'FROM sequence_steps s WHERE s.campaign_id = m.campaign_id AND s.enabled = 1 AND s.deleted_at IS NULL';

const CHOSEN = `
  SELECT ${ADDRESSED_EMAIL_COLUMNS}, parent.subject AS parent_subject, parent.body_text AS parent_body,
    parent.sent_at AS parent_sent_at,
    (SELECT count(*) ${STEPS}) AS total_steps,
    (SELECT s.wait_days ${STEPS} AND s.step_index = m.sequence_step + 1) AS next_wait_days,
    ${NO_FOLLOW_UP} AS is_protected
  FROM messages m
  JOIN prospects p ON p.id = m.prospect_id
  LEFT JOIN messages parent ON parent.id = m.parent_message_id
  WHERE m.id IN (SELECT value FROM json_each(:ids))`;

const choice = (which: string, order: string) =>
  `SELECT id FROM messages WHERE ${which} AND ${IN_QUEUE} ORDER BY ${order} LIMIT :limit`;

const WHOSE = 'agent_id = :agentId AND (:campaignId IS NULL OR campaign_id = :campaignId)';
const IS_PLANNED = `(status = 'approved' AND scheduled_at IS NOT NULL)`;
const RANK = `CASE status WHEN 'pending_review' THEN 0 WHEN 'approved' THEN 1 WHEN 'sending' THEN 2 ELSE 3 END`;

const partOf = (which: string) =>
  choice(`${WHOSE} AND ${UNSENT} AND ${which}`, `${RANK}, created_at DESC, rowid DESC`);

const PART: Record<EmailQueuePart, string> = {
  all: partOf(`NOT ${IS_PLANNED}`),
  new: partOf(`NOT ${IS_PLANNED} AND sequence_step = 0`),
  followup: partOf(`NOT ${IS_PLANNED} AND sequence_step > 0`),
  planned: partOf(IS_PLANNED),
};

const COUNTS = `
  SELECT
    count(*) FILTER (WHERE NOT ${IS_PLANNED} AND sequence_step = 0) AS new,
    count(*) FILTER (WHERE NOT ${IS_PLANNED} AND sequence_step > 0) AS followUps,
    count(*) FILTER (WHERE ${IS_PLANNED}) AS planned,
    count(*) FILTER (WHERE status = 'pending_review') AS pending,
    count(*) FILTER (WHERE status = 'approved' AND scheduled_at IS NULL) AS approved,
    count(*) FILTER (WHERE status = 'failed') AS failed
  FROM messages WHERE ${WHOSE} AND ${UNSENT} AND ${IN_QUEUE}`;

const TO_REVIEW = `${WHOSE} AND ${UNSENT} AND ${IN_QUEUE} AND status = 'pending_review'`;
const FIRST_TO_REVIEW = `SELECT count(*) AS n FROM messages WHERE ${TO_REVIEW} AND sequence_step = 0`;
const IDS_TO_REVIEW = `SELECT id FROM messages WHERE ${TO_REVIEW} ORDER BY created_at`;

const READY = `
  SELECT m.id, p.email FROM messages m JOIN prospects p ON p.id = m.prospect_id
  WHERE m.rowid IN (
    SELECT rowid FROM messages WHERE ${WHOSE} AND ${UNSENT} AND ${IN_QUEUE} AND status = 'approved'
      AND scheduled_at IS NULL)
  ORDER BY m.created_at, m.rowid`;

/** Sorted like an index, so that SQLite need not read all finished e-mails. */
const anyState = (whose: string) =>
  [UNSENT, `NOT ${UNSENT}`].map((which) =>
    choice(
      `${whose} ${which} AND (:statuses IS NULL OR status IN (SELECT value FROM json_each(:statuses)))`,
      'created_at DESC, rowid DESC',
    ),
  );
const UNSENT_OF_ALL = `SELECT count(*) AS n FROM messages WHERE ${UNSENT} AND ${IN_QUEUE}`;
const UNSENT_OF_AGENT = `${UNSENT_OF_ALL} AND agent_id = :agentId`;
const OF_AGENT = anyState('agent_id = :agentId AND');
const OF_ALL = anyState('');
