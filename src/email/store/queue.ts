// The review queue: the latest e-mails with everything that the user needs to decide about them.

import type { EmailQueueItem, EmailStatus } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { ADDRESSED, type AddressedEmail } from './messages.ts';
import { NO_FOLLOW_UP, type Protection } from './protection.ts';
import { parsed } from './values.ts';

/** What is put under the text is known where e-mails are sent. */
export type QueuedEmail = Omit<EmailQueueItem, 'footerText'>;

export function createQueue({ getDb }: Connection, { replyProtection }: Protection) {
  return {
    /** The latest ones of an agent, or of all; asked for some states, those among them that have these. */
    listQueue(agentId?: string | null, statuses?: EmailStatus[] | null, limit = 200): QueuedEmail[] {
      const now = isoTime();
      const rows = agentId
        ? getDb().all<QueueRow>(AGENT_QUEUE, { agentId, now, limit })
        : getDb().all<QueueRow>(QUEUE, { now, limit });
      const wanted = statuses?.length ? rows.filter(({ status }) => statuses.includes(status)) : rows;
      return wanted.map((row) => ({
        ...queueItem(row),
        replyProtection: row.is_protected
          ? replyProtection(row.email, row.campaign_id, row.sequence_step === 0 && row.status !== 'sent')
          : null,
      }));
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
  sequenceStep: row.sequence_step,
  parentMessageId: row.parent_message_id,
  subject: row.subject,
  bodyText: row.body_text,
  status: row.status,
  error: row.error,
  createdAt: row.created_at,
  sentAt: row.sent_at,
  scheduledAt: row.scheduled_at,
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

/** The inner order is that of an index, so that only the chosen rows are read. */
const queue = (whose: string) => `
  SELECT ${ADDRESSED}, parent.subject AS parent_subject, parent.body_text AS parent_body,
    parent.sent_at AS parent_sent_at,
    (SELECT count(*) ${STEPS}) AS total_steps,
    (SELECT s.wait_days ${STEPS} AND s.step_index = m.sequence_step + 1) AS next_wait_days,
    ${NO_FOLLOW_UP} AS is_protected
  FROM messages m
  JOIN prospects p ON p.id = m.prospect_id
  LEFT JOIN messages parent ON parent.id = m.parent_message_id
  WHERE ${whose} m.archived_at IS NULL AND m.deleted_at IS NULL
  ORDER BY m.created_at DESC LIMIT :limit`;

const AGENT_QUEUE = queue('m.agent_id = :agentId AND');
const QUEUE = queue('');
