// A short hash of an agent's settings. A program that changes an agent sends the revision that it last read,
// so that it does not overwrite somebody else's change. Programs store revisions, so the same settings must
// always give the same revision, in later versions too.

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

/**
 * Settings that are not part of the revision. Do not move a counted setting here: the revisions that other
 * programs have stored would become invalid.
 */
type LeftOut =
  // credentials
  | 'apiKey githubToken fbAccessToken igUserId'
  // what changes during runs, or automatically
  | 'nextRunAt rateLimitedUntil preRateLimitFreqHrs preRateLimitFreqMinutes zeroYieldStreak healthPausedAt pausedAt'
  | 'healthReason idleReason wayOut lookAt breakReason pausedForEditing automationMigratedAt githubSince loggedIn loginCheckedAt lastLoggedInAt loginStatusSource confirmedAccount'
  // where the agent belongs, and how it is displayed
  | 'isOutreachProfile calendarColor emailAccountId campaignId linkedTwitterReplyAgentId'
  | 'createdFromRedditPostAgentId createdFromXOutreachAgentId'
  // settings that other programs cannot change, or could change without a revision
  | 'learningMode replyTarget rootReplyMaxComments minPostAgeMinutes maxPostAgeDays sourceCommenters'
  | 'sourceOriginalPosters maxInactiveDays minAccountAgeDays minCommentKarma linkedinDiscoverySources'
  | 'peopleSearchNetwork researchPerRun maxPostsToMine commentsPerPost miningCooldownMs listMode maxPerDomain'
  | 'engageBeforeMessaging followQualifiedProspects watchOwnPostReplies emailSequence emailTemplate';

type Undecided = Exclude<
  keyof AgentIdentity | keyof AgentSettings | keyof AgentAutomation,
  Words<(typeof COUNTED)[number] | LeftOut> | keyof ModelSettings
>;
// A compile error here means that a new setting is missing: add it to one of the two lists.
true satisfies [Undecided] extends [never] ? true : Undecided;

const REVISION_FIELDS: readonly string[] = [...MODEL_SETTINGS, ...words(COUNTED)];

export function configRevision(agent: Agent | null | undefined): string {
  const known = Object.entries(agent ?? {}).filter(([name]) => REVISION_FIELDS.includes(name));
  const text = JSON.stringify(Object.fromEntries(known), sorted);
  return createHash('sha256').update(text).digest('hex').slice(0, 16);
}

/** Sorts the members by name, at every depth. */
function sorted(_name: string, value: unknown): unknown {
  if (!value || typeof value !== 'object' || Array.isArray(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}
