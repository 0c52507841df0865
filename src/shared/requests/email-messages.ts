// Drafted e-mails: review, sending, follow-ups, and addresses that must never be written to.

import type { Ms } from '../records/records.ts';
import type { ProtectionKind, SuppressionReason } from '../reply-protection.ts';
import type { SkippedMessages } from './messaging.ts';
import { anything, id, listOf, oneOf, optional, positive, text } from './needs.ts';
import { answers } from './request.ts';

export type EmailStatus =
  'pending_review' | 'approved' | 'sending' | 'sent' | 'skipped' | 'failed' | 'cancelled';

/** Why an address gets no more e-mails, or none for now. */
export interface ReplyProtection {
  kind: ProtectionKind;
  /** A sentence for the user. */
  reason: string;
  updated_at: string;
  /** The address is on the suppression list. */
  blocked?: true;
  until_at?: string | null;
  message_id?: string | null;
}

export interface PlannedEmail {
  scheduledAt: string;
  /** What would stop the e-mail at its planned time, if nothing changes until then. */
  heldBack?: string;
}

/** An e-mail as shown in the review queue. */
export interface EmailQueueItem {
  id: string;
  campaignId: string;
  agentId: string;
  prospectId: string;
  /** Mailbox to send from; null: chosen when the e-mail is sent. */
  accountId: string | null;
  /** The sender's address; null when no mailbox can send the e-mail. */
  fromEmail: string | null;
  /** 0 is the first e-mail, 1 the first follow-up. */
  sequenceStep: number;
  parentMessageId: string | null;
  subject: string;
  bodyText: string;
  /** What is added below the text when it is sent. */
  footerText: string;
  status: EmailStatus;
  error: string | null;
  createdAt: string;
  sentAt: string | null;
  /** Set for an approved e-mail with a planned time. */
  scheduledAt: string | null;
  /** When the user pressed "send". The e-mail goes out as soon as possible. */
  askedAt: string | null;
  to: {
    email: string | null;
    name: string | null;
    company: string | null;
    domain: string | null;
    phone: string | null;
    location: string | null;
  };
  score: number | null;
  reasoning: string | null;
  emailConfidence: number | null;
  emailMethod: string | null;
  source: string | null;
  sourceUrl: string | null;
  research: Record<string, unknown>;
  parentSubject: string | null;
  parentBody: string | null;
  parentSentAt: string | null;
  totalSteps: number;
  nextWaitDays: number | null;
  replyProtection: ReplyProtection | null;
}

export interface EmailFunnel {
  discovered: number;
  drafted: number;
  pending: number;
  approved: number;
  sent: number;
  skipped: number;
  failed: number;
  opened: number;
  replied: number;
  bounced: number;
  unsubscribed: number;
}

/**
 * Which e-mails to show: all that need a decision, only first ones or follow-ups of these, or those with a
 * planned time.
 */
export type EmailQueuePart = 'all' | 'new' | 'followup' | 'planned';

/** How many e-mails are in the review queue, whether they are shown or not. */
export interface EmailQueueCounts {
  /** First e-mails and follow-ups that need a decision from the user. */
  new: number;
  followUps: number;
  /** Approved e-mails with a planned time. */
  planned: number;
  /**
   * The e-mails counted in `new` and `followUps` by state: not reviewed yet, ready to send, refused by a mail
   * server.
   */
  pending: number;
  approved: number;
  failed: number;
}

export interface EmailStats extends EmailFunnel {
  queue: EmailQueueCounts;
  draftedToday: number;
  pagesToday: number;
  goal: number;
}

export interface SequenceOverview {
  /** The next follow-ups, earliest first. */
  upcoming: {
    prospect_id: string;
    prospect_name: string | null;
    email: string;
    company: string | null;
    next_step_index: number;
    next_prompt_hint: string | null;
    sent_at: string;
    due_date: string;
    /** How often the follow-up could not be written. It is tried again every day. */
    tries: number;
  }[];
  pendingFollowUps: number;
  inSequence: number;
  nextDue: string | null;
  /** E-mails sent per UTC day, oldest day first. */
  activity: { day: string; first_touch: number; follow_ups: number }[];
}

export interface SuppressedEmail {
  email: string;
  domain: string | null;
  reason: SuppressionReason;
  source_message_id: string | null;
  created_at: string;
  updated_at: string;
}

/** A sent e-mail as the recipient got it, but without the footer. */
export interface SentEmailText {
  id: string;
  subject: string;
  bodyText: string;
  sentAt: string;
}

type InAgent = { agentId: string };
type InCampaign = { agentId: string; campaignId?: string };
type OneEmail = { agentId: string; messageId: string };
type SomeEmails =
  | { agentId: string; messageIds: string[]; messageId?: undefined }
  | { agentId: string; messageId: string; messageIds?: undefined };
type Approved = { approved: string[]; skipped: SkippedMessages<string> };
type Unapproved = { unapproved: string[]; skipped: SkippedMessages<string> };

const oneEmail = { agentId: id, messageId: id };
const someEmails = { agentId: id, messageIds: optional(listOf(id)), messageId: optional(id) };
const texts = { subject: optional(text), bodyText: optional(text) };

export const emailMessageRequests = {
  /**
   * E-mails of the given agent or of all agents; `limit` is 200 by default. With `part`, only e-mails that
   * need a decision or have a planned time. Without it, recently sent and discarded e-mails follow at the
   * end, and `total` is the number of e-mails that can still be sent.
   */
  'get-email-queue': answers<
    { agentId?: string; campaignId?: string; part?: EmailQueuePart; limit?: number },
    { messages: EmailQueueItem[]; total?: number },
    { messages: EmailQueueItem[] }
  >()
    .needs({
      agentId: optional(id),
      campaignId: optional(id),
      part: optional(oneOf('all', 'new', 'followup', 'planned')),
      limit: optional(positive),
    })
    .as('getEmailQueue'),
  /** The ids of all drafts that are not approved yet, for actions on all of them. */
  'email-ids-to-review': answers<InCampaign, { ids: string[] }>().as('getEmailIdsToReview'),
  'email-outreach-stats': answers<InCampaign, EmailStats>().as('getEmailStats'),
  'email-sequence-overview': answers<InCampaign, SequenceOverview>().as('getEmailSequenceOverview'),
  /** Returns the improved text and stores nothing. */
  'email-polish-draft': answers<
    InAgent & { bodyText: string; mode?: 'grammar' | 'concise' },
    { bodyText: string }
  >().as('polishEmailDraft'),
  /** All e-mails that a person got in a campaign, oldest first. */
  'email-sent-to': answers<{ campaignId: string; prospectId: string }, { emails: SentEmailText[] }>().as(
    'getEmailsSentTo',
  ),
  /** With `wantsNoMore`, no campaign writes to the address again. */
  'email-mark-replied': answers<
    InAgent & { prospectId: string; messageId?: string; wantsNoMore?: boolean },
    { skippedDrafts: number }
  >().as('markEmailReplied'),
  'email-clear': answers<InCampaign, { cleared: number }>().as('clearEmailQueue'),
  'email-update-draft': answers<OneEmail & { subject?: string; bodyText?: string }>()
    .needs({ ...oneEmail, ...texts })
    .as('updateEmailDraft'),
  'email-update-recipient': answers<OneEmail & { email: string }, { email: string }>()
    .needs({ ...oneEmail, email: text })
    .as('updateEmailRecipient'),
  'email-skip': answers<OneEmail>().needs(oneEmail).as('skipEmailMessage'),
  'email-approve': answers<SomeEmails, Approved, Approved>().needs(someEmails).as('approveEmail'),
  'email-unapprove': answers<SomeEmails, Unapproved, Unapproved>().needs(someEmails).as('unapproveEmail'),

  /**
   * Answers at once. The result follows with the event `outreach-email-progress`. With the code "look-first",
   * the recipient may have answered where no inbox is read: `hasLooked` says that the user has looked there.
   */
  'email-send-now': answers<
    OneEmail & { hasLooked?: boolean },
    Record<never, never>,
    { code?: 'look-first' }
  >()
    .needs({ ...oneEmail, hasLooked: anything() })
    .as('sendEmailNow'),
  /** Sends all approved e-mails that have no planned time. */
  'email-send-all': answers<InCampaign, { queued: number }>().as('sendEmailAll'),
  /**
   * Plans each approved e-mail at a suitable hour for the recipient, on a day when the mailbox's limit allows
   * it. `heldBack` is what would keep them from leaving as things are.
   */
  'email-schedule-all': answers<InCampaign, { scheduled: number; lastAt: Ms | null; heldBack?: string }>().as(
    'scheduleAllEmails',
  ),
  /** What happens to e-mails of a campaign that could not leave for days: planned anew, or not sent at all. */
  'email-settle-missed': answers<
    { agentId: string; campaignId: string; how: 'plan' | 'skip' },
    { settled: number }
  >().as('settleMissedEmails'),
  'email-send-cancel': answers<undefined, { dropped: number }>().as('cancelEmailSends'),
  /** Suggests a suitable hour for the recipient, or for the user when the recipient's location is unknown. */
  'email-schedule-default': answers<
    { messageId: string },
    { whenMs: number; zone: string | null; basis: 'prospect' | 'user'; localLabel: string }
  >().as('getEmailScheduleDefault'),
  'email-schedule-send': answers<
    OneEmail & { whenMs: number; subject?: string; bodyText?: string },
    PlannedEmail
  >()
    .needs({ ...oneEmail, whenMs: anything(), ...texts })
    .as('scheduleEmailSend'),
  'email-reschedule': answers<OneEmail & { whenMs: number }, PlannedEmail>()
    .needs({ ...oneEmail, whenMs: anything() })
    .as('rescheduleEmail'),
  'email-cancel-schedule': answers<OneEmail>().needs(oneEmail).as('cancelEmailSchedule'),
  /**
   * Refused without a message when nothing was stopped. `isNoReply`: the e-mail no longer counts as answered.
   */
  'email-release-reply-hold': answers<{ messageId: string; isNoReply?: boolean }>().as(
    'releaseEmailReplyHold',
  ),

  'email-list-suppression': answers<
    undefined,
    { entries: SuppressedEmail[] },
    { entries: SuppressedEmail[] }
  >().as('listEmailSuppression'),
  /** The code "invalid" says that this is no address. */
  'email-add-suppression': answers<{ email: string }>().as('addEmailSuppression'),
  /** `isOnLinkedinList`: the user's do-not-contact list for LinkedIn still contains the person. */
  'email-remove-suppression': answers<{ email: string }, { isOnLinkedinList: boolean }>().as(
    'removeEmailSuppression',
  ),
};
