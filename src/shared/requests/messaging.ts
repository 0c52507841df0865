// The queue of direct messages: review, sending, and finding people to write to.

import type { Iso } from '../records/basics.ts';
import { anything, flag, id, number, optional, text } from './needs.ts';
import { answers } from './request.ts';

export type MessageStatus = 'pending_review' | 'approved' | 'sent' | 'skipped';
export type MessageActionType = 'direct_message' | 'connection_request' | 'dm_reply';

/** A direct message as the review queue shows it. */
export interface OutreachMessage {
  id: number;
  agentId: string;
  /** Platform key of the agent that wrote it. */
  platform: string;
  accountKey?: string | null;
  handle: string;
  displayName: string;
  draft: string;
  finalSentText?: string | null;
  status: MessageStatus;
  /** Why sending failed, or that a send was not confirmed. */
  lastError?: string | null;
  /** The user has sent the message, which waits for its turn or is on its way. */
  isQueued?: true;
  actionType: MessageActionType;
  /** What another agent has already written to the same person. */
  crossAgentWarning?: {
    agentId: string;
    agentName: string;
    text: string;
    status: string;
    sentAt: string;
  } | null;
  createdAt: string;
  sentAt?: string | null;
  profileUrl?: string | null;
  conversationUrl?: string | null;
  sourceTweetUrl?: string | null;
  sourceType?: string | null;
  sourceUrl?: string | null;
  sourceContext?: string | null;
  score?: number | null;
  reasoning?: string | null;
  /** Whether the person takes messages from strangers, when known. */
  dmOpen?: boolean | null;
  /** What was known of the conversation when the text was written. */
  relationshipSnapshot?: Record<string, unknown> | null;
  followState?: 'waiting' | 'ready' | 'sent' | null;
  followedAt?: string | null;
  nextFollowCheckAt?: string | null;
  /** The person's profile as it was read. */
  prospect: Record<string, unknown>;
  /** On X, once the agent engages with people before it writes to them. */
  relationship?: XRelationship;
}

export type XRelationshipState =
  'qualified' | 'engaging' | 'follow_pending' | 'following' | 'waiting_for_follow_back' | 'ready' | 'stopped';

/** How far an X account has come with a person it wants to write to. Times are epoch milliseconds. */
export interface XRelationship {
  account: string;
  handle: string;
  agent_id: string;
  message_id: number | null;
  state: XRelationshipState;
  paused: boolean;
  reason: string | null;
  created_at: number;
  started_at: number | null;
  deadline: number | null;
  next_check: number | null;
  last_check: number | null;
  engage?: boolean;
  follow?: boolean;
  legacy?: boolean;
  facts: {
    account?: string;
    recipient?: string;
    following?: boolean | null;
    followsUs?: boolean | null;
    composer?: boolean | null;
    reason?: string;
    observedAt?: number;
  };
  /** The reply that came before the message; null when there was none. */
  reply: { status?: string; confirmedAt?: number; [more: string]: unknown } | null;
  [more: string]: unknown;
}

/** What one LinkedIn agent may still do today, and what the whole account has used. */
export interface LinkedInSafetyStatus {
  date: string;
  pausedReason: string | null;
  pausedAt: string | null;
  pausedClass: 'throttle' | 'volume' | 'challenge' | null;
  pausedUntil: string | null;
  firstOutreachAt: string | null;
  sendsToday: number;
  invitationsToday: number;
  /** Messages and invitations that may still go out today, by all limits of a day and of seven days. */
  sendsLeft: number;
  /** Why not even a message may go out now. */
  heldBack: string | null;
  sendsThisWeek: number;
  invitationsThisWeek: number;
  accountSendsToday: number;
  accountInvitationsToday: number;
  accountSendsThisWeek: number;
  accountInvitationsThisWeek: number;
  pagesInWindow: number;
  pagesToday: number;
  pageCap: number;
  pageDailyCap: number;
  sessionCap: number;
  invitationSessionCap: number;
  messageSessionCap: number;
  caps: LinkedInCaps;
  [more: string]: unknown;
}

/** First touches (`total`) and invitations that an agent may make; they grow during its first days. */
export interface LinkedInCaps {
  /** Day of the warm-up, from 1. */
  day: number;
  invitations: number;
  invitationWeek: number;
  total: number;
  totalWeek: number;
  premium: boolean;
  inviteCeiling: number;
  inviteWeeklyCeiling: number;
  totalCeiling: number;
  totalWeeklyCeiling: number;
  ramping: boolean;
  rampDays: number;
  nextStepDay: number | null;
  nextInvitations: number | null;
  nextTotal: number | null;
  binding: 'warmup-invitations' | 'warmup-total' | 'invitations' | 'total';
  userInvitations: number;
  userTotal: number;
}

export type CandidateStatus =
  | 'discovered'
  | 'researching'
  | 'qualified'
  | 'drafted'
  | 'rejected'
  | 'unreachable'
  | 'pendingInvitation'
  | 'contacted';

export interface OutreachStats {
  /** Messages drafted today, whatever became of them. */
  queuedToday: number;
  sentToday: number;
  pending: number;
  approved: number;
  sent: number;
  lastSentAt: Iso | null;
  skipped: number;
  pagesToday: number;
  goal: number;
  sendCap: number | null;
  /** Absent when there is no cap. */
  remainingSends?: number;
  linkedinSafety: LinkedInSafetyStatus | null;
  /** LinkedIn only: people found and how far they have come; `usable` may still be written to. */
  candidatePool?: Record<CandidateStatus | 'usable', number>;
}

export interface ThreadSuggestions {
  recent: {
    url: string;
    title: string;
    subreddit: string;
    note: string;
    requested: number;
    found: number;
    useCount: number;
    lastUsedAt: string;
  }[];
  /** Threads in which the user's agents commented. */
  commented: {
    url: string;
    title: string;
    subreddit: string;
    at: string;
    replies: number;
    alreadyUsed: boolean;
  }[];
}

/** Messages that a request on several left as they were, and why. */
export type SkippedMessages<Id> = { id: Id; reason: string }[];

type InAgent = { agentId: string };
type OneMessage = { agentId: string; messageId: number };
type SomeMessages =
  | { agentId: string; messageIds: number[]; messageId?: undefined }
  | { agentId: string; messageId: number; messageIds?: undefined };
type FromUrl = { agentId: string; url: string; count?: number };
type Approved = { approved: number[]; skipped: SkippedMessages<number> };
type Unapproved = { unapproved: number[]; skipped: SkippedMessages<number> };

const oneMessage = { agentId: id, messageId: number() };
const someMessages = {
  agentId: id,
  messageIds: anything<number[] | undefined>(),
  messageId: anything<number | undefined>(),
};

export const messagingRequests = {
  /** Messages of the named agent, or of every agent. */
  'get-outreach-queue': answers<
    { agentId?: string },
    { messages: OutreachMessage[] },
    { messages: OutreachMessage[] }
  >()
    .needs({ agentId: optional(id) })
    .as('getOutreachQueue'),
  'outreach-stats': answers<InAgent, OutreachStats>().needs({ agentId: id }).as('getOutreachStats'),
  'outreach-clear': answers<{ agentId?: string }, { cleared: number }>().as('clearOutreachQueue'),
  'outreach-update-draft': answers<OneMessage & { draft: string }, { status: MessageStatus }>()
    .needs({ ...oneMessage, draft: text })
    .as('updateOutreachDraft'),
  'outreach-skip': answers<OneMessage>().needs(oneMessage).as('skipOutreachMessage'),
  'outreach-approve': answers<SomeMessages, Approved, Approved>().needs(someMessages).as('approveOutreach'),
  'outreach-unapprove': answers<SomeMessages, Unapproved, Unapproved>()
    .needs(someMessages)
    .as('unapproveOutreach'),
  'outreach-mark-sent': answers<OneMessage, { alreadySent?: boolean }>().as('markOutreachSent'),
  'outreach-relationship-pause': answers<OneMessage & { paused: boolean }>().as('pauseXRelationship'),
  /** `mode` and `ready` come with a LinkedIn message. */
  'open-prospect-in-browser': answers<
    OneMessage & { target: 'dm' | 'profile' },
    { mode?: 'direct_message' | 'connection_request'; ready?: boolean }
  >().as('openProspectInBrowser'),
  /** Answers at once; `outreach-send-progress` tells what became of it. */
  'outreach-send-now': answers<OneMessage & { requireApproval?: boolean }>()
    .needs({ ...oneMessage, requireApproval: optional(flag) })
    .as('sendOutreachNow'),
  'outreach-send-all': answers<InAgent, { queued: number }>().as('sendOutreachAll'),
  'outreach-send-cancel': answers<undefined, { dropped: number }>().as('cancelOutreachSends'),

  'find-prospects-now': answers<{ agentId: string; count?: number }>().as('findProspectsNow'),
  'find-prospects-from-linkedin-people': answers<FromUrl>().as('findProspectsFromLinkedInPeople'),
  'find-prospects-from-thread': answers<FromUrl & { note?: string }>().as('findProspectsFromThread'),
  'find-prospects-from-linkedin-post': answers<FromUrl>().as('findProspectsFromLinkedInPost'),
  'get-linkedin-search-criteria': answers<
    InAgent,
    | { kind: 'urls'; urls: string[]; titles?: undefined }
    | { kind: 'titles' | 'pending'; titles: string[]; urls?: undefined }
  >().as('getLinkedInSearchCriteria'),
  'get-thread-suggestions': answers<{ agentId?: string }, ThreadSuggestions, ThreadSuggestions>().as(
    'getThreadSuggestions',
  ),
  'stop-agent-run': answers<InAgent, { wasRunning: boolean }>().as('stopAgentRun'),
  'linkedin-safety-status': answers<InAgent, LinkedInSafetyStatus>().as('getLinkedInSafety'),
  'linkedin-safety-resume': answers<InAgent, LinkedInSafetyStatus>().as('resumeLinkedInSafety'),
};
