// Drafts that wait for the user and what is planned for later.

import type { Day, Iso, Ms } from './basics.ts';
import type { PlatformKey } from './platform-key.ts';
import type { FlairOption, LinkPolicy } from './reddit.ts';
import type { LlmUsage, ThreadNode } from './state.ts';

export type DraftType = 'post' | 'comment' | 'reply';

/** A text that would be published once the user approves it. */
export interface PendingDraft extends DraftDetails {
  id: string;
  type: DraftType;
  content: string;
  context: DraftContext;
  status: 'pending';
  generatedAt: Ms;
}

interface DraftDetails {
  /** Other versions of a post; `selectedOption` (0 when absent) is the one in `content`. */
  options?: string[];
  selectedOption?: number;
  /** Label of the model that wrote it. */
  model?: string;
  title?: string;
  flairId?: string;
  flairName?: string;
  rationale?: string;
  /** When the first attempt began that may have published the text unnoticed. */
  _firstAttemptAt?: Ms;
}

/** What a draft answers or is about. Which members are there depends on who wrote it. */
export interface DraftContext {
  type?: string;

  // the post answered
  author?: string;
  /** Present on LinkedIn, where names are no addresses. */
  authorSlug?: string;
  postUrl?: string;
  tweetUrl?: string;
  postText?: string;
  tweetText?: string;
  postKey?: string;
  createdAt?: Iso | null;

  // how it was found
  keyword?: string;
  hashtag?: string;
  source?: string;
  sourceType?: string;
  isReel?: boolean;

  // a post of one's own
  topic?: string;
  sourceRef?: string;
  commitSha?: string;
  researchSource?: ResearchSource;

  // Reddit
  subreddit?: string;
  targetKind?: 'root' | 'comment';
  /** Position on the page when the draft was written; -1 for the post itself. */
  targetCommentIndex?: number;
  targetCommentText?: string;
  targetCommentAuthor?: string;
  /** The comment's own page. */
  targetCommentUrl?: string;
  postAuthor?: string;
  title?: string;
  flairId?: string;
  flairName?: string;
  flairRequired?: boolean;
  allowedFlairs?: FlairOption[];
  linkPolicy?: LinkPolicy;
  productUrl?: string;
  rationale?: string;
  researchAt?: Ms;
  rulesLoaded?: boolean;

  // an answer under one of the user's own posts
  ownedPostAgentId?: string;
  ownedPostId?: string;
  ownedPostUrl?: string;
  ownedPostText?: string;
  ownedPostPlatform?: 'twitter' | 'threads';
  ownedPostAccount?: string;
  ownedReplyId?: string;
  ownedReplyUrl?: string;
  linkedReplyAgentId?: string;
  automatic?: boolean;
  reviewFlag?: string;

  /** Why the reply had to be read before it went out, as in "promises something". */
  unreadBecause?: string;

  /** A reply that prepares a message to a prospect; `attempt` is an action id. */
  relationship?: { account: string; handle: string; agentId: string; attempt: string };
}

export interface ResearchSource {
  summary: string;
  url: string;
  title: string;
  /** The article itself was read. */
  deep: boolean;
}

/** A text that will be published at a set time. */
export interface ScheduledItem extends DraftDetails {
  id: string;
  type: DraftType;
  content: string;
  /** Empty for a post that the user wrote. */
  context: DraftContext;
  scheduledAt: Ms;
  agentId?: string;
  /** Absent counts as `pending`. */
  status?: 'pending' | 'executing' | 'failed';
  /** With `failed`: why, and what the user can do. */
  error?: string;
  /** The reason in a word, for code that offers a remedy. */
  reason?: string;
  /** Why the text is late, while it will still go out. */
  note?: string;
  /** Written for the user, who has not read it yet: it goes out only when they say so. */
  awaitsApproval?: boolean;
  generatedAt?: Ms;
  _claimedAt?: Ms;
  _claimPid?: number;
  /** The claim notes `_firstAttemptAt` right before the text leaves; earlier versions did not. */
  _entersAttempts?: true;
  _attempts?: number;
  /** The day whose limit kept the text back. */
  _heldOn?: Day;
  /** The time that the user chose, when a site that wanted a rest has put the text off since. */
  _plannedFor?: Ms;
  /** The text failed, and the user wants it sent all the same. */
  _retry?: true;
}

export type ScheduledRunStatus = 'scheduled' | 'paused' | 'fired' | 'completed' | 'no-action' | 'failed';

/** A run planned for one moment, by itself or as part of a one-time window. */
export interface ScheduledRun {
  id: string;
  runAt: Ms;
  createdAt: Ms;
  status: ScheduledRunStatus;
  /** What came of the run, in a few words; absent when it found nothing. */
  summary?: string;
  note: string;
  firedAt?: Ms;
  completedAt?: Ms;
  posts?: number;
  replies?: number;
  error?: string;
  /** How often the run was put off because the agent was busy. */
  deferrals?: number;

  /** Present on runs of a window, with the window's settings beside it. */
  scheduleKind?: 'temporary';
  seriesId?: string;
  seriesStartsAt?: Ms;
  seriesEndsAt?: Ms;
  seriesUpdatedAt?: Ms;
  frequencyMinutes?: number;
  seriesRevision?: number;
  seriesEnabled?: boolean;
}

interface CalendarBase {
  id: string;
  agentId: string;
  agentName: string;
  title: string;
  content: string;
  platform: PlatformKey;
  ts: Ms;
  status: 'completed' | 'scheduled' | 'failed' | ScheduledRunStatus;
}

/** One entry of the calendar: what was done and what is planned. */
export type CalendarEvent = {
  [Kind in keyof CalendarContexts]: CalendarBase & { kind: Kind; context: CalendarContexts[Kind] };
}[keyof CalendarContexts];

export interface CalendarContexts {
  completed: {
    author: string;
    postUrl: string;
    repliedToUrl: string;
    type: string;
    targetText: string;
    targetTitle: string;
    thread?: ThreadNode[];
    model: string;
    usage?: LlmUsage;
  };
  'scheduled-post': DraftContext &
    Pick<ScheduledItem, 'error' | 'reason' | 'note' | 'awaitsApproval'> & { type: string };
  'scheduled-email': {
    messageId: string;
    campaignId: string | null;
    subject: string;
    toEmail: string;
    toName: string | null;
    company: string | null;
    /** Why the e-mail has not left at its time. */
    error: string | null;
  };
  'scheduled-run': { note: string; error?: string };
  'outreach-sent': {
    messageId: number | string;
    handle: string;
    displayName: string | null;
    score: number | null;
    subject: string;
    profileUrl: string;
    conversationUrl: string;
    sourceUrl: string;
    reasoning: string;
    actionType: string;
  };
  'outreach-run': {
    drafted: number;
    sent: number;
    recipients: {
      messageId: number | string;
      handle: string;
      displayName: string | null;
      status: string;
      score: number | null;
    }[];
  };
}
