// What Reddit agents remember about subreddits, posts and threads.

import type { Iso, Ms } from './basics.ts';

export interface FlairOption {
  /** Empty when the page shows none. */
  id: string;
  name: string;
}

/** Whether a subreddit allows links in posts, and how we know. */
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
  /** The rule against texts that an AI wrote; empty if there is none; missing if that is not known. */
  ruleAgainstAi?: string;
}

export interface InspirationPost extends PostExample {
  researchedAt: Ms;
  subreddit: string;
}

/** A published post, whose comments and moderation are checked for a while. */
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
  /** Undefined once the checks have ended. */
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

/** A post of the user that Reddit or its moderators removed. */
export interface RedditRemoval {
  status: string;
  /** A code for the reason. */
  reason: string;
  /** The notice in Reddit's own words. */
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

/** A person found in a thread or in an earlier conversation. */
export interface RedditDmCandidate {
  /** Lower case, without "u/". */
  username: string;
  hook: string;
  hookRole: 'post' | 'comment';
  sourceUrl: string | null;
  sourceContext: string;
  source: 'thread' | 'engaged';
  sourceType?: string;
  /** How clearly `hook` mentions the problem that the product solves. */
  h: number;
}

/** A search for people in one thread, requested by the user. It may take days. */
export interface ThreadBatch {
  url: string;
  requested: number;
  researched: number;
  note: string | null;
  /** The source that the messages mention. */
  sourceType?: string;
  collected: RedditDmCandidate[];
  startedAt: Iso;
  status: 'collecting' | 'researching' | 'done';
  attempts?: number;
  title?: string;
}
