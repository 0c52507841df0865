// A short digest of an agent's settings. A program that changes an agent names the revision it saw, so that
// it overwrites nobody else's change. Programs keep revisions: equal settings must give equal ones for good.

import { createHash } from 'node:crypto';
import {
  type Agent,
  type AgentAutomation,
  type AgentIdentity,
  type AgentSettings,
  MODEL_SETTINGS,
  type ModelSettings,
  type Words,
  words,
} from '../shared/shared.ts';

const COUNTED = [
  'id platform personaName personaBio productDesc productUrl generatedPersona proofPoints offer signature',
  'onboardingComplete isDraft topics keywords dmKeywords instagramDiscoveryTerms hashtags instagramSeedProfiles',
  'subreddits facebookGroups threadUrls inspirationUrls icpDescription icpProfile discoverySources',
  'localSearchQueries peopleSearchQueries peopleSearchUrls postUrls replyTone dmTone emailTone agentGoal',
  'brandMentionMode mentionPhrase messageGoal dmSignature dmExample contactQualityRules goodEmailExample',
  'badEmailExample postFreqHrs postLimitPerDay replyLimitPerDay commentLimitPerDay commentsPerCycle',
  'perSubredditPerDay repliesPerSubredditPerDay redditPostDraftsPerRun redditPostCooldownDays',
  'linkedRedditDmAgentId dailyProspectGoal dailyOutreachGoal dailyDraftGoal prospectsPerCycle approvalMode',
  'reviewDraftCap schedulerOn automationSchedule automationRevision dailyRunTime twitterHandle instagramHandle',
  'facebookHandle linkedinHandle threadsHandle redditUsername webResearchEnabled researchGoal safeSearch',
  'includeResearchUrl twitterPremium linkedinPremium triggerKeywords useGlobalSearch productMentionEnabled',
  'includeReels instagramAutoWatch instagramAuthorCooldownDays instagramMaxPostAgeDays instagramWatchlistMax',
  'allowRoleAddresses followUpEnabled trackOpens fetchWebsite linkMode peopleSearchVerifiedOnly',
  'peopleSearchProfileLang connectionRequestDailyCap maxPagesPerCycle maxPagesPerDay minFitScore',
  'researchCacheDays dmMaxChars dmMaxWords githubEnabled githubSource githubRepoPath githubRepoUrl aiProvider',
  'customBaseUrl visionEnabled generateImages imageProvider ollamaImageModel',
] as const;

/** Settings that do not count. Other programs keep revisions, so a counted setting never moves here. */
type LeftOut =
  // credentials
  | 'apiKey githubToken fbAccessToken igUserId'
  // what changes while an agent runs, or by itself
  | 'nextRunAt rateLimitedUntil preRateLimitFreqHrs preRateLimitFreqMinutes zeroYieldStreak healthPausedAt pausedAt'
  | 'healthReason idleReason pausedForEditing automationMigratedAt loggedIn loginCheckedAt lastLoggedInAt loginStatusSource'
  // where it belongs, and how it looks
  | 'isOutreachProfile calendarColor emailAccountId campaignId linkedTwitterReplyAgentId'
  | 'createdFromRedditPostAgentId createdFromXOutreachAgentId'
  // settings that programs outside do not change, or change whatever they were
  | 'learningMode replyTarget rootReplyMaxComments minPostAgeMinutes maxPostAgeDays sourceCommenters'
  | 'sourceOriginalPosters maxInactiveDays minAccountAgeDays minCommentKarma linkedinDiscoverySources'
  | 'peopleSearchNetwork researchPerRun maxPostsToMine commentsPerPost miningCooldownMs listMode maxPerDomain'
  | 'engageBeforeMessaging followQualifiedProspects watchOwnPostReplies emailSequence emailTemplate';

type Undecided = Exclude<
  keyof AgentIdentity | keyof AgentSettings | keyof AgentAutomation,
  Words<(typeof COUNTED)[number] | LeftOut> | keyof ModelSettings
>;
// A new setting must be put into one of the two lists: counted, or left out.
true satisfies [Undecided] extends [never] ? true : Undecided;

const REVISION_FIELDS: readonly string[] = [...MODEL_SETTINGS, ...words(COUNTED)];

export function configRevision(agent: Agent | null | undefined): string {
  const known = Object.entries(agent ?? {}).filter(([name]) => REVISION_FIELDS.includes(name));
  const text = JSON.stringify(Object.fromEntries(known), sorted);
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}

/** Members in the order of their names, at every depth. */
function sorted(_name: string, value: unknown): unknown {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
