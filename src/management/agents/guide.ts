// Descriptions of each kind of agent for programs: its purpose, and the setting that decides what it looks
// for or writes about.

import {
  type Agent,
  type AgentSettings,
  type PlatformKey,
  platformFacts,
  readsSetting,
  SETTINGS,
  type SettingFacts,
  valueFor,
} from '../../shared/shared.ts';

/**
 * buildEditContext hands these texts to programs unchanged, so a change in how approval or
 * publishing works must be reflected here too.
 */
export const PRODUCT_GUIDE = {
  product:
    "Tarvo AI runs local social and outreach agents in the user's logged-in browser. Agents discover relevant people or conversations, draft content in the user's voice, and either publish automatically or wait for review according to their platform and approval mode.",
  safety:
    'Reading and editing are local. Approving a message or an e-mail never sends it: that is a separate explicit action. Approving a post, comment or reply plans it: it is published at scheduledAt, or without one at the next free time, which can be now. Approve such a draft only when the user wants it published.',
  configuration:
    'Generated ICP fields are suggestions and fallbacks. User-controlled targeting fields take precedence. The effective targeting block states what the agent will actually use.',
};

/**
 * searchTerms in effective.ts reads the agent under these names and expects a list of strings
 * there.
 */
export type SearchSetting = 'keywords' | 'topics' | 'dmKeywords' | 'hashtags' | 'localSearchQueries';

/**
 * `purpose` and `meaning` are text for programs, but `primary` also steers code: it decides which
 * stored list is reported as the search terms.
 */
interface Guide {
  purpose: string;
  /** The setting with the agent's search terms. */
  primary: SearchSetting;
  /**
   * Also serves as the definition of the primary field when edit-context.ts has no more specific
   * one.
   */
  meaning: string;
}

const TOPICS = 'Topics are subjects the agent should post about.';
/**
 * Shared by the current Reddit reply agent and its older kind, so that both are explained alike.
 */
const REDDIT_WORDS =
  'Keywords compile into Reddit searches and also gate candidate relevance. subreddits define where to search.';

/** Kinds from earlier versions, which no longer run but may still be stored. */
type OldKey = 'linkedin' | 'threads' | 'reddit';

/**
 * The key type makes the compiler demand an entry for each current kind and each old one. Changing
 * a `primary` here changes what effectiveTargeting reports. Two kinds can deviate from it there:
 * Reddit post agents without topics, and X DM agents without their own keywords.
 */
const PLATFORM_GUIDES: Record<PlatformKey | OldKey, Guide> = {
  twitter: {
    purpose: 'Creates original posts and finds X posts to reply to.',
    primary: 'keywords',
    meaning: 'Keywords are phrases searched in recent X posts. Topics separately control original posts.',
  },
  'twitter-post': { purpose: 'Creates original posts on X.', primary: 'topics', meaning: TOPICS },
  'twitter-reply': {
    purpose: 'Finds recent X posts and drafts or publishes replies.',
    primary: 'keywords',
    meaning: 'Keywords are phrases searched in recent X posts.',
  },
  'twitter-dm': {
    purpose: 'Finds X prospects, researches and scores them, then drafts DMs for review.',
    primary: 'dmKeywords',
    meaning:
      'DM keywords are phrases searched in recent tweets. They override generated ICP searchKeywords. ICP peopleSearchQueries remain separate bio-oriented People searches.',
  },
  instagram: {
    purpose:
      'Checks curated Instagram profiles for fresh relevant posts and uses hashtags to discover more people.',
    primary: 'hashtags',
    meaning:
      'Hashtags are single-word discovery tags. instagramSeedProfiles are manually prioritized accounts.',
  },
  'instagram-dm': {
    purpose:
      'Prioritizes recently engaged and curated Instagram profiles, then uses topic phrases for cold discovery, researches candidates, checks conversation state, and drafts DMs for review.',
    primary: 'dmKeywords',
    meaning:
      'Instagram discovery terms are human-readable topic phrases. An explicit instagramDiscoveryTerms list wins, then dmKeywords, then generated icpProfile.searchKeywords.',
  },
  facebook: {
    purpose: 'Finds public Facebook posts or prioritized group posts and comments on them.',
    primary: 'keywords',
    meaning: 'Keywords are multi-word Facebook post searches. facebookGroups are checked first.',
  },
  'linkedin-post': { purpose: 'Creates original LinkedIn posts.', primary: 'topics', meaning: TOPICS },
  'linkedin-comment': {
    purpose: 'Finds LinkedIn posts and comments on them.',
    primary: 'keywords',
    meaning: 'Keywords are topic phrases used to find LinkedIn posts.',
  },
  linkedin: { purpose: 'Creates original LinkedIn posts.', primary: 'topics', meaning: TOPICS },
  'linkedin-outreach': {
    purpose: 'Finds LinkedIn prospects and drafts direct messages or connection notes for review.',
    primary: 'keywords',
    meaning:
      'Keywords guide topic and post discovery. peopleSearchUrls are explicit LinkedIn People searches. Discovery rotates through topics, People search, and first-degree connections.',
  },
  threads: {
    purpose: 'Creates original Threads posts and finds posts to reply to.',
    primary: 'keywords',
    meaning: 'Keywords are phrases searched on Threads. Topics separately control original posts.',
  },
  'threads-post': { purpose: 'Creates original Threads posts.', primary: 'topics', meaning: TOPICS },
  'threads-reply': {
    purpose: 'Finds Threads posts and replies to them.',
    primary: 'keywords',
    meaning: 'Keywords are phrases searched on Threads.',
  },
  'reddit-reply': {
    purpose: 'Searches configured subreddits and replies to relevant comments.',
    primary: 'keywords',
    meaning: REDDIT_WORDS,
  },
  'reddit-post': {
    purpose: 'Researches configured subreddits and drafts founder posts for explicit review.',
    primary: 'topics',
    meaning: 'Subreddits define where to research and draft. Inspiration URLs influence structure only.',
  },
  reddit: {
    purpose: 'Searches configured subreddits and replies to relevant comments.',
    primary: 'keywords',
    meaning: REDDIT_WORDS,
  },
  'reddit-dm': {
    purpose: 'Finds Reddit participants in watched threads or subreddits and drafts DMs for review.',
    primary: 'keywords',
    meaning:
      'Keywords filter relevant posts inside watched subreddits. threadUrls directly identify threads to mine.',
  },
  'email-outreach': {
    purpose:
      'Defines the business identity and defaults used to research prospects and draft email sequences for review.',
    primary: 'localSearchQueries',
    meaning:
      'localSearchQueries are Google business searches. discoverySources selects research channels. icpDescription defines the audience.',
  },
  'github-twitter': {
    purpose: 'Creates X posts from a connected GitHub repository.',
    primary: 'topics',
    meaning: 'Topics steer how repository activity is turned into posts.',
  },
};

/**
 * Used for a stored kind that the table does not know, so that such an agent can still be
 * described instead of causing an error.
 */
const OF_LATER_VERSIONS: Guide = {
  purpose: 'Runs a configured Tarvo AI workflow.',
  primary: 'keywords',
  meaning: 'Platform search phrases.',
};

/**
 * A test on the name of a kind, as made by `among`.
 */
export type Kinds = (kind: string) => boolean;

/**
 * Compares whole names, not prefixes: among('reddit') accepts 'reddit' but not 'reddit-dm'.
 */
export const among =
  (...kinds: string[]): Kinds =>
  (kind) =>
    kinds.includes(kind);

/** The oldest agents have no kind. They are X agents. */
export const kindOf = ({ platform }: Pick<Agent, 'platform'>): string => platform || 'twitter';

/**
 * The cast admits that a stored kind may be absent from the table. Without it, the type would hide
 * the case that the fallback is there for.
 */
export const guideTo = (agent: Agent): Guide =>
  (PLATFORM_GUIDES as Record<string, Guide | undefined>)[kindOf(agent)] ?? OF_LATER_VERSIONS;

/**
 * False for a kind without platform facts, so such an agent gets replyTone and no audience.
 */
export const writesToPeople = (kind: string): boolean => platformFacts(kind)?.purpose === 'message';

/**
 * E-mail is tested first because it has a tone setting of its own, whether or not it also counts
 * as writing to people.
 */
export const toneField = (kind: string): 'replyTone' | 'dmTone' | 'emailTone' =>
  kind === 'email-outreach' ? 'emailTone' : writesToPeople(kind) ? 'dmTone' : 'replyTone';

/**
 * Kinds whose daily limit counts drafts instead of sent texts, since few of their drafts are sent on the same
 * day.
 */
const COUNT_DRAFTS = ['linkedin-outreach', 'email-outreach'];

/**
 * The draft-counting kinds are decided before the platform facts are asked. For the others the
 * first entry of `today` names the setting, and postLimitPerDay is used when there are no facts or
 * no entry, as for old kinds.
 */
export const dailyLimitField = (kind: string) =>
  COUNT_DRAFTS.includes(kind)
    ? 'dailyDraftGoal'
    : (platformFacts(kind)?.today[0]?.setting ?? 'postLimitPerDay');

/**
 * The order matters if a kind should have both: prospectsPerCycle wins. Undefined means that the
 * kind has no limit per run, which callers report as null.
 */
export const perCycleField = (kind: string) =>
  (['prospectsPerCycle', 'commentsPerCycle'] as const).find((name) => name in settingsOf(kind));

/** The value with which a run works: within the limits, or the default. Null when runs do not read the setting. */
export function valueInRun(agent: Agent, name: keyof AgentSettings): unknown {
  const kind = kindOf(agent);
  // The old kinds have no settings table of their own, so their facts come from the one below.
  // Without facts from either, the stored value is reported as it is.
  const facts = settingsOf(kind)[name] ?? OF_OLD_KINDS[kind]?.[name];
  if (!readsSetting(agent, name)) return null;
  // Zero and the empty string become null as well, so null does not prove that runs ignore the
  // setting.
  return (facts ? valueFor(facts, agent, name) : agent[name]) || null;
}

/**
 * Borrows the facts of the kinds that took over the same work. For reddit, the daily limit is
 * found under postLimitPerDay, the name dailyLimitField falls back to, but follows the facts of
 * commentLimitPerDay.
 */
const OF_OLD_KINDS: Partial<Record<string, Partial<Record<string, SettingFacts>>>> = {
  linkedin: SETTINGS['linkedin-post'],
  threads: SETTINGS['threads-post'],
  reddit: {
    replyTone: SETTINGS['reddit-reply'].replyTone,
    postLimitPerDay: SETTINGS['reddit-reply'].commentLimitPerDay,
  },
};

/**
 * The lookup is made only for kinds with platform facts, which is what justifies the cast. The
 * empty object lets perCycleField use `in` and valueInRun read a name without a check for
 * undefined.
 */
const settingsOf = (kind: string): Partial<Record<string, SettingFacts>> =>
  platformFacts(kind) ? SETTINGS[kind as PlatformKey] : {};
