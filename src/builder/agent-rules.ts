// The rules that every agent configuration must pass before it is used or stored, whether it comes from a
// model, another program or the setup pages. Pure functions that never throw.

import { isLoopback } from '../platform/platform.ts';
import {
  type Agent,
  type AgentConfigDraft,
  type AgentPatch,
  clampInt,
  instagramHandle,
  isNotGiven,
  MAX_MESSAGES_A_DAY,
  normalizeBaseUrl,
  normalizeInstagramDiscoveryTerms,
  type OnboardingConfig,
  type PlatformKey,
  platformChannel,
  platformFacts,
} from '../shared/shared.ts';

const shortText = (entry: unknown): string =>
  String(entry ?? '')
    .trim()
    .replace(/\s+/g, ' ')
    .slice(0, 160);

function normalizeStringList(value: unknown, { clean = shortText, max = 20 } = {}): string[] {
  const texts = Array.isArray(value) ? value.map(clean).filter(Boolean) : [];
  return [...new Set(texts)].slice(0, max);
}

/** A copy of an object; null for any other value. */
function copyOf<T extends object>(value: unknown): T | null {
  return value && typeof value === 'object' && !Array.isArray(value) ? ({ ...value } as T) : null;
}

const seedProfiles = (value: unknown, own: string) =>
  normalizeStringList(value, { clean: instagramHandle, max: 30 }).filter((handle) => handle !== own);

/** Reads an agent that a model proposes. The platform chosen by the user overrides the model's. */
export function normalizeBuilderDraft(
  proposed: unknown,
  requested?: PlatformKey | string | null,
): AgentConfigDraft | null {
  const draft = copyOf<AgentConfigDraft>(proposed);
  if (!draft) return null;
  if (requested) draft.platform = requested as PlatformKey;
  const { platform } = draft;
  if (platformFacts(platform)?.reviewOnly) {
    draft.approvalMode = 'manual';
    draft.reviewDraftCap = clampInt(draft.reviewDraftCap, 10, 1, 50);
  }
  if (platform === 'reddit-post') {
    draft.redditPostDraftsPerRun = 2;
    draft.redditPostCooldownDays = 7;
    draft.inspirationUrls = normalizeStringList(draft.inspirationUrls);
  }
  if (platform === 'instagram-dm') {
    const handle = instagramHandle(draft.instagramHandle);
    draft.instagramHandle = handle;
    draft.productUrl = String(draft.productUrl ?? '').trim();
    draft.dailyProspectGoal = clampInt(draft.dailyProspectGoal, 10, 1, MAX_MESSAGES_A_DAY);
    draft.prospectsPerCycle = clampInt(draft.prospectsPerCycle, 2, 1, 8);
    draft.dmKeywords = normalizeStringList(draft.dmKeywords, { max: 10 });
    if ('instagramDiscoveryTerms' in draft) {
      draft.instagramDiscoveryTerms = normalizeInstagramDiscoveryTerms(draft.instagramDiscoveryTerms);
    }
    draft.instagramSeedProfiles = seedProfiles(draft.instagramSeedProfiles, handle);
    draft.visionEnabled = draft.visionEnabled !== false;
  }
  return draft;
}

/** Settings that the user cannot change, for agents that always ask first. */
const FIXED: Partial<Record<PlatformKey, (keyof Agent)[]>> = {
  'reddit-post': [
    'platform',
    'approvalMode',
    'postFreqHrs',
    'redditPostDraftsPerRun',
    'redditPostCooldownDays',
  ],
  'instagram-dm': ['platform', 'approvalMode'],
};

/**
 * Settings that are changed by the set-up pages or the requests for schedules, or are derived from others.
 */
const DECIDED_ELSEWHERE: ReadonlySet<string> = new Set([
  'id',
  'platform',
  'isDraft',
  'onboardingComplete',
  'isOutreachProfile',
  'aiProvider',
  'apiKey',
  'generatedPersona',
  'topics',
  'keywords',
  'automationSchedule',
  'automationRevision',
  'schedulerOn',
  'nextRunAt',
  'githubSince',
  // These two are set together with the companion agent (see `companions/x-reply.ts`).
  'engageBeforeMessaging',
  'linkedTwitterReplyAgentId',
] satisfies (keyof Agent)[]);

export const isDecidedElsewhere = (name: string): boolean => DECIDED_ELSEWHERE.has(name);

/**
 * The voice of an agent is derived from its settings. Only that of a business profile is written by the user.
 */
export const mayPatch = ({ platform }: Agent, name: string): boolean =>
  !isDecidedElsewhere(name) || (platform === 'email-outreach' && name === 'generatedPersona');

/** Changes to a stored agent, without those that its kind does not take, and without those that say nothing. */
export function normalizeAgentChatPatch(agent: Agent, proposed: unknown): AgentPatch | null {
  const patch = copyOf<AgentPatch>(proposed);
  if (!patch) return null;
  for (const [name, value] of Object.entries(patch)) {
    if (isNotGiven(agent.platform, name, value)) delete patch[name];
  }
  for (const name of FIXED[agent.platform] ?? []) delete patch[name];
  if (agent.platform === 'reddit-post' && 'inspirationUrls' in patch) {
    patch.inspirationUrls = normalizeStringList(patch.inspirationUrls);
  }
  return agent.platform === 'instagram-dm' ? instagramPatch(agent, patch) : patch;
}

/** Removes the interval that was remembered before a rest, since it would later replace a new one. */
export const NO_EARLIER_INTERVAL: Partial<Agent> = {
  preRateLimitFreqHrs: undefined,
  preRateLimitFreqMinutes: undefined,
};

/** The names of the settings in a patch that the agent takes. */
export const patchedNames = (agent: Agent, patch: AgentPatch): string[] =>
  Object.keys(normalizeAgentChatPatch(agent, patch) ?? {}).filter(
    (name) => name in patch && mayPatch(agent, name),
  );

/**
 * Whether the model's key would be sent to a new server: neither the current one, nor the provider's own, nor
 * this computer.
 */
export function isOtherServer(typed: string | undefined, stored: string | undefined): boolean {
  if (!typed) return false;
  const address = URL.parse(normalizeBaseUrl(typed));
  if (!address || !/^https?:$/.test(address.protocol)) return true;
  return !isLoopback(address.hostname) && address.origin !== URL.parse(normalizeBaseUrl(stored))?.origin;
}

function instagramPatch(agent: Agent, patch: AgentPatch): AgentPatch {
  const change = <Name extends keyof AgentPatch>(
    name: Name,
    normalize: (value: unknown) => AgentPatch[Name],
  ) => {
    if (name in patch) patch[name] = normalize(patch[name]);
  };
  change('instagramHandle', instagramHandle);
  change('dailyProspectGoal', (value) => clampInt(value, 10, 1, MAX_MESSAGES_A_DAY));
  change('prospectsPerCycle', (value) => clampInt(value, 2, 1, 8));
  change('reviewDraftCap', (value) => clampInt(value, 10, 1, 50));
  change('dmKeywords', (value) => normalizeStringList(value, { max: 10 }));
  if (patch.dmKeywords && !('instagramDiscoveryTerms' in patch) && hasOwnTerms(agent)) {
    // Otherwise the agent's older search terms would override the keywords that the user sees.
    patch.instagramDiscoveryTerms = [...patch.dmKeywords];
  }
  change('instagramDiscoveryTerms', normalizeInstagramDiscoveryTerms);
  const own = patch.instagramHandle ?? instagramHandle(agent.instagramHandle);
  change('instagramSeedProfiles', (value) => seedProfiles(value, own));
  change('visionEnabled', (value) => value !== false);
  return patch;
}

const hasOwnTerms = ({ instagramDiscoveryTerms }: Pick<Agent, 'instagramDiscoveryTerms'>) =>
  normalizeInstagramDiscoveryTerms(instagramDiscoveryTerms).length > 0;

/** Facts about one site's login, which say nothing about another site. */
const OF_A_LOGIN = [
  'loggedIn',
  'loginCheckedAt',
  'loginStatusSource',
  'lastLoggedInAt',
  'confirmedAccount',
] as const;

/**
 * The stored agent with the changes from a page, whose own copy may be outdated: only the fields that the
 * page sends are changed, so that changes from elsewhere are kept.
 */
export function mergeOnboardingAgent(
  existing: Partial<Agent> | null | undefined,
  payload: OnboardingConfig,
  forced: Partial<Agent> = {},
): Agent {
  const {
    agentId: _,
    _voiceBefore: __,
    _changedFields: changed,
    ...sent
  } = copyOf<OnboardingConfig>(payload) ?? {};
  const patch = Array.isArray(changed)
    ? Object.fromEntries(Object.entries(sent).filter(([name]) => name !== 'id' && changed.includes(name)))
    : sent;
  const merged = { ...existing, ...patch, ...forced } as Agent;
  if (existing?.platform && platformChannel(existing.platform) !== platformChannel(merged.platform)) {
    for (const name of OF_A_LOGIN) delete merged[name];
  }
  const isShadowed =
    merged.platform === 'instagram-dm' && 'dmKeywords' in patch && !('instagramDiscoveryTerms' in patch);
  if (isShadowed && hasOwnTerms(existing ?? {})) {
    merged.instagramDiscoveryTerms = normalizeInstagramDiscoveryTerms(merged.dmKeywords);
  }
  return merged;
}
