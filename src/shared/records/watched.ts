// What agents keep an eye on: the user's own posts and the profiles of a watchlist.

import type { Iso, Ms } from './basics.ts';

/** One of the user's posts whose replies an agent answers. */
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
  /** Null: due at once, or stopped. */
  nextCheckAt: Ms | null;
  stoppedAt: Ms | null;
  stopReason: string | null;
  unavailableStreak: number;
  /** What became of each reply that is settled. */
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
  reason: 'sensitive_topic' | 'asks_for_commitment';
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
  /** Caption of the post that led to the profile, until it is qualified. */
  seedCaption?: string;
}

/** A profile handed to an outreach agent: from a watchlist, or one of its own curated handles. */
export type WatchedHandle = Partial<Omit<WatchProfile, 'handle' | 'source'>> & {
  handle: string;
  source?: WatchProfile['source'] | 'agent-seed';
};
