// Finds e-mails that have been unanswered long enough for the next one of their sequence. Nothing happens by
// the clock: agents ask for this when they run.

import { DAY, HOUR, protectionsThat, type SequenceOverview } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { ADDRESSED_EMAIL_COLUMNS, type AddressedEmail } from './messages.ts';
import { NO_FOLLOW_UP } from './protection.ts';
import { sqlList } from './values.ts';

/** An e-mail that was sent, and the step that follows it. */
export interface DueFollowUp extends AddressedEmail {
  next_step_id: string;
  next_step_index: number;
  next_wait_days: number;
  next_prompt_hint: string | null;
  /** How often writing it has failed. */
  tries: number;
}

interface Whose {
  agentId: string;
  campaignId?: string | null;
}

/**
 * After this long, people no longer remember the e-mail. So a step that the user adds later does not apply to
 * them.
 */
const LATEST = 60 * DAY;

export function createFollowUps({ getDb }: Connection) {
  /** The first people who may get another e-mail. Checked one by one, since only a few are needed. */
  function first(max: number, waiting: string, whose: Whose, { isDue = false } = {}) {
    const now = isoTime();
    const oldest = isoTime(Date.now() - LATEST);
    const found: { followUp: DueFollowUp; dueAt: string }[] = [];
    for (const { due_at: dueAt, ...candidate } of getDb().each<Waiting>(waiting, { ...whose })) {
      if (found.length >= max) break;
      if (dueAt < oldest || (isDue && dueAt > now)) continue;
      const followUp = getDb().get<DueFollowUp>(isDue ? NOW : SOME_DAY, { ...candidate, now });
      if (followUp) found.push({ followUp, dueAt });
    }
    return found;
  }

  return {
    /** Those who have waited longest come first. */
    dueFollowUps: (agentId: string, cap = 5): DueFollowUp[] =>
      first(cap, LONGEST_WAITING, { agentId }, { isDue: true }).map(({ followUp }) => followUp),

    /** When the campaign's next follow-up is due; null when there is none. */
    nextFollowUp: (agentId: string, campaignId: string): string | null =>
      first(1, NEXT_DUE, { agentId, campaignId })[0]?.dueAt ?? null,

    /** Postpones a follow-up that could not be written: it is due again in a day, after all others. */
    putOffFollowUp({ id }: Pick<DueFollowUp, 'id'>): void {
      getDb().run(PUT_OFF, { id, tries: 1, until: isoTime(Date.now() + DAY) });
    },

    /**
     * Postpones a follow-up by an hour because the model did not answer. This does not count as an attempt.
     */
    putOffUnanswered({ id }: Pick<DueFollowUp, 'id'>): void {
      getDb().run(PUT_OFF, { id, tries: 0, until: isoTime(Date.now() + HOUR) });
    },

    /**
     * The next e-mails of an agent's sequences, or of one campaign's: their number, and the first of them.
     */
    sequenceOverview(agentId: string, campaignId?: string | null): Omit<SequenceOverview, 'activity'> {
      const whose = { agentId, campaignId: campaignId || null };
      const now = isoTime();
      const oldest = isoTime(Date.now() - LATEST);
      const waiting = getDb().all<Waiting>(WAITING, { ...whose, now, oldest });
      const upcoming = waiting.slice(0, 30).flatMap(({ due_at: dueAt, ...candidate }) => {
        const followUp = getDb().get<DueFollowUp>(SOME_DAY, { ...candidate, now });
        return followUp ? [upcomingRow(followUp, dueAt)] : [];
      });
      const pendingFollowUps = getDb().get<{ n: number }>(PENDING, whose)?.n ?? 0;
      return {
        upcoming,
        pendingFollowUps,
        inSequence: waiting.length + pendingFollowUps,
        nextDue: upcoming[0]?.due_date ?? null,
      };
    },
  };
}

const upcomingRow = (followUp: DueFollowUp, dueAt: string): SequenceOverview['upcoming'][number] => ({
  prospect_id: followUp.prospect_id,
  prospect_name: followUp.prospect_name,
  email: followUp.email ?? '',
  company: followUp.company,
  next_step_index: followUp.next_step_index,
  next_prompt_hint: followUp.next_prompt_hint,
  sent_at: followUp.sent_at ?? '',
  due_date: dueAt.slice(0, 10),
  tries: followUp.tries,
});

interface Waiting {
  /** The rowid of the last e-mail to this person in the campaign. */
  message: number;
  /** The next step, after those that the user has skipped. */
  step: string;
  due_at: string;
}

/**
 * Uses only indexes, since it has to pass over the many people who have completed their sequence. `which` is a
 * condition on their e-mails.
 */
const stillToCome = (which = '') => `
  SELECT m.rowid AS message, next.id AS step, strftime('%Y-%m-%dT%H:%M:%fZ', m.sent_at, CASE person.furthest
    WHEN person.reached THEN next.wait_days
    ELSE (SELECT sum(s.wait_days) FROM sequence_steps s
      WHERE s.campaign_id = person.campaign_id AND s.enabled = 1 AND s.deleted_at IS NULL
        AND s.step_index > person.reached AND s.step_index <= next.step_index)
    END || ' days') AS due_at
  FROM (
    SELECT campaign_id, prospect_id, max(sequence_step) AS furthest,
      max(sequence_step) FILTER (WHERE status <> 'skipped') AS reached
    FROM messages
    WHERE agent_id = :agentId AND deleted_at IS NULL ${which}
    GROUP BY campaign_id, prospect_id) person
  CROSS JOIN sequence_steps next ON next.campaign_id = person.campaign_id
    AND next.step_index = person.furthest + 1 AND next.enabled = 1 AND next.deleted_at IS NULL
  CROSS JOIN campaigns c ON c.id = person.campaign_id AND c.status = 'active' AND c.deleted_at IS NULL
  CROSS JOIN messages m ON m.agent_id = :agentId AND m.campaign_id = person.campaign_id
    AND m.prospect_id = person.prospect_id AND m.sequence_step = person.reached AND m.deleted_at IS NULL
    AND m.status = 'sent'`;

const LONGEST_WAITING = `${stillToCome()}
  ORDER BY EXISTS (SELECT 1 FROM follow_up_trouble WHERE message_id = m.id), m.sent_at`;
const NEXT_DUE = `${stillToCome('AND campaign_id = :campaignId')} ORDER BY due_at`;

const SAID = `SELECT count(*) FROM messages said WHERE said.prospect_id = m.prospect_id
  AND said.campaign_id = m.campaign_id AND said.step_hint = next.prompt_hint AND said.status = 'sent'`;
const MEANT = `SELECT count(*) FROM sequence_steps s WHERE s.campaign_id = m.campaign_id
  AND s.prompt_hint = next.prompt_hint AND s.step_index < next.step_index AND s.deleted_at IS NULL`;

/** If the user deletes a step and adds it again, people who already got its e-mail do not get it twice. */
const MAY_GET_IT = `
  NOT EXISTS (SELECT 1 FROM events e WHERE e.prospect_id = m.prospect_id
    AND e.type IN ${sqlList(protectionsThat((facts) => !facts.isHold))})
  AND (${SAID}) <= (${MEANT})
  AND NOT ${NO_FOLLOW_UP}`;

const SOME_DAY = `
  SELECT ${ADDRESSED_EMAIL_COLUMNS}, next.id AS next_step_id, next.step_index AS next_step_index, next.wait_days AS next_wait_days,
    next.prompt_hint AS next_prompt_hint, coalesce(trouble.tries, 0) AS tries
  FROM messages m JOIN prospects p ON p.id = m.prospect_id JOIN sequence_steps next ON next.id = :step
  LEFT JOIN follow_up_trouble trouble ON trouble.message_id = m.id
  WHERE m.rowid = :message AND ${MAY_GET_IT}`;
const NOW = `${SOME_DAY} AND (trouble.until_at IS NULL OR trouble.until_at <= :now)`;

const WAITING = `
  SELECT waiting.* FROM (${stillToCome('AND (:campaignId IS NULL OR campaign_id = :campaignId)')}) waiting
  JOIN messages m ON m.rowid = waiting.message
  JOIN prospects p ON p.id = m.prospect_id JOIN sequence_steps next ON next.id = waiting.step
  WHERE waiting.due_at >= :oldest AND ${MAY_GET_IT} ORDER BY waiting.due_at`;

const PUT_OFF = `
  INSERT INTO follow_up_trouble (message_id, tries, until_at) VALUES (:id, :tries, :until)
  ON CONFLICT (message_id) DO UPDATE SET tries = tries + excluded.tries, until_at = excluded.until_at`;

const PENDING = `
  SELECT count(*) n FROM messages
  WHERE agent_id = :agentId AND (:campaignId IS NULL OR campaign_id = :campaignId) AND sequence_step > 0
    AND status IN ('pending_review', 'approved') AND archived_at IS NULL AND deleted_at IS NULL`;
