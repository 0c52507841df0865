// E-mails from draft to sent. The callers decide which change is allowed when. The functions return the
// number of changed messages; 0 means that nothing was changed.

import { randomUUID } from 'node:crypto';
import type { EmailCampaign, EmailStatus, SentEmailText } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import type { EmailProspect } from './prospects.ts';
import { NO_SENDING, type Protection } from './protection.ts';
import { IS_MISSED, isNotUnique } from './values.ts';

/** A row of the table `messages`. */
export interface EmailMessage {
  id: string;
  campaign_id: string;
  agent_id: string;
  prospect_id: string;
  /** Null: the mailbox is chosen when the e-mail is sent. */
  account_id: string | null;
  /** 0 is the first e-mail, 1 the first follow-up. */
  sequence_step: number;
  parent_message_id: string | null;
  subject: string;
  /** Without the footer, which is added when the e-mail is sent. */
  body_text: string;
  status: EmailStatus;
  message_id_header: string | null;
  in_reply_to_header: string | null;
  open_token: string | null;
  error: string | null;
  /** For the status `approved`: when the e-mail is sent automatically. */
  scheduled_at: string | null;
  created_at: string;
  updated_at: string;
  sent_at: string | null;
  archived_at: string | null;
  deleted_at: string | null;
  gmail_message_id: string | null;
  gmail_thread_id: string | null;
  /** The address to which the e-mail was sent. The person's current one may differ. */
  sent_to: string | null;
  /** The address from which the e-mail was sent. The mailbox's current one may differ. */
  sent_from: string | null;
  /**
   * For planned e-mails: the user has stopped this one. It stays stopped until they send it or plan it again.
   */
  stopped_at: string | null;
  /** When the user pressed "Send". The e-mail is sent as soon as that is possible. */
  asked_at: string | null;
  /** 1: the user sent just this e-mail; 0: it was part of a list. */
  asked_alone: number;
  /**
   * For e-mails that wait for review: when this one should have left. That was so long ago that the user
   * decides about it again.
   */
  missed_at: string | null;
  /**
   * The planned time that the application has chosen, and may change. If it differs from `scheduled_at`, the
   * user has chosen that one.
   */
  given_at: string | null;
  /** What this step of the sequence was about when the e-mail was drafted. */
  step_hint: string | null;
}

/** A message together with its recipient. */
export interface AddressedEmail
  extends EmailMessage,
    Pick<
      EmailProspect,
      | 'email'
      | 'company'
      | 'domain'
      | 'phone'
      | 'location'
      | 'icp_score'
      | 'email_confidence'
      | 'email_method'
      | 'source'
      | 'source_url'
      | 'research_json'
    > {
  prospect_name: string | null;
  prospect_reasoning: string | null;
}

/** The columns of an `AddressedEmail`, for a message `m` to the person `p`. */
export const ADDRESSED_EMAIL_COLUMNS = `
  m.*, p.email, p.name AS prospect_name, p.company, p.domain, p.phone, p.location, p.icp_score,
  p.score_reasoning AS prospect_reasoning, p.email_confidence, p.email_method, p.source, p.source_url, p.research_json`;

export interface EmailDraftInput {
  campaignId: string;
  agentId: string;
  prospectId: string;
  accountId?: string | null;
  sequenceStep?: number;
  /** Only for a follow-up: the e-mail before it. */
  parentMessageId?: string | null;
  stepHint?: string | null;
  subject: string;
  bodyText: string;
}

/**
 * Details that are stored with a new status. Absent fields keep their value, except `error`, which is
 * cleared.
 */
export interface StatusDetails {
  messageIdHeader?: string | null;
  inReplyToHeader?: string | null;
  openToken?: string | null;
  error?: string | null;
  accountId?: string | null;
}

export type ScheduledEmail = Pick<
  AddressedEmail,
  | 'id'
  | 'agent_id'
  | 'campaign_id'
  | 'parent_message_id'
  | 'subject'
  | 'body_text'
  | 'error'
  | 'stopped_at'
  | 'email'
  | 'prospect_name'
  | 'company'
  | 'location'
> & { scheduled_at: string };

export type PlannedEmailRow = Pick<
  AddressedEmail,
  | 'id'
  | 'agent_id'
  | 'campaign_id'
  | 'account_id'
  | 'sequence_step'
  | 'stopped_at'
  | 'given_at'
  | 'created_at'
  | 'location'
> & { scheduled_at: string };

export function createMessages({ getDb }: Connection, { recordReplyDecision }: Protection) {
  function change(sql: string, values: Record<string, unknown>): number {
    try {
      return getDb().run(sql, { ...values, now: isoTime() }).changes;
    } catch (error) {
      throw isNotUnique(error) ? new Error(OTHER_DRAFT) : error;
    }
  }

  return {
    /** The texts of an agent's latest first e-mails, the newest first. */
    latestTexts: (agentId: string, limit = 200): string[] =>
      getDb()
        .all<{ text: string }>(LATEST_TEXTS, agentId, limit)
        .map(({ text }) => text),

    /** The latest first e-mails of a campaign, the oldest first. Leaves out people who want no more. */
    latestDrafts: (campaignId: string, limit: number): string[] =>
      getDb()
        .all<{ text: string }>(LATEST_DRAFTS, campaignId, limit)
        .map(({ text }) => text)
        .reverse(),

    /**
     * Whether the model may see an earlier e-mail while it writes for a campaign. It must have been written for the
     * same business, whose name may have changed, in a campaign that still exists, and to somebody who has not opted
     * out. `key` is the id of the e-mail or the address of its reader; anything else says nothing about them.
     */
    mayQuote({ contextSnapshot }: Pick<EmailCampaign, 'contextSnapshot'>, key: string): boolean {
      const { businessName: business = '', productUrl: site = '' } = contextSnapshot ?? {};
      const isKnown = key.includes('@') || getDb().get('SELECT 1 FROM messages WHERE id = ?', key);
      return !isKnown || getDb().get(QUOTABLE, { key, business, site }) !== undefined;
    },

    /** Returns the new message's id. Throws if another draft of the same step to the same person exists. */
    insertDraft({ sequenceStep = 0, ...draft }: EmailDraftInput): string {
      const id = randomUUID();
      change(INSERT, { id, sequenceStep, ...draft });
      return id;
    },

    getMessage: (id: string): AddressedEmail | null => getDb().get<AddressedEmail>(ONE, id) ?? null,

    /** All e-mails to a person in a campaign, the oldest first. */
    sentTo: (campaignId: string, prospectId: string) =>
      getDb().all<SentEmailText>(SENT_TO, { campaignId, prospectId }),

    updateDraft: (id: string, { subject, bodyText }: { subject?: string; bodyText?: string }) =>
      change(
        `UPDATE messages SET subject = coalesce(:subject, subject), body_text = coalesce(:bodyText, body_text),
           updated_at = :now WHERE id = :id`,
        { id, subject, bodyText },
      ),

    /** If a failed draft is approved again, its former planned time no longer counts. */
    setStatus: (id: string, status: EmailStatus, details: StatusDetails = {}) =>
      change(SET_STATUS, { id, status, ...details }),

    /** Null puts the draft back into review. `isGiven`: the application has chosen the time. */
    setSchedule: (id: string, scheduledAt: string | null, isGiven = false) =>
      change(
        scheduledAt
          ? `UPDATE messages SET scheduled_at = :scheduledAt, status = 'approved', error = NULL, stopped_at = NULL, asked_at = NULL,
               missed_at = NULL, given_at = CASE WHEN :isGiven THEN :scheduledAt ELSE given_at END, updated_at = :now
             WHERE id = :id`
          : `UPDATE messages SET scheduled_at = NULL, status = 'pending_review', error = NULL, updated_at = :now
             WHERE id = :id`,
        scheduledAt ? { id, scheduledAt, isGiven } : { id },
      ),

    /**
     * Stores that the user pressed "Send". This stays valid, even after a restart, until the e-mail is sent,
     * fails or is taken back.
     */
    requestSend: (id: string, isAlone: boolean) =>
      change(
        `UPDATE messages SET asked_at = :now, asked_alone = :isAlone, error = NULL, updated_at = :now
         WHERE id = :id AND status = 'approved'`,
        { id, isAlone },
      ),

    /** E-mails that the user has sent but that are still waiting, the oldest first. */
    sendRequests: () => getDb().all<{ id: string; agent_id: string }>(ASKED),

    /** The e-mail is no longer sent automatically. `error` tells why the user has to send it again. */
    cancelSendRequest: (id: string, error: string) =>
      change(
        `UPDATE messages SET asked_at = NULL, error = :error, updated_at = :now
         WHERE id = :id AND status = 'approved' AND scheduled_at IS NULL`,
        { id, error },
      ),

    /** Call this when the user has stopped everything that is being sent. */
    cancelAllSendRequests: () => change('UPDATE messages SET asked_at = NULL WHERE asked_at IS NOT NULL', {}),

    /** The user has stopped a planned e-mail. `error` is the message that they see on it. */
    stopPlanned: (id: string, error: string) =>
      change('UPDATE messages SET stopped_at = :now, error = :error, updated_at = :now WHERE id = :id', {
        id,
        error,
      }),

    /** The e-mail has waited for too long. `error` is the message that the user sees on it. */
    returnToUser: (id: string, error: string) =>
      change(
        `UPDATE messages SET status = 'pending_review', missed_at = coalesce(scheduled_at, asked_at), error = :error,
           scheduled_at = NULL, asked_at = NULL, stopped_at = NULL, updated_at = :now
         WHERE id = :id AND status = 'approved'`,
        { id, error },
      ),

    /** Plans e-mails again that were returned to the user before their time. Returns their agents. */
    planAgain: () =>
      getDb().all<{ agent_id: string }>(
        `UPDATE messages SET status = 'approved', scheduled_at = missed_at, missed_at = NULL, error = NULL, updated_at = :now
         WHERE status = 'pending_review' AND missed_at > :now RETURNING agent_id`,
        { now: isoTime() },
      ),

    /** The e-mails of a campaign that were returned to the user, and about which they have not decided yet. */
    missedEmails: (agentId: string, campaignId: string) =>
      getDb()
        .all<{ id: string }>(MISSED, { agentId, campaignId })
        .map(({ id }) => id),

    clearSchedule: (id: string) =>
      change('UPDATE messages SET scheduled_at = NULL, updated_at = :now WHERE id = :id', { id }),

    /**
     * E-mails that are due, follow-ups and the longest overdue ones first. Held-back ones are included again once nothing
     * prevents them. Those that were tried before come last, since one of them may be the reason why its
     * mailbox had to pause.
     */
    dueScheduled: (now: string) => getDb().all<{ id: string; agent_id: string }>(DUE, { now }),

    /**
     * The e-mails of all agents that are planned for a time before the given one, or for any time, with all that
     * their times depend on. The oldest ones come first.
     */
    plannedEmails: (before = '9999') => getDb().all<PlannedEmailRow>(PLANNED, before),

    /** The earliest first. */
    listScheduled: (agentId: string) => getDb().all<ScheduledEmail>(SCHEDULED, agentId),

    /**
     * Removes sent, skipped, cancelled and failed e-mails from the review queue: those of a campaign, of an
     * agent, or all.
     */
    archiveResolved: (agentId?: string | null, campaignId?: string | null) =>
      change(
        `UPDATE messages SET archived_at = :now, updated_at = :now
         WHERE status IN ('sent', 'skipped', 'cancelled', 'failed') AND archived_at IS NULL
           ${agentId ? 'AND agent_id = :agentId' : ''} ${campaignId ? 'AND campaign_id = :campaignId' : ''}`,
        { agentId, campaignId },
      ),

    /** For an answer that the user has seen but the inbox has not. */
    markReplied(
      agentId: string,
      prospectId: string,
      messageId?: string | null,
      wantsNoMore = false,
    ): { skippedDrafts: number } {
      const person = getDb().get<{ email: string | null }>(
        'SELECT email FROM prospects WHERE id = ?',
        prospectId,
      );
      if (!person?.email) return { skippedDrafts: change(SKIP_FOLLOW_UPS, { agentId, prospectId }) };
      const skippedDrafts = recordReplyDecision({
        email: person.email,
        ...(wantsNoMore
          ? { kind: 'unsubscribed', reason: 'You confirmed that they want no more email.' }
          : { kind: 'replied', reason: 'Reply confirmed by you. Follow-ups stopped.' }),
        messageId,
        prospectId,
      });
      return { skippedDrafts };
    },
  };
}

const OTHER_DRAFT = 'A newer draft of this email to the same person waits already.';

const LATEST_TEXTS = `
  SELECT body_text AS text FROM messages
  WHERE agent_id = ? AND sequence_step = 0 AND deleted_at IS NULL AND body_text <> ''
  ORDER BY created_at DESC LIMIT ?`;

const WANTS_MAIL = 'NOT EXISTS (SELECT 1 FROM suppression s WHERE s.email = p.email)';

const LATEST_DRAFTS = `
  SELECT m.body_text AS text FROM messages m JOIN prospects p ON p.id = m.prospect_id
  WHERE m.campaign_id = ? AND m.sequence_step = 0 AND m.deleted_at IS NULL AND ${WANTS_MAIL}
  ORDER BY m.created_at DESC, m.rowid DESC LIMIT ?`;

const QUOTABLE = `
  SELECT 1 FROM messages m JOIN campaigns c ON c.id = m.campaign_id JOIN prospects p ON p.id = m.prospect_id
  WHERE (m.id = :key OR m.prospect_id IN (SELECT id FROM prospects WHERE email = :key))
    AND c.deleted_at IS NULL AND ${WANTS_MAIL}
    AND (coalesce(json_extract(c.context_snapshot_json, '$.businessName'), :business) = :business
      OR nullif(json_extract(c.context_snapshot_json, '$.productUrl'), '') = :site)
  LIMIT 1`;

const INSERT = `
  INSERT INTO messages (id, campaign_id, agent_id, prospect_id, account_id, sequence_step, parent_message_id,
    step_hint, subject, body_text, created_at, updated_at)
  VALUES (:id, :campaignId, :agentId, :prospectId, :accountId, :sequenceStep, :parentMessageId,
    :stepHint, :subject, :bodyText, :now, :now)`;

const ONE = `SELECT ${ADDRESSED_EMAIL_COLUMNS} FROM messages m JOIN prospects p ON p.id = m.prospect_id WHERE m.id = ?`;

const SENT_TO = `
  SELECT id, subject, body_text AS bodyText, sent_at AS sentAt FROM messages
  WHERE prospect_id = :prospectId AND campaign_id = :campaignId AND status = 'sent' AND deleted_at IS NULL
  ORDER BY sent_at`;

const PRESENT_ADDRESS = '(SELECT email FROM prospects WHERE id = prospect_id)';

const SET_STATUS = `
  UPDATE messages SET
    status = :status,
    message_id_header = coalesce(:messageIdHeader, message_id_header),
    in_reply_to_header = coalesce(:inReplyToHeader, in_reply_to_header),
    open_token = coalesce(:openToken, open_token),
    account_id = coalesce(:accountId, account_id),
    error = :error,
    missed_at = NULL,
    asked_at = CASE WHEN :status IN ('approved', 'sending') AND status <> 'failed' THEN asked_at END,
    scheduled_at = CASE WHEN :status = 'approved' AND status = 'failed' THEN NULL ELSE scheduled_at END,
    sent_at = CASE :status WHEN 'sent' THEN :now ELSE sent_at END,
    sent_to = CASE :status
      WHEN 'sending' THEN ${PRESENT_ADDRESS}
      WHEN 'sent' THEN coalesce(sent_to, ${PRESENT_ADDRESS})
      ELSE sent_to END,
    sent_from = CASE :status
      WHEN 'sending' THEN (SELECT from_email FROM email_accounts WHERE id = coalesce(:accountId, account_id))
      ELSE sent_from END,
    updated_at = :now
  WHERE id = :id`;

const DUE = `
  SELECT m.id, m.agent_id
  FROM messages m
  JOIN campaigns c ON c.id = m.campaign_id AND c.status = 'active' AND c.deleted_at IS NULL
  JOIN prospects p ON p.id = m.prospect_id
  WHERE m.status = 'approved' AND m.scheduled_at <= :now AND m.archived_at IS NULL AND m.deleted_at IS NULL
    AND NOT ${NO_SENDING}
  ORDER BY m.message_id_header IS NOT NULL, m.sequence_step = 0, m.scheduled_at`;

const ASKED = `
  SELECT m.id, m.agent_id FROM messages m JOIN campaigns c ON c.id = m.campaign_id AND c.deleted_at IS NULL
  WHERE m.asked_at IS NOT NULL AND m.status = 'approved' AND m.scheduled_at IS NULL
    AND m.archived_at IS NULL AND m.deleted_at IS NULL
  ORDER BY m.asked_at, m.created_at, m.rowid`;

const MISSED = `
  SELECT id FROM messages
  WHERE agent_id = :agentId AND campaign_id = :campaignId AND ${IS_MISSED} ORDER BY missed_at, created_at`;

// The plus makes SQLite use the index of planned e-mails. For the order alone, it would read all that were ever sent.
const PLANNED = `
  SELECT m.id, m.agent_id, m.campaign_id, m.account_id, m.sequence_step, m.stopped_at, m.scheduled_at, m.given_at,
    m.created_at, p.location
  FROM messages m JOIN prospects p ON p.id = m.prospect_id
  WHERE m.scheduled_at < ? AND m.status = 'approved' AND m.archived_at IS NULL AND m.deleted_at IS NULL
  ORDER BY +m.created_at, m.rowid`;

const SCHEDULED = `
  SELECT m.id, m.agent_id, m.campaign_id, m.parent_message_id, m.subject, m.body_text, m.error, m.stopped_at, m.scheduled_at,
    p.email, p.name AS prospect_name, p.company, p.location
  FROM messages m JOIN prospects p ON p.id = m.prospect_id
  WHERE m.agent_id = ? AND m.status = 'approved' AND m.scheduled_at IS NOT NULL
    AND m.archived_at IS NULL AND m.deleted_at IS NULL
  ORDER BY m.scheduled_at`;

const SKIP_FOLLOW_UPS = `
  UPDATE messages SET status = 'skipped', scheduled_at = NULL, updated_at = :now
  WHERE agent_id = :agentId AND prospect_id = :prospectId AND sequence_step > 0
    AND status IN ('pending_review', 'approved') AND deleted_at IS NULL`;
