// Counts and lists what became of the e-mails, for the workspace, the calendar and the activity log.

import { randomUUID } from 'node:crypto';
import type { SentEmail } from '../../engine/engine.ts';
import type { MessageActivity } from '../../outreach/outreach.ts';
import type { EmailFunnel, EmailStatus, SequenceOverview } from '../../shared/shared.ts';
import { type Database, isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { json } from './values.ts';

export const EVENT_TYPES = ['sent', 'opened', 'replied', 'bounced', 'unsubscribed', 'complained'] as const;
export type EmailEventType = (typeof EVENT_TYPES)[number];

export interface EmailEventInput {
  messageId?: string | null;
  prospectId?: string | null;
  type: EmailEventType;
  meta?: object | null;
}

/** An e-mail as the calendar shows it, next to direct messages. */
export type EmailActivity = Omit<MessageActivity, 'id' | 'actionType' | 'platform' | 'status'> & {
  id: string;
  platform: 'email-outreach';
  subject: string;
  company: string | null;
  status: EmailStatus;
};

export function createHistory({ getDb }: Connection) {
  return {
    addEvent: (event: EmailEventInput): void => recordEvent(getDb(), event),

    /** The number of e-mails of an agent or campaign in each state, and of the different answers. */
    funnel(
      agentId: string,
      campaignId?: string | null,
    ): EmailFunnel & { byStatus: Partial<Record<EmailStatus, number>> } {
      const values = { agentId, campaignId: campaignId || null };
      const byStatus = counts<EmailStatus>(getDb().all(BY_STATUS, values));
      const events = counts<EmailEventType>(getDb().all(BY_EVENT, values));
      return {
        discovered: getDb().get<{ n: number }>(PEOPLE, values)?.n ?? 0,
        drafted: Object.values(byStatus).reduce((sum, n) => sum + n, 0),
        pending: byStatus.pending_review ?? 0,
        approved: byStatus.approved ?? 0,
        sent: byStatus.sent ?? 0,
        skipped: byStatus.skipped ?? 0,
        failed: byStatus.failed ?? 0,
        opened: events.opened ?? 0,
        replied: events.replied ?? 0,
        bounced: events.bounced ?? 0,
        unsubscribed: events.unsubscribed ?? 0,
        byStatus,
      };
    },

    /** The number of e-mails sent on each UTC day, the earliest first. */
    sentActivity: (agentId: string, days = 140, campaignId?: string | null): SequenceOverview['activity'] =>
      getDb().all(PER_DAY, {
        agentId,
        campaignId: campaignId || null,
        from: `-${days} days`,
        now: isoTime(),
      }),

    /** The sent e-mails of every agent, the earliest first. Those of deleted campaigns have no address. */
    listSentForAnalytics: (since = '') => getDb().all<SentEmail>(ALL_SENT, since),

    /** What an agent drafted or sent between two times (inclusive), the oldest draft first. */
    listActivity: (agentId: string | null | undefined, from: string, to: string): EmailActivity[] =>
      agentId ? getDb().all<EmailActivity>(ACTIVITY, { agentId, from, to }) : [],
  };
}

export function recordEvent(db: Database, { messageId, prospectId, type, meta }: EmailEventInput): void {
  db.run(
    'INSERT INTO events (id, message_id, prospect_id, type, meta_json, at) VALUES (?, ?, ?, ?, ?, ?)',
    randomUUID(),
    messageId,
    prospectId,
    type,
    json(meta),
    isoTime(),
  );
}

const counts = <Name extends string>(rows: { name: Name; n: number }[]) =>
  Object.fromEntries(rows.map(({ name, n }) => [name, n])) as Partial<Record<Name, number>>;

const COUNTED = `m.agent_id = :agentId AND (:campaignId IS NULL OR m.campaign_id = :campaignId) AND m.deleted_at IS NULL`;

// The plus sign prevents SQLite from using an index on the status, for which it would have to read every
// whole e-mail.
const BY_STATUS = `SELECT m.status AS name, count(*) AS n FROM messages m WHERE ${COUNTED} GROUP BY +m.status`;

const BY_EVENT = `
  SELECT e.type AS name, count(DISTINCT m.id) AS n FROM events e CROSS JOIN messages m ON m.id = e.message_id
  WHERE e.type <> 'sent' AND ${COUNTED} GROUP BY e.type`;

const PEOPLE = `SELECT count(DISTINCT m.prospect_id) AS n FROM messages m WHERE ${COUNTED}`;

const PER_DAY = `
  SELECT date(m.sent_at) AS day, count(*) FILTER (WHERE m.sequence_step = 0) AS first_touch,
    count(*) FILTER (WHERE m.sequence_step > 0) AS follow_ups
  FROM messages m WHERE ${COUNTED} AND m.status = 'sent' AND m.sent_at >= date(:now, :from)
  GROUP BY day ORDER BY day`;

const ALL_SENT = `
  SELECT m.id, m.agent_id, m.subject, m.body_text, m.sent_at, m.sequence_step,
    CASE WHEN c.deleted_at IS NULL THEN coalesce(m.sent_to, p.email) END AS email, m.prospect_id, p.name, p.source_url
  FROM messages m JOIN prospects p ON p.id = m.prospect_id JOIN campaigns c ON c.id = m.campaign_id
  WHERE m.status = 'sent' AND m.sent_at >= ? AND m.deleted_at IS NULL
  ORDER BY m.sent_at`;

const ACTIVITY = `
  SELECT m.id, m.agent_id AS agentId, 'email-outreach' AS platform, p.email AS handle,
    coalesce(nullif(p.name, ''), nullif(p.company, ''), p.email) AS displayName, m.subject, m.body_text AS draft,
    m.body_text AS finalSentText, m.status, NULL AS conversationUrl, p.source_url AS sourceUrl, NULL AS profileUrl,
    p.company, p.icp_score AS score, p.score_reasoning AS reasoning, m.created_at AS createdAt, m.sent_at AS sentAt
  FROM messages m JOIN prospects p ON p.id = m.prospect_id JOIN campaigns c ON c.id = m.campaign_id
  WHERE m.deleted_at IS NULL AND c.deleted_at IS NULL AND m.rowid IN (
    SELECT rowid FROM messages WHERE agent_id = :agentId AND sent_at BETWEEN :from AND :to
    UNION SELECT rowid FROM messages WHERE agent_id = :agentId AND created_at BETWEEN :from AND :to)
  ORDER BY m.created_at, m.rowid LIMIT 2000`;
