// What agents check regularly: the user's own posts, and the profiles on a watchlist.

import type { Iso, Ms } from './basics.ts';

/** One of the user's posts, whose replies an agent answers. */
export interface OwnedPostRecord {
  platform: 'twitter' | 'threads';
  postId: string;
  postUrl: string;
  postText: string;
  account: string;
  replyAgentId: string;
  publishedAt: Ms;
  status: 'active' | 'stopped';
  lastNewReplyAt: Ms | null;
  lastCheckedAt: Ms | null;
  /** Null when the check is due now, or when the checks have ended. */
  nextCheckAt: Ms | null;
  stoppedAt: Ms | null;
  stopReason: string | null;
  unavailableStreak: number;
  /** The replies that need no more attention, and what was done about each. */
  seenReplyIds: Record<string, { d: string; at: Ms }>;
  observedReplyIds: Record<string, Ms>;
  answeredAuthors: Record<string, Ms>;
  counts: OwnedPostCounts;
  needsYou: NeedsYouEntry[];
}

export interface OwnedPostCounts {
  answered: number;
  drafted: number;
  skippedManual: number;
  skippedSpam: number;
  skippedExcluded: number;
  needsYou: number;
}

/** A reply that only the user can answer. */
export interface NeedsYouEntry {
  id: string;
  url: string | null;
  author: string;
  text: string;
  reason:
    | 'may_need_help'
    | 'asks_for_commitment'
    | 'sensitive_topic'
    | 'hostile'
    /** The agent gives no answer, or no second one. */
    | 'open_question'
    | 'unclear';
  at: Ms;
}

/** An Instagram profile whose new posts an agent comments on. */
export interface WatchProfile {
  handle: string;
  status: 'pending' | 'active' | 'inactive' | 'paused';
  qualifiedAt: Iso | null;
  qualificationContext: string;
  qualificationScheduleVersion: number;
  pinned: boolean;
  source: 'auto' | 'manual';
  sourceHashtag: string;
  score: number | null;
  scoreReasoning: string;
  bio: string;
  avatarUrl: string;
  followerCount: number | null;
  followingCount: number | null;
  postCount: number | null;
  medianEngagement: number | null;
  addedAt: Iso;
  lastCheckedAt: Iso | null;
  nextCheckAt: Iso;
  lastRelevantPostAt: Iso | null;
  lastCommentedAt: Iso | null;
  consecutiveEmptyChecks: number;
  /** Caption of the post that led to the profile, kept until the profile has been checked. */
  seedCaption?: string;
}

/** A profile that an outreach agent was given: from a watchlist, or from its own list of handles. */
export type WatchedHandle = Partial<Omit<WatchProfile, 'handle' | 'source'>> & {
  handle: string;
  source?: WatchProfile['source'] | 'agent-seed';
};
