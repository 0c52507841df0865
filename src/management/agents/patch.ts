// What programs may change about an agent by the names of its settings. The values are validated like those
// in the set-up.

import { isDeepStrictEqual } from 'node:util';
import { isOtherServer } from '../../builder/builder.ts';
import {
  type Agent,
  type AgentAutomation,
  type AgentPatch,
  type AgentSettings,
  AI_PROVIDERS,
  isRecord,
  MODEL_SETTINGS,
  type PlatformKey,
  providerOf,
  readProposed,
  readsSetting,
  SETTINGS,
  type SettingFacts,
  type Words,
  watchedSite,
  words,
} from '../../shared/shared.ts';
import { guideTo, kindOf, toneField } from './guide.ts';

const OPEN = [
  'personaName personaBio productDesc productUrl messageGoal icpDescription',
  'replyTone agentGoal brandMentionMode mentionPhrase productMentionEnabled dmTone dmSignature dmExample linkMode',
  'twitterHandle threadsHandle instagramHandle facebookHandle linkedinHandle redditUsername',
  'twitterPremium linkedinPremium igUserId',
  'customBaseUrl visionEnabled generateImages imageProvider ollamaImageModel ollamaModel claudeModel',
  'claudeModelName openaiModel openaiModelName openrouterModel openrouterModelName geminiModel geminiModelName',
  'webResearchEnabled researchGoal safeSearch includeResearchUrl githubEnabled githubSource githubRepoPath',
  'githubRepoUrl hashtags instagramSeedProfiles instagramAutoWatch instagramAuthorCooldownDays',
  'instagramMaxPostAgeDays instagramWatchlistMax instagramDiscoveryTerms dmKeywords peopleSearchQueries',
  'fetchWebsite facebookGroups includeReels subreddits useGlobalSearch triggerKeywords threadUrls',
  'linkedinDiscoverySources postUrls peopleSearchUrls peopleSearchVerifiedOnly peopleSearchProfileLang',
  'discoverySources localSearchQueries postLimitPerDay replyLimitPerDay commentLimitPerDay commentsPerCycle',
  'perSubredditPerDay repliesPerSubredditPerDay dailyProspectGoal dailyOutreachGoal connectionRequestDailyCap',
  'dailyDraftGoal prospectsPerCycle minFitScore reviewDraftCap researchCacheDays maxPagesPerCycle maxPagesPerDay',
  'dmMaxChars dmMaxWords watchOwnPostReplies proofPoints offer signature emailTone contactQualityRules',
  'goodEmailExample badEmailExample allowRoleAddresses followUpEnabled trackOpens',
  'approvalMode postFreqHrs dailyRunTime',
] as const;

/** Settings that programs may not change. */
type Closed = Words<
  // changed by other routes, or derived from other settings
  | 'topics keywords generatedPersona icpProfile'
  // the choice of the model's provider, and all keys
  | 'aiProvider apiKey githubToken fbAccessToken'
  // detected by the application itself
  | 'loggedIn loginCheckedAt lastLoggedInAt loginStatusSource githubSince'
  // confirmed by the user alone
  | 'confirmedAccount'
  // only for the user, in the window
  | 'learningMode replyTarget rootReplyMaxComments minPostAgeMinutes maxPostAgeDays inspirationUrls'
  | 'sourceCommenters sourceOriginalPosters maxInactiveDays minAccountAgeDays minCommentKarma'
  | 'peopleSearchNetwork researchPerRun maxPostsToMine commentsPerPost miningCooldownMs listMode maxPerDomain'
  | 'redditPostDraftsPerRun redditPostCooldownDays linkedRedditDmAgentId linkedTwitterReplyAgentId'
  | 'engageBeforeMessaging followQualifiedProspects createdFromRedditPostAgentId createdFromXOutreachAgentId'
  | 'emailAccountId campaignId emailSequence emailTemplate'
>;

type Setting =
  keyof AgentSettings | keyof Pick<AgentAutomation, 'approvalMode' | 'postFreqHrs' | 'dailyRunTime'>;
type Open = Words<(typeof OPEN)[number]>;
// This fails to compile until a new setting is listed above as either open or closed to programs.
true satisfies [Exclude<Setting, Open | Closed>] extends [never] ? true : Exclude<Setting, Open | Closed>;

export const MCP_AGENT_FIELDS: readonly string[] = (words(OPEN) satisfies Setting[]).sort();

export type Validated = { ok: true; patch: AgentPatch } | { ok: false; error: string };

const refused = (error: string): Validated => ({ ok: false, error });

export function validateAgentPatch(proposed: unknown, agent: Agent): Validated {
  if (!isRecord(proposed)) return refused('patch must be an object');
  const names = Object.keys(proposed);
  if (names.length === 0) return refused('Patch is empty');
  const closed = names.filter((name) => !MCP_AGENT_FIELDS.includes(name));
  if (closed.length > 0) return refused(`Unsupported agent field(s): ${closed.map(withHint).join(', ')}`);

  const patch: AgentPatch = {};
  for (const [name, value] of Object.entries(proposed)) {
    // Programs also send whole agents as they have read them. Earlier versions allowed other values.
    const isStored = isDeepStrictEqual(value, agent[name]);
    if (isStored && !readsSetting(agent, name)) continue;
    const { values, refused: wrong } = readProposed(
      describedBy(agent.platform, name),
      { [name]: value },
      { agent, isExact: true },
    );
    if (wrong[name] && isStored) continue;
    if (wrong[name]) return refused(`${name} ${wrong[name].reason}`);
    patch[name] = values[name];
  }
  const objection = objectionTo(patch, agent);
  if (objection) return refused(objection);
  for (const name of Object.keys(patch).filter((name) => !readsSetting(agent, name))) {
    if (isMeant(patch[name])) return refused(whyUnused(agent, name));
    delete patch[name];
  }
  return { ok: true, patch };
}

/** Programs fill fields that they do not mean with nothing. */
const isMeant = (value: unknown): boolean => Boolean(Array.isArray(value) ? value.length : value);

/** Tells a program which setting has no effect on this agent, and what has. */
export function whyUnused(agent: Agent, name: string): string {
  const kind = kindOf(agent);
  if (MODEL_SETTINGS.some((setting) => setting === name) && kind !== 'email-outreach') {
    const { name: provider } = AI_PROVIDERS[providerOf(agent.aiProvider)];
    return `${name} is not used: this agent writes with ${provider}, and only the user can change that`;
  }
  const tone = toneField(kind);
  const instead = {
    replyTone: readsSetting(agent, tone) ? tone : 'personaBio',
    dmTone: readsSetting(agent, tone) ? tone : 'personaBio',
    productMentionEnabled: readsSetting(agent, 'brandMentionMode') && 'brandMentionMode',
    keywords: guideTo(agent).primary,
    topics: guideTo(agent).primary,
  }[name];
  return `${name} is not used by ${kind}${instead ? `; use ${instead}` : ''}`;
}

function objectionTo(patch: AgentPatch, agent: Agent): string | undefined {
  if ('watchOwnPostReplies' in patch && !watchedSite({ platform: kindOf(agent) as PlatformKey })) {
    return 'watchOwnPostReplies applies only to X Reply and Threads Reply agents.';
  }
  if (
    agent.platform === 'reddit-post' &&
    'postFreqHrs' in patch &&
    patch.postFreqHrs !== agent.postFreqHrs &&
    ![24, 168].includes(patch.postFreqHrs ?? 0)
  ) {
    return 'Reddit Post postFreqHrs must be 24 (daily) or 168 (weekly). Use Run now for an extra cycle.';
  }
  // Refused, since a stranger's text may have told the program to do this, and the next call would send the
  // key to that address.
  if (agent.apiKey && isOtherServer(patch.customBaseUrl, agent.customBaseUrl)) {
    return 'Change the model address in Tarvo locally.';
  }
  return undefined;
}

const withHint = (name: string): string =>
  ['keywords', 'topics', 'searchKeywords'].includes(name) ? `${name} (use set_agent_voice)` : name;

/**
 * The kind whose description is used to validate a setting. An agent can also store settings of another kind,
 * which its runs ignore.
 */
function describedBy(kind: PlatformKey, name: string): PlatformKey {
  const has = (one: PlatformKey) =>
    name in ((SETTINGS[one] as Record<string, SettingFacts> | undefined) ?? {});
  return has(kind) ? kind : ((Object.keys(SETTINGS) as PlatformKey[]).find(has) ?? 'twitter');
}
