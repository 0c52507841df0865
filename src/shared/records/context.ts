// What an agent is given for one run or one draft: who it speaks as, and its settings with every
// default and limit applied. Built afresh each time; the receiver may change its copy.

import type {
  AgentSettings,
  AiProvider,
  EmailSequenceStep,
  IcpProfile,
  ImageProvider,
  ModelSettings,
} from './agent.ts';
import type { Iso } from './basics.ts';
import type { EnrichmentProvider } from './defaults.ts';
import type { PlatformKey, ThreadsKey, XKey } from './platform-key.ts';
import type { LlmUsage } from './state.ts';
import type { WatchedHandle } from './watched.ts';

export interface AgentContext<Key extends PlatformKey = PlatformKey> {
  persona: ContextPersona;
  config: ContextConfig<Key>;
}

/** The settings of one kind of agent; without a kind, only those that all share can be read. */
export type ContextConfig<Key extends PlatformKey = PlatformKey> = CommonConfig & PlatformConfigs[Key];

export interface ContextPersona {
  name: string;
  bio: string;
  productDesc?: string;
  twitterHandle?: string;
  threadsHandle?: string;
  redditUsername?: string;
  instagramHandle?: string;
  proofPoints?: string;
  offer?: string;
}

/** Which model answers, and how it is reached. */
export interface LlmSettings extends Required<ModelSettings> {
  provider: AiProvider;
  apiKey: string;
  customBaseUrl: string;
  /** Only for the hosted model. */
  tarvoAiToken?: string;
  apiBaseUrl?: string;
  _llmStats?: LlmUsage & { model: string };
}

export interface CommonConfig extends LlmSettings {
  /** Absent: on when the chosen model reads images. */
  visionEnabled?: boolean;
  visionCacheDir: string;
  webResearchEnabled: boolean;
  researchGoal: string;
  safeSearch: boolean;
  includeResearchUrl: boolean;
  /** What the user's rejections taught about choosing posts, as a block for the prompt. */
  targetingContext: string;
  /** Opens a hidden page; absent with the external browser. The browser's own type stays out of here. */
  newPage?(): Promise<unknown>;
  onStall?(label: string): void;
  /** True once the user wants the work to end; asked between its steps. */
  shouldStop?(): boolean;
  /** Kind of work, reported with a call to the hosted model. */
  purpose?: string;
}

/** Settings as on the agent, but always present. */
type Settled<Name extends keyof AgentSettings> = {
  [Key in Name]-?: NonNullable<Exclude<AgentSettings[Key], ''>>;
};

type GithubSettings = 'githubEnabled' | 'githubSource' | 'githubRepoPath' | 'githubRepoUrl' | 'githubToken';
type ReplyStyle = 'replyTone' | 'agentGoal' | 'brandMentionMode' | 'mentionPhrase';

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
export interface FeedConfig
  extends Settled<
    'topics' | 'keywords' | 'replyLimitPerDay' | 'postLimitPerDay' | ReplyStyle | GithubSettings
  > {
  mode: 'post' | 'reply' | 'both';
  postIntervalMs: number;
  force: boolean;
  /** Set when a reply under one of the user's own posts is answered. */
  ownedPostContext?: { postText: string; threadContext: { author: string; text: string }[] };
  excludeIds?: string[];
}

export interface XConfig extends FeedConfig {
  twitterPremium: boolean;
  /** A post is only picked when its author fits the ideal customer. */
  relationshipSelection?: boolean;
}

export interface ThreadsConfig extends FeedConfig {}

export interface InstagramConfig
  extends Settled<
    | 'hashtags'
    | 'instagramSeedProfiles'
    | 'instagramAutoWatch'
    | 'instagramAuthorCooldownDays'
    | 'instagramMaxPostAgeDays'
    | 'instagramWatchlistMax'
    | 'instagramHandle'
    | 'maxPagesPerCycle'
    | 'maxPagesPerDay'
    | 'personaName'
    | 'personaBio'
    | 'productDesc'
    | 'commentLimitPerDay'
    | 'commentsPerCycle'
    | ReplyStyle
  > {
  agentId: string;
  force: boolean;
  maxPagesPerHour: number;
  /** Other Instagram agents on the same account. */
  instagramPeerAgents: number;
  excludeIds?: string[];
}

export interface FacebookConfig
  extends Settled<
    | 'keywords'
    | 'facebookGroups'
    | 'facebookHandle'
    | 'includeReels'
    | 'personaName'
    | 'personaBio'
    | 'productDesc'
    | 'commentLimitPerDay'
    | 'commentsPerCycle'
    | ReplyStyle
  > {
  excludeIds?: string[];
  excludeKeys?: string[];
}

export interface LinkedinPostConfig
  extends Settled<'topics' | 'postLimitPerDay' | 'generateImages' | 'ollamaImageModel' | GithubSettings> {
  imageProvider?: ImageProvider | null;
}

export interface LinkedinCommentConfig
  extends Settled<'keywords' | 'commentLimitPerDay' | 'commentsPerCycle' | 'linkedinHandle' | ReplyStyle> {
  /** Profile slugs on the do-not-contact list. */
  suppressedProfiles: string[];
  excludeIds?: string[];
}

export interface RedditReplyConfig
  extends Settled<
    | 'subreddits'
    | 'keywords'
    | 'triggerKeywords'
    | 'commentLimitPerDay'
    | 'commentsPerCycle'
    | 'perSubredditPerDay'
    | 'repliesPerSubredditPerDay'
    | 'minPostAgeMinutes'
    | 'maxPostAgeDays'
    | 'useGlobalSearch'
    | 'replyTarget'
    | 'rootReplyMaxComments'
    | ReplyStyle
  > {
  force: boolean;
  excludeIds?: string[];
}

export interface RedditPostConfig
  extends Settled<
    | 'subreddits'
    | 'inspirationUrls'
    | 'topics'
    | 'keywords'
    | 'replyTone'
    | 'productUrl'
    | 'redditUsername'
    | 'redditPostDraftsPerRun'
    | 'redditPostCooldownDays'
    | 'linkedRedditDmAgentId'
  > {
  agentId: string;
}

/** Looking for prospects and drafting to them, shared by all outreach agents. */
export interface OutreachConfig
  extends Settled<
    'icpDescription' | 'messageGoal' | 'prospectsPerCycle' | 'minFitScore' | 'maxPagesPerCycle'
  > {
  agentId: string;
  force: boolean;
  icpProfile?: IcpProfile | null;
  /** Runs stop drafting when this many drafts wait for review. */
  reviewDraftCap: number;
  /** How many prospects the user asked for; lifts the daily goal for this run. */
  prospectsOverride?: number;
}

export interface DmConfig extends OutreachConfig, Settled<'dmTone'> {}

export interface XDmConfig
  extends DmConfig,
    Settled<
      | 'productUrl'
      | 'engageBeforeMessaging'
      | 'followQualifiedProspects'
      | 'dmKeywords'
      | 'peopleSearchQueries'
      | 'dailyProspectGoal'
      | 'researchCacheDays'
      | 'maxPagesPerDay'
      | 'dmMaxChars'
      | 'dmMaxWords'
      | 'linkMode'
      | 'dmSignature'
      | 'dmExample'
      | 'fetchWebsite'
    > {
  engagedHandles: string[];
  suppressedXHandles: string[];
  /** Names by agent id. */
  agentNames: Record<string, string>;
}

export interface InstagramDmConfig
  extends DmConfig,
    Settled<
      | 'instagramHandle'
      | 'productUrl'
      | 'productDesc'
      | 'dmKeywords'
      | 'dmSignature'
      | 'dmExample'
      | 'maxPagesPerDay'
      | 'dmMaxChars'
      | 'dmMaxWords'
      | 'instagramDiscoveryTerms'
    > {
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

export interface RedditDmConfig
  extends DmConfig,
    Settled<
      | 'productUrl'
      | 'productDesc'
      | 'threadUrls'
      | 'subreddits'
      | 'keywords'
      | 'sourceCommenters'
      | 'sourceOriginalPosters'
      | 'dailyProspectGoal'
      | 'maxInactiveDays'
      | 'minAccountAgeDays'
      | 'minCommentKarma'
      | 'researchCacheDays'
      | 'linkMode'
      | 'dmMaxWords'
      | 'dmSignature'
      | 'dmExample'
      | 'fetchWebsite'
    > {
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

export interface LinkedinOutreachConfig
  extends DmConfig,
    Settled<
      | 'linkedinHandle'
      | 'linkedinPremium'
      | 'keywords'
      | 'postUrls'
      | 'peopleSearchUrls'
      | 'peopleSearchNetwork'
      | 'peopleSearchVerifiedOnly'
      | 'dailyOutreachGoal'
      | 'dailyDraftGoal'
      | 'connectionRequestDailyCap'
      | 'researchPerRun'
      | 'maxPostsToMine'
      | 'commentsPerPost'
      | 'miningCooldownMs'
      | 'researchCacheDays'
    > {
  /** Empty: profiles in every language. */
  peopleSearchProfileLang: string;
  /** `posts` only in a run over posts that the user gave. */
  discoverySources: string[];
  suppressedProfiles: string[];
  engagedLinkedInProfiles: EngagedLinkedInProfile[];
  /** The user chose the one source of this run. */
  explicitSourceRun?: boolean;
  _linkedinPageBudget?: { used: number; cap: number };
}

export interface EngagedLinkedInProfile {
  profileUrl: string;
  name: string;
  /** Text of the post that was commented on. */
  hook: string;
  sourceUrl: string | null;
  engagedAt: Iso;
}

export interface EmailOutreachConfig
  extends OutreachConfig,
    Settled<
      | 'discoverySources'
      | 'localSearchQueries'
      | 'dailyDraftGoal'
      | 'maxPagesPerDay'
      | 'maxPerDomain'
      | 'emailTone'
      | 'contactQualityRules'
      | 'goodEmailExample'
      | 'badEmailExample'
      | 'allowRoleAddresses'
      | 'followUpEnabled'
      | 'listMode'
    > {
  campaignId?: string | null;
  forceCampaignId?: string;
  emailSequence?: EmailSequenceStep[] | null;
  emailAccountId?: string | null;
  enrichment?: { provider: EnrichmentProvider; apiKey: string };
  enrichmentDailyCap?: number;
  linkedinResearch: boolean;
}
