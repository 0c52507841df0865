// What an agent of each kind gets for a run or a draft: all its settings, with defaults and limits applied,
// plus what depends on the run or on other agents. It is created again for each call, so the receiver may
// change it.

import type {
  CommonConfig,
  ContextPersona,
  EnrichmentProvider,
  Iso,
  PlatformKey,
  ThreadsKey,
  WatchedHandle,
  XKey,
} from '../records/records.ts';
import type { emailOutreach } from './email.ts';
import type { facebook } from './facebook.ts';
import type { instagram } from './instagram.ts';
import type { instagramDm } from './instagram-dm.ts';
import type { linkedinComment } from './linkedin-comment.ts';
import type { linkedinOutreach } from './linkedin-outreach.ts';
import type { linkedinPost } from './linkedin-post.ts';
import type { MESSAGES, OUTREACH } from './outreach.ts';
import type { redditDm } from './reddit-dm.ts';
import type { redditPost } from './reddit-post.ts';
import type { redditReply } from './reddit-reply.ts';
import type { SettingFacts } from './setting.ts';
import type { threadsReply } from './threads.ts';
import type { xReply } from './x.ts';
import type { xDm } from './x-dm.ts';

/** The settings that are part of a run's configuration. */
export type RunOf<Described> = OptionalWhereUndefined<{
  [Name in keyof Described as Described[Name] extends { run: 'no' | 'persona' } ? never : Name]: ValueOf<
    Described[Name]
  >;
}>;

type ValueOf<Setting> = Setting extends SettingFacts<infer Value> ? Value : never;

type OptionalWhereUndefined<Config> = {
  [Name in keyof Config as undefined extends Config[Name] ? never : Name]: Config[Name];
} & { [Name in keyof Config as undefined extends Config[Name] ? Name : never]?: Config[Name] };

export interface AgentContext<Key extends PlatformKey = PlatformKey> {
  persona: ContextPersona;
  config: ContextConfig<Key>;
}

/** The configuration for one kind of agent. If the kind is not known, only the common members can be read. */
export type ContextConfig<Key extends PlatformKey = PlatformKey> = CommonConfig & PlatformConfigs[Key];

export interface PlatformConfigs extends Record<XKey, XConfig>, Record<ThreadsKey, ThreadsConfig> {
  instagram: InstagramConfig;
  facebook: FacebookConfig;
  'linkedin-post': LinkedinPostConfig;
  'linkedin-comment': LinkedinCommentConfig;
  'reddit-reply': RedditReplyConfig;
  'reddit-post': RedditPostConfig;
  'twitter-dm': XDmConfig;
  'instagram-dm': InstagramDmConfig;
  'reddit-dm': RedditDmConfig;
  'linkedin-outreach': LinkedinOutreachConfig;
  'email-outreach': EmailOutreachConfig;
}

/** Posting and replying in a feed, for X and Threads. */
export interface FeedConfig extends RunOf<typeof threadsReply> {
  mode: 'post' | 'reply' | 'both';
  postIntervalMs: number;
  force: boolean;
  /** Set when the agent answers a reply to one of the user's own posts. */
  ownedPostContext?: {
    postText: string;
    threadContext: { author: string; text: string }[];
    /** The answer is published without review. */
    isUnread?: boolean;
    /** What others were just answered, so that not all of them read the same. */
    written?: string[];
  };
  excludeIds?: string[];
}

export interface XConfig extends FeedConfig, RunOf<typeof xReply> {
  /** Choose only posts whose author matches the ideal customer. */
  relationshipSelection?: boolean;
}

export interface ThreadsConfig extends FeedConfig {}

export interface InstagramConfig extends RunOf<typeof instagram> {
  agentId: string;
  force: boolean;
  maxPagesPerHour: number;
  /** Other Instagram agents of the same account. */
  instagramPeerAgents: number;
  excludeIds?: string[];
}

export interface FacebookConfig extends RunOf<typeof facebook> {
  excludeIds?: string[];
  excludeKeys?: string[];
}

export interface LinkedinPostConfig extends RunOf<typeof linkedinPost> {}

export interface LinkedinCommentConfig extends RunOf<typeof linkedinComment> {
  /** Profile slugs on the do-not-contact list. */
  suppressedProfiles: string[];
  excludeIds?: string[];
}

export interface RedditReplyConfig extends RunOf<typeof redditReply> {
  force: boolean;
  excludeIds?: string[];
}

export interface RedditPostConfig extends RunOf<typeof redditPost> {
  agentId: string;
}

/** Searching for prospects and writing drafts to them, for all outreach agents. */
export interface OutreachConfig extends RunOf<typeof OUTREACH> {
  agentId: string;
  force: boolean;
  prospectsPerCycle: number;
  minFitScore: number;
  maxPagesPerCycle: number;
  /** How many prospects the user asked for. Replaces the daily goal in this run. */
  prospectsOverride?: number;
}

export interface DmConfig extends OutreachConfig, RunOf<typeof MESSAGES> {}

export interface XDmConfig extends DmConfig, RunOf<typeof xDm> {
  engagedHandles: string[];
  suppressedXHandles: string[];
  /** Names of agents by id. */
  agentNames: Record<string, string>;
}

export interface InstagramDmConfig extends DmConfig, RunOf<typeof instagramDm> {
  maxPagesPerHour: number;
  instagramPeerAgents: number;
  engagedInstagramUsers: EngagedInstagramUser[];
  instagramWatchlist: WatchedHandle[];
  agentNames: Record<string, string>;
  onAbortRecovery?(...details: unknown[]): unknown;
}

export interface EngagedInstagramUser {
  handle: string;
  at: Iso;
  postUrl?: string;
  caption?: string;
  comment?: string;
  hashtag?: string;
}

export interface RedditDmConfig extends DmConfig, RunOf<typeof redditDm> {
  engagedRedditUsers: EngagedRedditUser[];
  agentNames: Record<string, string>;
  /** All agents that write to people from this account, including this one. */
  accountAgents: string[];
  /** A single thread in which to search for people: how many, and what the user wants the messages to say. */
  threadOverride?: string;
  threadSourceType?: string;
  batchCount?: number;
  batchNote?: string;
}

export interface EngagedRedditUser {
  username: string;
  subreddit: string;
  text: string;
  url: string;
}

export interface LinkedinOutreachConfig extends DmConfig, RunOf<typeof linkedinOutreach> {
  /** Contains `posts` only when the user gave the posts to search. */
  discoverySources: string[];
  suppressedProfiles: string[];
  engagedLinkedInProfiles: EngagedLinkedInProfile[];
  /** The user chose the only source for this run. */
  explicitSourceRun?: boolean;
}

export interface EngagedLinkedInProfile {
  profileUrl: string;
  name: string;
  /** Text of the post on which the agent commented. */
  hook: string;
  sourceUrl: string | null;
  engagedAt: Iso;
}

export interface EmailOutreachConfig extends OutreachConfig, RunOf<typeof emailOutreach> {
  forceCampaignId?: string;
  enrichment?: { provider: EnrichmentProvider; apiKey: string };
  enrichmentDailyCap?: number;
  linkedinResearch: boolean;
}
