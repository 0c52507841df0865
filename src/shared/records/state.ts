// What an agent remembers between runs: one JSON file per agent. Only `date` and `log` are always present. A
// missing member counts as 0, empty or null.

import type { Day, Iso, Ms } from './basics.ts';
import type {
  AccountEligibility,
  InspirationPost,
  PublishedRedditPost,
  RedditRemoval,
  SubredditResearch,
  ThreadBatch,
} from './reddit.ts';
import type { OwnedPostRecord, WatchProfile } from './watched.ts';

export interface AgentState {
  /** The day to which the counters belong. */
  date: Day;
  lastActionAt?: Iso | null;
  log: StateLogEntry[];
}

export interface LlmUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
  calls: number;
}

export interface ThreadNode {
  role: 'root' | 'parent';
  author: string;
  text: string;
  title?: string;
  profileUrl?: string | null;
}

/** One action of the day. Which texts are present depends on the agent and the type. */
export interface StateLogEntry {
  type: string;
  at: Iso;
  model?: string;
  usage?: LlmUsage | null;
  isTrial?: true;
  thread?: ThreadNode[];

  topic?: string;
  title?: string;
  tweet?: string;
  post?: string;
  reply?: string;
  comment?: string;
  draft?: string;

  author?: string;
  subreddit?: string;
  url?: string;
  postUrl?: string;
  tweetUrl?: string;
  repliedToUrl?: string;
  targetText?: string;
  targetComment?: string;
  captionSnippet?: string;
  profileUrl?: string | null;

  /** Id of a drafted message (a number) or e-mail. */
  messageId?: number | string;
  handle?: string;
  displayName?: string;
  company?: string;
  email?: string;
  subject?: string;
  actionType?: string;
  score?: number;
  reasoning?: string;
  [more: string]: unknown;
}

/** The counters that daily limits and agent cards use. */
export type CountField =
  | 'tweetCount'
  | 'twitterReplyCount'
  | 'threadPostCount'
  | 'threadReplyCount'
  | 'postCount'
  | 'commentCount'
  | 'redditReplyCount'
  | 'redditPostCount';

export type DayCounts = { [Name in CountField]?: number };
type Counts<Name extends CountField> = Pick<DayCounts, Name>;

interface ResearchHistory {
  postedCommitShas?: string[];
  recentResearchUrls?: string[];
  recentResearchTitles?: string[];
}

export interface XState extends AgentState, ResearchHistory, Counts<'tweetCount' | 'twitterReplyCount'> {
  engagementQueryOffset?: number;
  replySearchOffset?: number;
  replySourceToggle?: 0 | 1;
  lastGenericPostAt?: Iso | null;
  engagedTwitterPostIds?: string[];
  interactedUsers?: string[];
  repliedPostIds?: Record<string, Iso>;
  interactedUsersAt?: Record<string, Iso>;
  ownedPosts?: OwnedPostRecord[];
  securityThreats?: { tweet: string; at: Iso }[];
}

export interface ThreadsState
  extends AgentState,
    ResearchHistory,
    Counts<'threadPostCount' | 'threadReplyCount'> {
  replySearchOffset?: number;
  lastGenericPostAt?: Iso | null;
  engagedThreadPostIds?: string[];
  interactedUsers?: string[];
  repliedPostIds?: Record<string, Iso>;
  interactedUsersAt?: Record<string, Iso>;
  ownedPosts?: OwnedPostRecord[];
  securityThreats?: { post: string; at: Iso }[];
}

export interface InstagramState extends AgentState, Counts<'commentCount'> {
  hashtagOffset?: number;
  /** When the agent's rest ends; 0 when it is not resting. */
  quietUntil?: Ms;
  engagedPostIds?: string[];
  repliedPostIds?: Record<string, Iso>;
  evaluatedPostIds?: Record<string, Iso>;
  interactedUsersAt?: Record<string, Iso>;
  rejectedHandles?: Record<string, Iso>;
  removedHandles?: Record<string, Iso>;
  profileWatchlist?: Record<string, WatchProfile>;
  pageStats?: { date: Day; navigations: number; curationNavigations: number };
}

export interface FacebookState extends AgentState, Counts<'commentCount'> {
  searchOffset?: number;
  groupOffset?: number;
  /** When the agent's rest ends; 0 when it is not resting. */
  quietUntil?: Ms;
  engagedPostKeys?: string[];
  repliedPostKeys?: Record<string, Iso>;
}

export interface LinkedinPostState extends AgentState, ResearchHistory, Counts<'postCount'> {
  topicOffset?: number;
  lastPostAt?: Iso | null;
  lastGenericPostAt?: Iso;
}

export interface LinkedinCommentState extends AgentState, Counts<'commentCount'> {
  keywordOffset?: number;
  engagedPostIds?: string[];
  repliedPostIds?: Record<string, Iso>;
  repliedPostKeys?: Record<string, Iso>;
  interactedProfiles?: Record<
    string,
    { at: Iso; name: string; profileUrl: string; text: string; postUrl: string }
  >;
  securityThreats?: { text: string; at: Iso }[];
}

export interface RedditReplyState extends AgentState, Counts<'redditReplyCount'> {
  lastRedditSearchKeywordIndex?: number;
  lastRedditSubredditOffset?: number;
  lastRedditCycleAt?: Iso | null;
  joinedSubredditsDate?: Day | null;
  repliedThreadUrls?: Record<string, Iso>;
  skippedPostUrls?: Record<string, Iso>;
  perSubredditCount?: Record<string, { date: Day; count: number; mentions: number }>;
  /** What communities forbid, by their names in lower case. */
  communities?: Record<string, CommunityRules>;
  accountCheck?: AccountCheck | null;
  securityThreats?: { url: string; at: Iso }[];
}

export interface CommunityRules {
  /** When the rules were read. */
  at: Iso;
  /** Numbered, one on each line. */
  rules: string;
  /** The rule against texts that an AI wrote; empty if there is none; missing if that is not known. */
  ai?: string;
  /** The rule against promotion, likewise. */
  promotion?: string;
}

export interface AccountCheck {
  at: Iso;
  /** The account whose data this is. */
  name?: string;
  result: AccountEligibility;
}

export interface RedditPostState extends AgentState, Counts<'redditPostCount'> {
  research?: Record<string, SubredditResearch>;
  inspirationResearch?: Record<string, InspirationPost>;
  lastPublishedBySubreddit?: Record<string, Ms>;
  seenCommentIds?: Record<string, Ms>;
  publishedPosts?: PublishedRedditPost[];
  /** Comments to answer as soon as another draft is allowed, each with the address of its post. */
  awaitingReply?: Record<string, string>;
  /** For each post, how many of its commenters still have to be passed to the linked agent. */
  handOffs?: Record<string, number>;
  /** Removed posts that have not been reported yet, neither to the user nor to the agent's memory. */
  untoldRemovals?: RedditRemoval[];
  lastGenericPostAt?: Iso;
}

interface SearchesForPeople {
  /** For each search, when it last found nobody new. It is skipped for a while after that. */
  restingSources?: Record<string, Iso>;
}

export interface XDmState extends AgentState, SearchesForPeople {
  searchOffset?: number;
  peopleOffset?: number;
  sourceOffset?: number;
  engagedOffset?: number;
  followersOffset?: number;
  followersEmptyRuns?: number;
  followersAccount?: string | null;
  securityThreats?: { tweet: string; at: Iso }[];
}

/** Somebody to write to on Instagram, and how they were found. */
export interface InstagramCandidate {
  handle: string;
  /** `engaged`: a comment agent of the same account has commented on their post. */
  source: 'engaged' | 'watchlist-pinned' | 'watchlist' | 'topic';
  /** Caption of the post that led to the person, or on which the user commented. */
  caption?: string;
  postUrl?: string;
  postedAt?: Iso | null;
  /** What the user commented there. */
  comment?: string;
  hashtag?: string;
}

export interface InstagramDmState extends AgentState, SearchesForPeople {
  /** People who were found, but not checked yet. */
  found?: InstagramCandidate[];
  engagedOffset?: number;
  watchlistOffset?: number;
  topicOffset?: number;
  /** Ids of the posts under hashtags that were already read. */
  readPosts?: Record<string, Iso>;
  securityThreats?: { handle: string; reason: string; source: string; at: Iso }[];
}

export interface RedditDmState extends AgentState, SearchesForPeople {
  sourceOffset?: number;
  subredditOffset?: number;
  keywordOffset?: number;
  globalKeywordOffset?: number;
  softLimitsToday?: number;
  firstSendAt?: Iso | null;
  minedThreadUrls?: Record<string, Iso>;
  accountCheck?: AccountCheck | null;
  batch?: ThreadBatch | null;
  securityThreats?: { comment: string; at: Iso }[];
}

export interface LinkedinOutreachState extends AgentState, SearchesForPeople {
  draftedToday?: number;
  sourceOffset?: number;
  keywordOffset?: number;
  postOffset?: number;
  connectionOffset?: number;
  lastTopicMinedAt?: Iso;
  peopleSearch?: {
    sourceOffset: number;
    /** The results of each search so far, by its address without the page number. */
    outcomes: Record<string, PeopleSearchOutcome>;
    titleQueries?: string[];
    constructedAt?: Iso;
    lastQueried?: string | null;
  };
}

export interface PeopleSearchOutcome {
  /** The next page of results to read. */
  page: number;
  scraped: number;
  researched: number;
  qualified: number;
  strikes: number;
  weak: boolean;
  exhausted: boolean;
}

/** Where to continue in Google's local results, Product Hunt, Hacker News and GitHub. */
export interface EmailSourceCursors {
  gl: number;
  ph: number;
  hn: number;
  gh: number;
}

export interface EmailOutreachState extends AgentState {
  sourceOffset?: number;
  campaignOffset?: number;
  perSourceOffsets?: EmailSourceCursors;
  campaignCursors?: Record<string, EmailSourceCursors>;
}
