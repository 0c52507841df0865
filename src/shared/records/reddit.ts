// What Reddit agents keep of subreddits, posts and threads.

import type { Iso, Ms } from './basics.ts';

export interface FlairOption {
  /** Empty when the page gives none. */
  id: string;
  name: string;
}

/** Whether a subreddit wants links in posts, and how we know. */
export interface LinkPolicy {
  mode: 'required' | 'prohibited' | 'allowed';
  source: 'rules' | 'top_posts' | 'default' | 'moderation';
  reason: string;
  linkedExamples: number;
  studied: number;
}

export interface PostExample {
  url: string;
  title: string;
  body: string;
  outboundUrls: string[];
  comments: string[];
}

export interface SubredditResearch {
  subreddit: string;
  researchedAt: Ms;
  rulesLoaded: boolean;
  rulesSource: 'rules_api' | 'rules_page' | 'sidebar' | 'unavailable';
  rules: string[];
  flairRequired: boolean;
  flairs: FlairOption[];
  examples: PostExample[];
  linkPolicy: LinkPolicy;
}

export interface InspirationPost extends PostExample {
  researchedAt: Ms;
  subreddit: string;
}

/** A post that went out, with the watch over its comments and its moderation. */
export interface PublishedRedditPost {
  url: string;
  subreddit: string;
  title: string;
  body: string;
  publishedAt: Ms;
  linkedRedditDmAgentId: string;
  nurtureStatus: 'active' | 'stopped';
  nurtureIntervalHrs: 2 | 4 | 8;
  consecutiveEmptyChecks: number;
  /** Absent once the watch has stopped. */
  nextNurtureCheckAt?: Ms;
  lastNurtureCheckAt?: Ms;
  lastCommentAt?: Ms;
  nurtureStoppedAt?: Ms;
  nurtureStopReason?: string;
  moderationStatus?: 'active' | 'pending_review' | 'removed';
  moderationReason?: string;
  moderationMessage?: string;
  moderationCheckedAt?: Ms;
  removedAt?: Ms;
}

/** A post of the user that Reddit or its moderators took down. */
export interface RedditRemoval {
  status: string;
  /** A word for the cause. */
  reason: string;
  /** The notice as Reddit worded it. */
  message: string;
  url: string;
  subreddit: string;
  title: string;
  body: string;
  removedAt: Ms;
}

export interface AccountEligibility {
  eligible: boolean;
  reason?: 'no-username' | 'check-failed' | 'account-too-young' | 'low-karma';
  ageDays?: number;
  commentKarma?: number;
}

/** A person whom a thread or an earlier conversation brought up. */
export interface RedditDmCandidate {
  /** Lower case, without "u/". */
  username: string;
  hook: string;
  hookRole: 'post' | 'comment';
  sourceUrl: string | null;
  sourceContext: string;
  source: 'thread' | 'engaged';
  sourceType?: string;
  /** How strongly the hook speaks of the problem that the product solves. */
  h: number;
}

/** People whom the user asked to be found in one thread; may take days. */
export interface ThreadBatch {
  url: string;
  requested: number;
  researched: number;
  note: string | null;
  /** What the messages give as their source. */
  sourceType?: string;
  collected: RedditDmCandidate[];
  startedAt: Iso;
  status: 'collecting' | 'researching' | 'done';
  attempts?: number;
  title?: string;
}
