// E-mails from draft to sent. Which step is allowed from where is for the callers to say; a step answers how
// many messages it changed, and 0 means that nothing was written.

import { randomUUID } from 'node:crypto';
import type { EmailStatus, SentEmailText } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import type { EmailProspect } from './prospects.ts';
import { NO_SENDING, type Protection } from './protection.ts';

/** A row of `messages`. */
export interface EmailMessage {
  id: string;
  campaign_id: string;
  agent_id: string;
  prospect_id: string;
  /** Null: chosen when it is sent. */
  account_id: string | null;
  /** 0 is the first e-mail, 1 the first follow-up. */
  sequence_step: number;
  parent_message_id: string | null;
  subject: string;
  /** Without what is put under it when it is sent. */
  body_text: string;
  status: EmailStatus;
  message_id_header: string | null;
  in_reply_to_header: string | null;
  open_token: string | null;
  error: string | null;
  /** With `approved`: when it goes out by itself. */
  scheduled_at: string | null;
  created_at: string;
  updated_at: string;
  sent_at: string | null;
  archived_at: string | null;
  deleted_at: string | null;
  gmail_message_id: string | null;
  gmail_thread_id: string | null;
  /** The address that it went to; the person may have another by now. */
  sent_to: string | null;
  /** The address that it left from; its mailbox may have another by now. */
  sent_from: string | null;
  /** With a time to send: the user has stopped it, until they send it or plan it anew. */
  stopped_at: string | null;
  /** When the user has sent it; it leaves by itself as soon as it can. */
  asked_at: string | null;
  /** 1: they have sent this very one, and not a whole list. */
  asked_alone: number;
  /** What the step of the sequence was about when it was drafted. */
  step_hint: string | null;
}

/** With its recipient. */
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
export const ADDRESSED = `
  m.*, p.email, p.name AS prospect_name, p.company, p.domain, p.phone, p.location, p.icp_score,
  p.score_reasoning AS prospect_reasoning, p.email_confidence, p.email_method, p.source, p.source_url, p.research_json`;

export interface EmailDraftInput {
  campaignId: string;
  agentId: string;
  prospectId: string;
  accountId?: string | null;
  sequenceStep?: number;
  /** For a follow-up, the e-mail before it. */
  parentMessageId?: string | null;
  stepHint?: string | null;
  subject: string;
  bodyText: string;
}

/** What is known of an e-mail once it is on its way; what is absent stays as it is, but for the error. */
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

type PlannedEmail = Pick<EmailMessage, 'id' | 'agent_id' | 'campaign_id' | 'account_id'> & {
  scheduled_at: string;
};

export function createMessages({ getDb }: Connection, { recordReplyDecision }: Protection) {
  const change = (sql: string, values: Record<string, unknown>) =>
    getDb().run(sql, { ...values, now: isoTime() }).changes;

  return {
    /** The new message's id. Fails while the same step to the same person is open. */
    insertDraft({ sequenceStep = 0, ...draft }: EmailDraftInput): string {
      const id = randomUUID();
      change(INSERT, { id, sequenceStep, ...draft });
      return id;
    },

    getMessage: (id: string): AddressedEmail | null => getDb().get<AddressedEmail>(ONE, id) ?? null,

    /** What somebody got in a campaign, the first e-mail first. */
    sentTo: (campaignId: string, prospectId: string) =>
      getDb().all<SentEmailText>(SENT_TO, { campaignId, prospectId }),

    updateDraft: (id: string, { subject, bodyText }: { subject?: string; bodyText?: string }) =>
      change(
        `UPDATE messages SET subject = coalesce(:subject, subject), body_text = coalesce(:bodyText, body_text),
           updated_at = :now WHERE id = :id`,
        { id, subject, bodyText },
      ),

    /** A time that was set before a failure counts no more once the draft is approved again. */
    setStatus: (id: string, status: EmailStatus, details: StatusDetails = {}) =>
      change(SET_STATUS, { id, status, ...details }),

    /** With null the draft goes back to review. */
    setSchedule: (id: string, scheduledAt: string | null) =>
      change(
        scheduledAt
          ? `UPDATE messages SET scheduled_at = :scheduledAt, status = 'approved', error = NULL, stopped_at = NULL, asked_at = NULL,
               updated_at = :now
             WHERE id = :id`
          : `UPDATE messages SET scheduled_at = NULL, status = 'pending_review', updated_at = :now WHERE id = :id`,
        { id, scheduledAt },
      ),

    /** The user has sent it. That holds until it leaves, fails or is taken back, also after a restart. */
    askToSend: (id: string, isAlone: boolean) =>
      change(
        `UPDATE messages SET asked_at = :now, asked_alone = :isAlone, error = NULL, updated_at = :now
         WHERE id = :id AND status = 'approved'`,
        { id, isAlone },
      ),

    /** What the user has sent and is still here, the longest waiting first. */
    askedEmails: () => getDb().all<{ id: string; agent_id: string }>(ASKED),

    /** The e-mail no longer leaves by itself; `error` says why the user has to send it again. */
    endAsking: (id: string, error: string) =>
      change(
        `UPDATE messages SET asked_at = NULL, error = :error, updated_at = :now
         WHERE id = :id AND status = 'approved' AND scheduled_at IS NULL`,
        { id, error },
      ),

    /** The user has stopped all that is on its way. */
    forgetAsked: () => change('UPDATE messages SET asked_at = NULL WHERE asked_at IS NOT NULL', {}),

    /** The user has stopped a planned e-mail at its time; `error` tells them so. */
    stopPlanned: (id: string, error: string) =>
      change('UPDATE messages SET stopped_at = :now, error = :error, updated_at = :now WHERE id = :id', {
        id,
        error,
      }),

    clearSchedule: (id: string) =>
      change('UPDATE messages SET scheduled_at = NULL, updated_at = :now WHERE id = :id', { id }),

    /**
     * What is due to go out, the longest due first. What is kept back comes again once nothing is in its way,
     * and what was tried before comes last: it may be why its mailbox had to rest.
     */
    dueScheduled: (now: string) => getDb().all<{ id: string; agent_id: string }>(DUE, { now }),

    /** The planned e-mails of every agent, with what tells from which mailbox they go. */
    plannedEmails: () => getDb().all<PlannedEmail>(PLANNED),

    /** The earliest first. */
    listScheduled: (agentId: string) => getDb().all<ScheduledEmail>(SCHEDULED, agentId),

    /**
     * Takes what is sent, skipped, cancelled or failed out of the review queue: of a campaign, an agent, or
     * all.
     */
    archiveResolved: (agentId?: string | null, campaignId?: string | null) =>
      change(
        `UPDATE messages SET archived_at = :now, updated_at = :now
         WHERE status IN ('sent', 'skipped', 'cancelled', 'failed') AND archived_at IS NULL
           ${agentId ? 'AND agent_id = :agentId' : ''} ${campaignId ? 'AND campaign_id = :campaignId' : ''}`,
        { agentId, campaignId },
      ),

    /** The user has seen an answer that the inbox does not know of. */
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

const INSERT = `
  INSERT INTO messages (id, campaign_id, agent_id, prospect_id, account_id, sequence_step, parent_message_id,
    step_hint, subject, body_text, created_at, updated_at)
  VALUES (:id, :campaignId, :agentId, :prospectId, :accountId, :sequenceStep, :parentMessageId,
    :stepHint, :subject, :bodyText, :now, :now)`;

const ONE = `SELECT ${ADDRESSED} FROM messages m JOIN prospects p ON p.id = m.prospect_id WHERE m.id = ?`;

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
  ORDER BY m.message_id_header IS NOT NULL, m.scheduled_at`;

const ASKED = `
  SELECT m.id, m.agent_id FROM messages m JOIN campaigns c ON c.id = m.campaign_id AND c.deleted_at IS NULL
  WHERE m.asked_at IS NOT NULL AND m.status = 'approved' AND m.scheduled_at IS NULL
    AND m.archived_at IS NULL AND m.deleted_at IS NULL
  ORDER BY m.asked_at, m.created_at, m.rowid`;

const PLANNED = `
  SELECT id, agent_id, campaign_id, account_id, scheduled_at FROM messages
  WHERE scheduled_at IS NOT NULL AND status = 'approved' AND archived_at IS NULL AND deleted_at IS NULL`;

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
