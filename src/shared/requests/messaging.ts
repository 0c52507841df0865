// The queue of direct messages: review, sending, and searching for people to write to.

import type { Iso } from '../records/basics.ts';
import { anything, flag, id, number, optional, text } from './needs.ts';
import { answers } from './request.ts';

export type MessageStatus = 'pending_review' | 'approved' | 'sent' | 'skipped';
export type MessageActionType = 'direct_message' | 'connection_request' | 'dm_reply';

/** A direct message as shown in the review queue. */
export interface OutreachMessage {
  id: number;
  agentId: string;
  /** Kind of agent that wrote it. */
  platform: string;
  accountKey?: string | null;
  handle: string;
  displayName: string;
  draft: string;
  finalSentText?: string | null;
  status: MessageStatus;
  /** Why sending failed, or a note that the sent message was not confirmed. */
  lastError?: string | null;
  /** The user has sent the message, which waits for its turn or is being sent. */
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
  /** Whether the person accepts messages from strangers, if known. */
  dmOpen?: boolean | null;
  /** What was known about the conversation when the text was written. */
  relationshipSnapshot?: Record<string, unknown> | null;
  followState?: 'waiting' | 'ready' | 'sent' | null;
  followedAt?: string | null;
  nextFollowCheckAt?: string | null;
  /** The person's profile as read from the site. */
  prospect: Record<string, unknown>;
  /** Only on X, when the agent interacts with people before it writes to them. */
  relationship?: XRelationship;
}

export type XRelationshipState =
  'qualified' | 'engaging' | 'follow_pending' | 'following' | 'waiting_for_follow_back' | 'ready' | 'stopped';

/**
 * What an X account has done so far to get to know a person before it writes to them. Times are epoch
 * milliseconds.
 */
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
  /** The reply that preceded the message; null when there was none. */
  reply: { status?: string; confirmedAt?: number; [more: string]: unknown } | null;
  [more: string]: unknown;
}

/**
 * Why the LinkedIn account pauses: the site asks for less, the limit of invitations is reached, or the site
 * checks the account.
 */
export type PauseClass = 'throttle' | 'volume' | 'challenge';

/** What a LinkedIn agent may still do today, and what the whole account has done. */
export interface LinkedInSafetyStatus {
  date: string;
  pausedReason: string | null;
  pausedAt: string | null;
  pausedClass: PauseClass | null;
  pausedUntil: string | null;
  firstOutreachAt: string | null;
  sendsToday: number;
  invitationsToday: number;
  /** Messages and invitations that may still be sent today, considering all daily and weekly limits. */
  sendsLeft: number;
  /** Why not even a message can be sent now. */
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

/** First messages (`total`) and invitations that an agent may send. The limits rise during its first days. */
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
  /** Messages drafted today, including those that were rejected since. */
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
  /** Undefined when there is no limit. */
  remainingSends?: number;
  linkedinSafety: LinkedInSafetyStatus | null;
  /**
   * Only on LinkedIn: number of people found, by state. `usable` is the number who can still be written to.
   */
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
  /** Threads in which the user's agents have commented. */
  commented: {
    url: string;
    title: string;
    subreddit: string;
    at: string;
    replies: number;
    alreadyUsed: boolean;
  }[];
}

/** When a request covers several messages: those that were not changed, and why. */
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
  /** Messages of the given agent, or of all agents. */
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
  /** `mode` and `ready` are set for a LinkedIn message. */
  'open-prospect-in-browser': answers<
    OneMessage & { target: 'dm' | 'profile' },
    { mode?: 'direct_message' | 'connection_request'; ready?: boolean }
  >().as('openProspectInBrowser'),
  /** Answers at once. The result follows with the event `outreach-send-progress`. */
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
