// Drafted e-mails: review, sending, follow-ups, and addresses that are never written to.

import type { Ms } from '../records/records.ts';
import type { ProtectionKind, SuppressionReason } from '../reply-protection.ts';
import type { SkippedMessages } from './messaging.ts';
import { anything, id, listOf, oneOf, optional, positive, text } from './needs.ts';
import { answers } from './request.ts';

export type EmailStatus =
  'pending_review' | 'approved' | 'sending' | 'sent' | 'skipped' | 'failed' | 'cancelled';

/** Why an address gets no more e-mail, or none for now. */
export interface ReplyProtection {
  kind: ProtectionKind;
  /** A sentence for the user. */
  reason: string;
  updated_at: string;
  /** The address is on the list of those never written to. */
  blocked?: true;
  until_at?: string | null;
  message_id?: string | null;
}

export interface PlannedEmail {
  scheduledAt: string;
  /** What would keep it here at its time, as things are now. */
  heldBack?: string;
}

/** An e-mail as the review queue shows it. */
export interface EmailQueueItem {
  id: string;
  campaignId: string;
  agentId: string;
  prospectId: string;
  /** Null: chosen when it is sent. */
  accountId: string | null;
  /** The address that it leaves from, or has left from; null while no mailbox can send it. */
  fromEmail: string | null;
  /** 0 is the first e-mail, 1 the first follow-up. */
  sequenceStep: number;
  parentMessageId: string | null;
  subject: string;
  bodyText: string;
  /** What is put under the text when it is sent. */
  footerText: string;
  status: EmailStatus;
  error: string | null;
  createdAt: string;
  sentAt: string | null;
  /** Set on an approved e-mail that goes out by itself. */
  scheduledAt: string | null;
  /** The user has sent it, and it leaves by itself as soon as it can. */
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

/** Everything that waits for the user's word; first e-mails or follow-ups of it; or what goes out at its own time. */
export type EmailQueuePart = 'all' | 'new' | 'followup' | 'planned';

/** How many e-mails the review queue holds, seen or not. */
export interface EmailQueueCounts {
  /** First e-mails and follow-ups that the user has to decide about. */
  new: number;
  followUps: number;
  /** Decided, with a time of their own. */
  planned: number;
  /** Of the first two: not looked at yet, ready to be sent, and refused by a mail server. */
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
  /** Follow-ups that fall due next, earliest first. */
  upcoming: {
    prospect_id: string;
    prospect_name: string | null;
    email: string;
    company: string | null;
    next_step_index: number;
    next_prompt_hint: string | null;
    sent_at: string;
    due_date: string;
    /** So often it could not be written; it is tried again each day. */
    tries: number;
  }[];
  pendingFollowUps: number;
  inSequence: number;
  nextDue: string | null;
  /** Sends per UTC day, oldest first. */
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

/** An e-mail that has left, as its reader got it, but for what is put under each. */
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
   * E-mails of every agent when none is named, 200 when no `limit` is. With a `part` only what the user has to decide or
   * has planned; without one also the latest that are sent or dropped, after all others.
   */
  'get-email-queue': answers<
    { agentId?: string; campaignId?: string; part?: EmailQueuePart; limit?: number },
    { messages: EmailQueueItem[] },
    { messages: EmailQueueItem[] }
  >()
    .needs({
      agentId: optional(id),
      campaignId: optional(id),
      part: optional(oneOf('all', 'new', 'followup', 'planned')),
      limit: optional(positive),
    })
    .as('getEmailQueue'),
  /** The ids of all drafts that nobody has approved yet, for what is done with all of them. */
  'email-ids-to-review': answers<InCampaign, { ids: string[] }>().as('getEmailIdsToReview'),
  'email-outreach-stats': answers<InCampaign, EmailStats>().as('getEmailStats'),
  'email-sequence-overview': answers<InCampaign, SequenceOverview>().as('getEmailSequenceOverview'),
  /** Answers the text and stores nothing. */
  'email-polish-draft': answers<
    InAgent & { bodyText: string; mode?: 'grammar' | 'concise' },
    { bodyText: string }
  >().as('polishEmailDraft'),
  /** What somebody got in a campaign, the first e-mail first. */
  'email-sent-to': answers<{ campaignId: string; prospectId: string }, { emails: SentEmailText[] }>().as(
    'getEmailsSentTo',
  ),
  /** With `wantsNoMore` no campaign writes there again. */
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

  /** Answers at once; `outreach-email-progress` tells what became of it. */
  'email-send-now': answers<OneEmail>().needs(oneEmail).as('sendEmailNow'),
  /** All that are approved and have no time of their own. */
  'email-send-all': answers<InCampaign, { queued: number }>().as('sendEmailAll'),
  /** Gives each of these a good hour for its reader, on a day on which its mailbox has room. */
  'email-schedule-all': answers<InCampaign, { scheduled: number; lastAt: Ms | null }>().as(
    'scheduleAllEmails',
  ),
  'email-send-cancel': answers<undefined, { dropped: number }>().as('cancelEmailSends'),
  /** A good hour for the recipient, or for the user where their place is unknown. */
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
  /** Refused without a text when nothing was held. With `isNoReply` what counted as a reply goes as well. */
  'email-release-reply-hold': answers<{ messageId: string; isNoReply?: boolean }>().as(
    'releaseEmailReplyHold',
  ),

  'email-list-suppression': answers<
    undefined,
    { entries: SuppressedEmail[] },
    { entries: SuppressedEmail[] }
  >().as('listEmailSuppression'),
  'email-add-suppression': answers<{ email: string }>().as('addEmailSuppression'),
  'email-remove-suppression': answers<{ email: string }>().as('removeEmailSuppression'),
};
