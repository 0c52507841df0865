// An agent as stored in `config.json`. Only `id` and `platform` are always present. Readers apply the
// defaults, and unknown members are kept.

import type { AutomationSchedule } from './automation.ts';
import type { Clock, Iso, Ms, Setting, SiteAccount } from './basics.ts';
import type { WayOut } from './log.ts';
import type { PlatformKey } from './platform-key.ts';
import type { PublishedRedditPost } from './reddit.ts';
import type { AgentState, DayCounts } from './state.ts';
import type { OwnedPostRecord } from './watched.ts';

export interface Agent extends AgentIdentity, AgentSettings, AgentAutomation {
  [more: string]: unknown;
}

export interface AgentIdentity {
  id: string;
  platform: PlatformKey;
  isDraft?: boolean;
  /** An agent runs only when this is exactly `true`. */
  onboardingComplete?: boolean;
  isOutreachProfile?: boolean;
  calendarColor?: string;
}

export type LearningMode = 'adaptive' | 'cautious' | 'off';

/** What the user decides about an agent, except when it runs. */
export interface AgentSettings
  extends PersonaSettings,
    StyleSettings,
    AccountSettings,
    AiSettings,
    ImageSettings,
    ResearchSettings,
    TargetingSettings,
    AgentLimits,
    CompanionSettings,
    EmailProfileSettings {
  learningMode?: Setting<LearningMode>;
}

export interface PersonaSettings {
  personaName?: string;
  personaBio?: string;
  /** Description of the agent's voice, generated from the bio. */
  generatedPersona?: string;
  productDesc?: string;
  productUrl?: string;
  topics?: string[];
  keywords?: string[];
  messageGoal?: string;
  icpDescription?: string;
  icpProfile?: IcpProfile | null;
}

/** The ideal customer, derived from the user's description. */
export interface IcpProfile {
  expandedDescription: string;
  searchKeywords: string[];
  peopleSearchQueries: string[];
  linkedinTitleQueries?: string[];
  positiveSignals: string[];
  negativeSignals: string[];
  examplePersonas: string[];
  productSummary: string;
  generatedAt: Iso;
}

export type AgentGoal = 'build-authority' | 'drive-traffic' | 'share-updates' | 'community';
export type BrandMentionMode = 'off' | 'relevant' | 'aggressive';

export interface StyleSettings {
  /** One of the presets, or the user's own words. */
  replyTone?: string;
  agentGoal?: Setting<AgentGoal>;
  brandMentionMode?: Setting<BrandMentionMode>;
  mentionPhrase?: string;
  /** Older form of `brandMentionMode`. */
  productMentionEnabled?: boolean;
  dmTone?: string;
  dmSignature?: string;
  dmExample?: string;
  linkMode?: Setting<'earn' | 'include'>;
}

/** The account on the site that the user has confirmed as the agent's. */
export interface ConfirmedAccount extends SiteAccount {
  /** The account in the agent's settings at that time. Once it is changed, the confirmation no longer counts. */
  own: string;
}

/** Handles may begin with "@" or "u/": normalise them before comparing. */
export interface AccountSettings {
  twitterHandle?: string;
  threadsHandle?: string;
  instagramHandle?: string;
  facebookHandle?: string;
  linkedinHandle?: string;
  redditUsername?: string;
  confirmedAccount?: ConfirmedAccount;
  twitterPremium?: boolean;
  linkedinPremium?: boolean;
  fbAccessToken?: string;
  igUserId?: string;
  loggedIn?: boolean;
  loginCheckedAt?: Iso;
  lastLoggedInAt?: Iso;
  loginStatusSource?: string;
}

export type AiProvider = 'tarvo-ai' | 'openai' | 'claude' | 'openrouter' | 'gemini' | 'ollama';

type NamedModels = Exclude<AiProvider, 'tarvo-ai' | 'ollama'>;

/**
 * For each provider, the model's id, such as `openaiModel`, and its display name, such as `openaiModelName`.
 */
export type ModelSettings = { [Key in NamedModels as `${Key}Model` | `${Key}ModelName`]?: string } & {
  ollamaModel?: string;
};

export interface AiSettings extends ModelSettings {
  aiProvider?: Setting<AiProvider>;
  apiKey?: string;
  customBaseUrl?: string;
  /** Default: on when the chosen model can read images. */
  visionEnabled?: boolean;
}

export type ImageProvider = 'ollama-img' | 'openai-img';

export interface ImageSettings {
  generateImages?: boolean;
  imageProvider?: Setting<ImageProvider> | null;
  ollamaImageModel?: string;
}

export interface ResearchSettings {
  webResearchEnabled?: boolean;
  researchGoal?: string;
  safeSearch?: boolean;
  includeResearchUrl?: boolean;
  githubEnabled?: boolean;
  githubSource?: Setting<'local' | 'remote'>;
  githubRepoPath?: string;
  githubRepoUrl?: string;
  githubToken?: string;
  /** When the repository was linked. Only later commits are news. Missing for agents of earlier versions. */
  githubSince?: Ms;
}

export type LinkedinSource = 'topics' | 'people' | 'connections';
export type EmailSource = 'google-local' | 'product-hunt' | 'hacker-news' | 'github';

/** Where an agent looks for posts and people. */
export interface TargetingSettings {
  hashtags?: string[];
  instagramSeedProfiles?: string[];
  instagramAutoWatch?: boolean;
  instagramAuthorCooldownDays?: number;
  instagramMaxPostAgeDays?: number;
  instagramWatchlistMax?: number;
  instagramDiscoveryTerms?: string[];
  dmKeywords?: string[];
  peopleSearchQueries?: string[];
  fetchWebsite?: boolean;
  /** Links or ids of groups. */
  facebookGroups?: string[];
  includeReels?: boolean;
  subreddits?: string[];
  useGlobalSearch?: boolean;
  triggerKeywords?: string[];
  replyTarget?: Setting<'auto' | 'comments' | 'posts'>;
  rootReplyMaxComments?: number;
  minPostAgeMinutes?: number;
  maxPostAgeDays?: number;
  inspirationUrls?: string[];
  threadUrls?: string[];
  sourceCommenters?: boolean;
  sourceOriginalPosters?: boolean;
  maxInactiveDays?: number;
  minAccountAgeDays?: number;
  minCommentKarma?: number;
  /** May contain names that no longer exist. Use `linkedinSources` to get the valid ones. */
  linkedinDiscoverySources?: string[];
  postUrls?: string[];
  peopleSearchUrls?: string[];
  peopleSearchNetwork?: string[];
  peopleSearchVerifiedOnly?: boolean;
  peopleSearchProfileLang?: string;
  researchPerRun?: number;
  maxPostsToMine?: number;
  commentsPerPost?: number;
  miningCooldownMs?: number;
  /** Sources of an e-mail agent. LinkedIn agents do not use it. */
  discoverySources?: EmailSource[];
  localSearchQueries?: string[];
  listMode?: string;
}

export interface AgentLimits {
  postLimitPerDay?: number;
  replyLimitPerDay?: number;
  commentLimitPerDay?: number;
  commentsPerCycle?: number;
  /** Replies that mention the product, per subreddit and day. */
  perSubredditPerDay?: number;
  repliesPerSubredditPerDay?: number;
  redditPostDraftsPerRun?: number;
  redditPostCooldownDays?: number;
  dailyProspectGoal?: number;
  dailyOutreachGoal?: number;
  connectionRequestDailyCap?: number;
  dailyDraftGoal?: number;
  prospectsPerCycle?: number;
  minFitScore?: number;
  reviewDraftCap?: number;
  researchCacheDays?: number;
  maxPagesPerCycle?: number;
  maxPagesPerDay?: number;
  maxPerDomain?: number;
  dmMaxChars?: number;
  dmMaxWords?: number;
}

/** Agents that work together, and whether replies to the user's own posts are watched. */
export interface CompanionSettings {
  linkedRedditDmAgentId?: string;
  linkedTwitterReplyAgentId?: string | null;
  engageBeforeMessaging?: boolean;
  followQualifiedProspects?: boolean;
  watchOwnPostReplies?: boolean;
  createdFromRedditPostAgentId?: string;
  createdFromXOutreachAgentId?: string;
}

export interface EmailSequenceStep {
  waitDays: number;
  promptHint: string;
}

export interface EmailTemplate {
  name: string;
  subjectHint: string;
  /** The body, with the placeholders {{firstName}}, {{company}}, {{observation}} and {{cta}}. */
  skeleton: string;
}

export interface EmailProfileSettings {
  proofPoints?: string;
  offer?: string;
  signature?: string;
  emailTone?: string;
  contactQualityRules?: string;
  goodEmailExample?: string;
  badEmailExample?: string;
  allowRoleAddresses?: boolean;
  emailAccountId?: string | null;
  campaignId?: string | null;
  emailSequence?: EmailSequenceStep[] | null;
  emailTemplate?: EmailTemplate | null;
  followUpEnabled?: boolean;
  trackOpens?: boolean;
}

/** When an agent runs, and what stops it from running. */
export interface AgentAutomation {
  /** Read this through `runMode`, since review-only agents ignore it. */
  approvalMode?: Setting<'auto' | 'manual'>;
  schedulerOn?: boolean;
  nextRunAt?: Ms | null;
  postFreqHrs?: number;
  /** Used when the agent runs continuously with an interval of exactly 24 hours. */
  dailyRunTime?: Clock;
  automationSchedule?: AutomationSchedule | null;
  automationRevision?: number;
  automationMigratedAt?: Ms;
  /**
   * The agent was on when the user opened it for editing. It continues when the user leaves without saving.
   */
  pausedForEditing?: boolean;

  rateLimitedUntil?: Ms | null;
  /** The interval to return to when the account's rest ends. */
  preRateLimitFreqHrs?: number;
  preRateLimitFreqMinutes?: number | null;
  zeroYieldStreak?: number;
  healthPausedAt?: Ms | null;
  healthReason?: string | null;
  /** Why the last run did nothing; undefined when it did something. */
  idleReason?: string;
  /** Where the user ends what `idleReason` says; undefined if they need not do anything. */
  wayOut?: WayOut;
  /** The page that shows more about `idleReason`: where the site has not taken a text. */
  lookAt?: string;
  /** Why the last run was interrupted; absent if it was completed. */
  breakReason?: string;
  /** When the user paused the agent. Texts that they approved wait as well. */
  pausedAt?: Ms | null;
}

/** The part of an agent's daily state that the pages read. */
export interface LiveState extends AgentState, DayCounts {
  ownedPosts?: OwnedPostRecord[];
  publishedPosts?: PublishedRedditPost[];
}

/** An agent as the pages get it, with today's state and what the scheduler in this process knows. */
export interface LiveAgent extends Agent {
  state: LiveState;
  schedulerOn: boolean;
  nextRunAt: Ms | null;
}
