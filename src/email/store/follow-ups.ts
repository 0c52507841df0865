// Which e-mails have been without an answer for long enough that the next one of their sequence is due. Nothing is
// sent or drafted by the clock: agents ask here when they run.

import type { SequenceOverview } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import type { AddressedEmail, EmailMessage } from './messages.ts';
import { NO_FOLLOW_UP } from './protection.ts';

/** An e-mail that was sent, and the step that comes after it. */
export interface DueFollowUp
  extends EmailMessage,
    Pick<AddressedEmail, 'email' | 'prospect_name' | 'company' | 'domain' | 'research_json'> {
  next_step_id: string;
  next_step_index: number;
  next_wait_days: number;
  next_prompt_hint: string | null;
}

export function createFollowUps({ getDb }: Connection) {
  return {
    /** The longest without an answer first. */
    dueFollowUps: (agentId: string, cap = 5): DueFollowUp[] =>
      getDb().all<DueFollowUp>(DUE, { agentId, cap, now: isoTime() }),

    /** What comes next in an agent's sequences, or in one campaign's. */
    sequenceOverview(agentId: string, campaignId?: string | null): Omit<SequenceOverview, 'activity'> {
      const values = { agentId, campaignId: campaignId || null, now: isoTime() };
      const upcoming = getDb().all<SequenceOverview['upcoming'][number]>(UPCOMING, values);
      const pendingFollowUps = getDb().get<{ n: number }>(PENDING, values)?.n ?? 0;
      return {
        upcoming,
        pendingFollowUps,
        inSequence: upcoming.length + pendingFollowUps,
        nextDue: upcoming[0]?.due_date ?? null,
      };
    },
  };
}

/**
 * The last e-mail `m` sent to a person in a campaign, and the step `next` after it and after those that the user
 * skipped since. `wait` are the days between the two.
 */
const WAITING = `
  FROM messages m
  JOIN campaigns c ON c.id = m.campaign_id AND c.status = 'active' AND c.deleted_at IS NULL
  JOIN prospects p ON p.id = m.prospect_id
  JOIN sequence_steps next ON next.campaign_id = m.campaign_id AND next.enabled = 1 AND next.deleted_at IS NULL
    AND next.step_index = 1 + (SELECT max(later.sequence_step) FROM messages later
      WHERE later.prospect_id = m.prospect_id AND later.campaign_id = m.campaign_id AND later.deleted_at IS NULL)
  WHERE m.agent_id = :agentId AND m.status = 'sent' AND m.deleted_at IS NULL
    AND NOT EXISTS (SELECT 1 FROM messages later
      WHERE later.prospect_id = m.prospect_id AND later.campaign_id = m.campaign_id
        AND later.sequence_step > m.sequence_step AND later.status <> 'skipped' AND later.deleted_at IS NULL)
    AND NOT EXISTS (SELECT 1 FROM events e WHERE e.prospect_id = m.prospect_id
      AND e.type IN ('replied', 'bounced', 'unsubscribed', 'complained'))
    AND NOT ${NO_FOLLOW_UP}`;

const WAIT = `(SELECT sum(s.wait_days) FROM sequence_steps s
  WHERE s.campaign_id = m.campaign_id AND s.enabled = 1 AND s.deleted_at IS NULL
    AND s.step_index > m.sequence_step AND s.step_index <= next.step_index)`;

const DUE = `
  SELECT m.*, p.email, p.name AS prospect_name, p.company, p.domain, p.research_json,
    next.id AS next_step_id, next.step_index AS next_step_index, next.wait_days AS next_wait_days,
    next.prompt_hint AS next_prompt_hint
  ${WAITING} AND m.sent_at <= strftime('%Y-%m-%dT%H:%M:%fZ', :now, -${WAIT} || ' days')
  ORDER BY m.sent_at LIMIT :cap`;

const UPCOMING = `
  SELECT m.prospect_id, p.name AS prospect_name, p.email, p.company, next.step_index AS next_step_index,
    next.prompt_hint AS next_prompt_hint, m.sent_at, date(m.sent_at, ${WAIT} || ' days') AS due_date
  ${WAITING} AND (:campaignId IS NULL OR m.campaign_id = :campaignId)
  ORDER BY due_date, m.sent_at LIMIT 30`;

const PENDING = `
  SELECT count(*) n FROM messages
  WHERE agent_id = :agentId AND (:campaignId IS NULL OR campaign_id = :campaignId) AND sequence_step > 0
    AND status IN ('pending_review', 'approved') AND archived_at IS NULL AND deleted_at IS NULL`;
