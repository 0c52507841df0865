// What the model proposed becomes the agent's settings. Models write numbers as words, lists as sentences and
// settings of other kinds: what can be understood is taken, and nothing else.

import {
  type Agent,
  type AgentConfigDraft,
  type OnboardingConfig,
  platformFacts,
  SETTINGS,
  type SettingFacts,
  type SkillKey,
  webAddress,
  withoutEmpty,
} from '../../../shared/shared.ts';
import type { SettingName } from '../answers.ts';

const DESCRIPTION = ['personaName', 'personaBio', 'productDesc', 'generatedPersona'] as const;

/** Nothing else is the model's to decide. */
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

const HOURS = [1, 2, 4, 5, 24];
const MOST_ENTRIES = 30;

export function describedBy(draft: AgentConfigDraft, agent: OnboardingConfig): Partial<OnboardingConfig> {
  const { title = '', description = '', bodyText = '' } = agent.scrapedSite ?? {};
  const about = description || bodyText.slice(0, 280);
  const known = { personaName: title.split(/\s[|·–—-]\s/)[0].trim(), personaBio: about, productDesc: about };
  const given = DESCRIPTION.map((name) => [name, textOf(draft[name]) || agent[name]]);
  return withoutEmptyTexts({ ...known, ...withoutEmptyTexts(Object.fromEntries(given)) });
}

const withoutEmptyTexts = (texts: object) =>
  Object.fromEntries(Object.entries(texts).filter(([, text]) => text));

export function settingsOf(
  draft: AgentConfigDraft,
  agent: OnboardingConfig,
  skill: SkillKey,
): Partial<OnboardingConfig> {
  const known: Partial<Record<string, SettingFacts>> = SETTINGS[skill];
  const facts = platformFacts(skill);
  const changes: Record<string, unknown> = {};
  for (const name of PROPOSED) {
    const value = known[name] && understood(known[name], draft[name], agent);
    if (value !== undefined) changes[name] = value;
  }
  const account = facts?.account?.setting;
  const handle = account && handleOf(draft[account], account);
  if (account && handle) changes[account] = known[account]?.clean?.(handle) || handle;
  if ('productUrl' in changes) {
    const address = webAddress(changes.productUrl);
    if (address) changes.productUrl = address;
    else delete changes.productUrl;
  }
  const writesToPeople = facts?.purpose === 'message';
  const site = agent.scrapedSite?.url;
  if (writesToPeople && !changes.productUrl && !agent.productUrl && site) changes.productUrl = site;
  if (changes.githubSource === undefined && changes.githubRepoUrl) changes.githubSource = 'remote';

  const hours = Number(draft.postFreqHrs);
  if (HOURS.includes(hours)) changes.postFreqHrs = hours;
  const mode = textOf(draft.approvalMode).toLowerCase();
  if (facts?.reviewOnly) changes.approvalMode = 'manual';
  else if (mode === 'manual' || mode === 'auto') changes.approvalMode = mode;
  return changes as Partial<Agent>;
}

const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

/** The account's name, also out of the address of its profile. */
export function handleOf(value: unknown, setting?: string): string {
  const text = textOf(value);
  if (setting === 'facebookHandle') return text; // the name of a page
  const path = text.replace(/[?#].*$/, '').replace(/\/+$/, '');
  return path.slice(path.lastIndexOf('/') + 1).replace(/^@+/, '');
}

function understood({ kind, options, clean, ask }: SettingFacts, value: unknown, agent: OnboardingConfig) {
  const choices = ask?.cards?.map((card) => card.value) ?? options;
  const choose = (one: unknown) => {
    const text = textOf(one).toLowerCase();
    return choices?.find((choice) => choice === text);
  };
  switch (kind) {
    case 'flag':
      if (typeof value === 'boolean') return value;
      return /^(true|yes)$/i.test(textOf(value)) || (/^(false|no)$/i.test(textOf(value)) ? false : undefined);
    case 'number': {
      const number = Number.parseInt(textOf(value), 10);
      const [least, most] = ask?.range ?? [1, Infinity];
      return number > 0 ? Math.min(Math.max(number, least), most) : undefined;
    }
    case 'choice':
      return choose(value);
    case 'text':
      return choices ? choose(value) : textOf(value) || undefined;
    default: {
      const given = typeof value === 'string' ? value.split(/[\n,]/) : value;
      if (!Array.isArray(given)) return undefined;
      const entries = withoutEmpty(given.map(textOf)).slice(0, MOST_ENTRIES);
      const cleaned = withoutEmpty(choices ? entries.map(choose) : entries.map(clean ?? String));
      const tidied = ask?.tidy?.(cleaned, agent) ?? cleaned;
      return tidied.length > 0 ? [...new Set(tidied)] : undefined;
    }
  }
}
