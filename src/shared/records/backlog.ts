// Drafts that wait for the user, and texts and runs that are planned for later.

import type { Day, Iso, Ms } from './basics.ts';
import type { PlatformKey } from './platform-key.ts';
import type { FlairOption, LinkPolicy } from './reddit.ts';
import type { LlmUsage, ThreadNode } from './state.ts';

export type DraftType = 'post' | 'comment' | 'reply';

/** A text that is published once the user approves it. */
export interface PendingDraft extends DraftDetails {
  id: string;
  type: DraftType;
  content: string;
  context: DraftContext;
  status: 'pending';
  generatedAt: Ms;
  /** Time when the user sent the draft. Removed when the outcome is known, so a crash leaves it. */
  _sentAt?: Ms;
}

interface DraftDetails {
  /** Alternative versions of a post. `selectedOption` (default: 0) is the one in `content`. */
  options?: string[];
  selectedOption?: number;
  /** Name of the model that wrote it. */
  model?: string;
  title?: string;
  flairId?: string;
  flairName?: string;
  rationale?: string;
  /** Time of the first attempt that may have published the text without our noticing. */
  _firstAttemptAt?: Ms;
}

/** What a draft answers or is about. Which members exist depends on the agent that wrote it. */
export interface DraftContext {
  type?: string;

  // the post that is answered
  author?: string;
  /** Only on LinkedIn, where the name does not identify the person. */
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

  // the user's own post
  topic?: string;
  /** There is no topic, and the text in `topic` only says so. */
  hasNoTopic?: true;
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
  /** Address of the comment. */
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

  // an answer to somebody who replied to the user's own post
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

  /** Why the user has to read this reply before it is published, such as "promises something". */
  unreadBecause?: string;

  /** The reply prepares a message to a prospect. `attempt` is the id of the action. */
  relationship?: { account: string; handle: string; agentId: string; attempt: string };
}

export interface ResearchSource {
  summary: string;
  url: string;
  title: string;
  /** The whole article was read, not only its summary. */
  deep: boolean;
}

/** A text that is published at a set time. */
export interface ScheduledItem extends DraftDetails {
  id: string;
  type: DraftType;
  content: string;
  /** Empty for a post that the user wrote. */
  context: DraftContext;
  scheduledAt: Ms;
  agentId?: string;
  /** Default: `pending`. */
  status?: 'pending' | 'executing' | 'failed';
  /** When `status` is `failed`: why, and what the user can do. */
  error?: string;
  /** A code for the reason, used to offer a solution. */
  reason?: string;
  /** Why the text is late. It will still be published. */
  note?: string;
  /** The user has not read this text yet. It is published only after they approve it. */
  awaitsApproval?: boolean;
  generatedAt?: Ms;
  _claimedAt?: Ms;
  _claimPid?: number;
  /** `_firstAttemptAt` is written right before the text is sent. Earlier versions did not write it. */
  _entersAttempts?: true;
  _attempts?: number;
  /** The day on which the daily limit delayed the text. */
  _heldOn?: Day;
  /** The time that the user chose. Set when the text was postponed because of a limit of the site. */
  _plannedFor?: Ms;
  /** When the user last chose a time for the text or approved it. Only a later pause holds the text back. */
  _askedAt?: Ms;
  /** The time from which the user last moved the text, and what `_askedAt` was then. */
  _movedFrom?: { scheduledAt: Ms; askedAt?: Ms };
  /** The text's time has come, and the user is still writing in it. */
  _isOpen?: true;
  /** The text failed, and the user wants to send it anyway. */
  _retry?: true;
}

export type ScheduledRunStatus = 'scheduled' | 'paused' | 'fired' | 'completed' | 'no-action' | 'failed';

/** A run planned for one moment, on its own or as part of a one-time window. */
export interface ScheduledRun {
  id: string;
  runAt: Ms;
  createdAt: Ms;
  status: ScheduledRunStatus;
  /** The result of the run in a few words; undefined when it found nothing. */
  summary?: string;
  note: string;
  firedAt?: Ms;
  completedAt?: Ms;
  posts?: number;
  replies?: number;
  error?: string;
  /** How often the run was postponed because the agent was busy. */
  deferrals?: number;

  /** Set for runs of a one-time window, together with the settings of the window below. */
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

/** An entry in the calendar: something that was done or is planned. */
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
    Pick<ScheduledItem, 'error' | 'reason' | 'note' | 'awaitsApproval'> & {
      type: string;
      /** The agent was paused after this was planned, so it waits. */
      isHeld?: true;
    };
  'scheduled-email': {
    messageId: string;
    campaignId: string | null;
    subject: string;
    toEmail: string;
    toName: string | null;
    company: string | null;
    /** Why the e-mail was not sent at its time. */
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
