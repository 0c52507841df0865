// Converts the model's proposal into settings of the agent, as far as possible.

import {
  type AgentConfigDraft,
  type OnboardingConfig,
  PROPOSED_TONES,
  platformFacts,
  readProposed,
  SETTINGS,
  type SettingFacts,
  type SkillKey,
} from '../../../shared/shared.ts';
import type { SettingName } from '../answers.ts';

const DESCRIPTION = ['personaName', 'personaBio', 'productDesc', 'generatedPersona'] as const;

/** The settings that the model may choose. */
const PROPOSED: readonly SettingName[] = [
  'topics',
  'keywords',
  'hashtags',
  'subreddits',
  'useGlobalSearch',
  'facebookGroups',
  'includeReels',
  'twitterPremium',
  'linkedinPremium',
  'instagramSeedProfiles',
  'perSubredditPerDay',
  'repliesPerSubredditPerDay',
  'replyTone',
  'agentGoal',
  'brandMentionMode',
  'reviewDraftCap',
  'githubEnabled',
  'githubSource',
  'githubRepoPath',
  'githubRepoUrl',
  'webResearchEnabled',
  'researchGoal',
  'safeSearch',
  'includeResearchUrl',
  'productUrl',
  'linkedinDiscoverySources',
  'icpDescription',
  'dmKeywords',
  'postUrls',
  'threadUrls',
  'linkMode',
  'messageGoal',
  'dmTone',
  'dmSignature',
  'dmExample',
  'dailyProspectGoal',
  'inspirationUrls',
  'visionEnabled',
] as SettingName[];

/** The number of hours between two runs. */
export const HOURS = [1, 2, 4, 5, 24];

/**
 * For each text, the proposal comes first, then what the agent already has, then what the site
 * says. Texts that are empty in all three are left out, so change does not touch them.
 */
export function describedBy(draft: AgentConfigDraft, agent: OnboardingConfig): Partial<OnboardingConfig> {
  const { title = '', description = '', bodyText = '' } = agent.scrapedSite ?? {};
  // Without a description, the first 280 characters of the page's text have to do.
  const about = description || bodyText.slice(0, 280);
  // The title is cut at the first separator between spaces: "Acme | Tools for teams" gives "Acme",
  // while "Well-known" stays whole because its hyphen has no spaces around it.
  const known = { personaName: title.split(/\s[|·–—-]\s/)[0].trim(), personaBio: about, productDesc: about };
  const given = DESCRIPTION.map((name) => [name, textOf(draft[name]) || agent[name]]);
  // Empty texts are removed before merging, as they would otherwise overwrite those from the site.
  return withoutEmptyTexts({ ...known, ...withoutEmptyTexts(Object.fromEntries(given)) });
}

/** The name is applied separately: agents of the same company each have their own. */
export function namedBy({ personaName }: AgentConfigDraft): Partial<OnboardingConfig> {
  // Without a proposed name the result is an empty object, so the company's name stays in
  // takeDraft.
  return withoutEmptyTexts({ personaName: textOf(personaName) });
}

const withoutEmptyTexts = (texts: object) =>
  Object.fromEntries(Object.entries(texts).filter(([, text]) => text));

/**
 * Selects what the skill knows, lets readProposed check it, and then adjusts the result. Only
 * settings that should change are returned.
 */
export function settingsOf(
  draft: AgentConfigDraft,
  agent: OnboardingConfig,
  skill: SkillKey,
): Partial<OnboardingConfig> {
  const known: Partial<Record<string, SettingFacts>> = SETTINGS[skill];
  const facts = platformFacts(skill);
  const account = facts?.account?.setting;
  // The setting for the account differs by platform, so it is added to the fixed list. Settings
  // that this skill lacks or the model left out are dropped.
  const wanted = [...PROPOSED, account].filter((name) => name && known[name] && draft[name] !== undefined);
  const proposed = Object.fromEntries(wanted.map((name) => [name, draft[name as SettingName]]));
  const { approvalMode } = draft;
  const { values, refused } = readProposed(skill, { ...proposed, approvalMode }, { agent });
  const changes: OnboardingConfig = {};
  for (const [name, value] of Object.entries(values)) {
    // The model also fills in fields without an answer. For settings with cards, only values of a card are
    // accepted.
    const own = known[name]?.ask?.cards;
    // The review offers the proposed tones in addition to the skill's own, so they are accepted
    // here as well.
    const cards = name === 'replyTone' && own ? [...PROPOSED_TONES, ...own] : own;
    // The proposed value is compared in lower case, and the card's spelling is stored. A value
    // without a card becomes undefined and is skipped below. Lists are not compared with the
    // cards.
    const taken =
      cards && !Array.isArray(value)
        ? cards.find((card) => card.value === String(value).toLowerCase())?.value
        : value;
    // Empty texts and lists are skipped, so they cannot erase what the agent already has.
    if (taken !== undefined && taken !== '' && !isNone(taken)) changes[name] = taken;
  }
  // A refused number is replaced by the nearest allowed one, but only if it was above zero. For
  // "0" or "many", the setting stays as it is.
  for (const [name, { nearest }] of Object.entries(refused)) {
    const isNumber = Number.parseFloat(textOf(draft[name as SettingName])) > 0;
    if (nearest && isNumber) changes[name] = nearest;
  }
  const writesToPeople = facts?.purpose === 'message';
  const site = agent.scrapedSite?.url;
  // The site that was read serves as the product URL only if neither the proposal nor the agent
  // has one.
  if (writesToPeople && !changes.productUrl && !agent.productUrl && site) changes.productUrl = site;
  if (changes.githubSource === undefined && changes.githubRepoUrl) changes.githubSource = 'remote';

  const hours = Number(draft.postFreqHrs);
  // "4" is accepted as 4. Something like 3, or no value at all, leaves the frequency unchanged.
  if (HOURS.includes(hours)) changes.postFreqHrs = hours;
  // Overrides whatever the model proposed.
  if (facts?.reviewOnly) changes.approvalMode = 'manual';
  // Only the user can choose that nobody reads the texts first, so this leaves the choice open.
  else if (changes.approvalMode === 'auto') changes.approvalMode = '';
  return changes;
}

const isNone = (value: unknown) => Array.isArray(value) && value.length === 0;

/**
 * Anything but a string or number becomes an empty text, which the callers treat as missing.
 */
const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
