// What an agent of each kind is given for one run or one draft: its settings as their description says,
// always there and within their limits, with what depends on the run or on other agents. Built afresh each
// time; the receiver may change its copy.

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

/** The settings that runs find in their configuration, of those described. */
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

/** The settings of one kind of agent; without a kind, only those that all share can be read. */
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

/** Posts and replies on a feed, shared by X and Threads. */
export interface FeedConfig extends RunOf<typeof threadsReply> {
  mode: 'post' | 'reply' | 'both';
  postIntervalMs: number;
  force: boolean;
  /** Set when a reply under one of the user's own posts is answered. */
  ownedPostContext?: {
    postText: string;
    threadContext: { author: string; text: string }[];
    /** Nobody reads the answer before it goes out. */
    isUnread?: boolean;
  };
  excludeIds?: string[];
}

export interface XConfig extends FeedConfig, RunOf<typeof xReply> {
  /** A post is only picked when its author fits the ideal customer. */
  relationshipSelection?: boolean;
}

export interface ThreadsConfig extends FeedConfig {}

export interface InstagramConfig extends RunOf<typeof instagram> {
  agentId: string;
  force: boolean;
  maxPagesPerHour: number;
  /** Other Instagram agents on the same account. */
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

/** Looking for prospects and drafting to them, shared by all outreach agents. */
export interface OutreachConfig extends RunOf<typeof OUTREACH> {
  agentId: string;
  force: boolean;
  prospectsPerCycle: number;
  minFitScore: number;
  maxPagesPerCycle: number;
  /** How many prospects the user asked for; lifts the daily goal for this run. */
  prospectsOverride?: number;
}

export interface DmConfig extends OutreachConfig, RunOf<typeof MESSAGES> {}

export interface XDmConfig extends DmConfig, RunOf<typeof xDm> {
  engagedHandles: string[];
  suppressedXHandles: string[];
  /** Names of agents, by their id. */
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
  /** Every agent that writes to people from this account, this one included. */
  accountAgents: string[];
  /** One thread to find people in, how many, and the user's angle for the messages. */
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
  /** `posts` only in a run over posts that the user gave. */
  discoverySources: string[];
  suppressedProfiles: string[];
  engagedLinkedInProfiles: EngagedLinkedInProfile[];
  /** The user chose the one source of this run. */
  explicitSourceRun?: boolean;
}

export interface EngagedLinkedInProfile {
  profileUrl: string;
  name: string;
  /** Text of the post that was commented on. */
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
