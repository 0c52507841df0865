// Creates an agent from a program's description. The agent is complete but does nothing until the user has
// checked it.

import { randomBytes } from 'node:crypto';
import {
  type Agent,
  type AgentGoal,
  type BrandMentionMode,
  type DefaultAiSettings,
  given,
  LINKEDIN_DISCOVERY_SOURCES,
  type OnboardingConfig,
  type PlatformKey,
  platformFacts,
  REVIEW_ONLY_PLATFORMS,
  readsSetting,
  SETTINGS,
  type SettingFacts,
  type SKILLS,
  type SkillKey,
  subredditName,
  words,
} from '../../shared/shared.ts';
import type { Input } from '../route.ts';
import { among, type Kinds, writesToPeople } from './guide.ts';
import { atLeast, either, number, texts } from './input.ts';
import { MCP_AGENT_FIELDS, whyUnused } from './patch.ts';
import { assertUsed } from './semantic-fields.ts';

/** The kinds that programs can create: the same as in the set-up. */
const SOCIAL_PLATFORMS = words([
  'twitter-post twitter-reply twitter-dm instagram instagram-dm facebook linkedin-post linkedin-comment',
  'linkedin-outreach threads-post threads-reply reddit-post reddit-reply reddit-dm',
]) satisfies SkillKey[];
// Fails to compile when SKILLS has a key that is missing from the list above: the type becomes
// never, which true cannot satisfy. The satisfies on the list itself checks the other direction,
// that each name is a SkillKey.
true satisfies Exclude<keyof typeof SKILLS, (typeof SOCIAL_PLATFORMS)[number]> extends never ? true : never;

/**
 * Simple names and setting names side by side. validateAgentFieldScope refuses a name that is not
 * here before a value is read, so a new field must be added here as well as in the function that
 * reads it.
 */
const KNOWN_AGENT_FIELDS = new Set<string>(
  words([
    'platform personaName personaBio productDesc generatedPersona platformHandle twitterHandle instagramHandle',
    'linkedinHandle threadsHandle redditUsername facebookHandle topics searchTerms keywords communities subreddits',
    'threadUrls hashtags curatedProfiles instagramSeedProfiles audience icpDescription productUrl messageGoal tone',
    'replyTone dmTone signature dmSignature goodExample dmExample dailyLimit postLimitPerDay replyLimitPerDay',
    'commentLimitPerDay dailyProspectGoal perCycle commentsPerCycle prospectsPerCycle cadenceHours postFreqHrs',
    'reviewDraftCap minFitScore approvalMode agentGoal brandMentionMode mentionPhrase twitterPremium',
    'linkedinPremium useGlobalSearch linkMode discoverySources linkedinDiscoverySources peopleSearchQueries',
    'peopleSearchUrls postUrls inspirationUrls includeReels visionEnabled githubEnabled githubSource',
    'githubRepoPath githubRepoUrl webResearchEnabled researchGoal safeSearch includeResearchUrl',
  ]),
);

/**
 * Compares the part before the first hyphen, so on('reddit') holds for reddit-post, reddit-reply
 * and reddit-dm, and on('instagram') also for the plain kind without a hyphen.
 */
const on =
  (...sites: string[]): Kinds =>
  (kind) =>
    sites.includes(kind.split('-')[0]);
/**
 * Leaves out reddit-post, which reddit() configures and which has no GitHub or web research
 * settings. The list of the same name in semantic-fields.ts is longer.
 */
const writesPosts = among('twitter-post', 'linkedin-post', 'threads-post');

/** Settings that only a few kinds have. They are refused for others. */
const SCOPES: [fields: string, kinds: Kinds, whose: string][] = [
  ['twitterHandle twitterPremium', on('twitter'), 'Twitter agents'],
  ['instagramHandle hashtags curatedProfiles instagramSeedProfiles', on('instagram'), 'Instagram agents'],
  [
    'linkedinHandle linkedinPremium linkedinDiscoverySources peopleSearchUrls postUrls',
    on('linkedin'),
    'LinkedIn agents',
  ],
  ['threadsHandle', on('threads'), 'Threads agents'],
  [
    'redditUsername subreddits threadUrls inspirationUrls useGlobalSearch linkMode',
    on('reddit'),
    'Reddit agents',
  ],
  ['facebookHandle includeReels', on('facebook'), 'Facebook agents'],
  [
    'githubEnabled githubSource githubRepoPath githubRepoUrl webResearchEnabled researchGoal safeSearch includeResearchUrl',
    writesPosts,
    'original-post agents',
  ],
  [
    'audience icpDescription messageGoal dmTone dmSignature dmExample minFitScore dailyProspectGoal prospectsPerCycle peopleSearchQueries',
    writesToPeople,
    'outreach agents',
  ],
  ['productUrl', (kind) => writesToPeople(kind) || kind === 'reddit-post', 'outreach and Reddit Post agents'],
  ['communities', on('facebook', 'reddit'), 'Facebook and Reddit agents'],
  ['discoverySources', among('linkedin-outreach'), 'LinkedIn outreach'],
  ['peopleSearchQueries', among('twitter-dm'), 'Twitter DM'],
];

/** Taken for every new agent, under this name or for another setting. */
const OF_ANY_KIND = ['approvalMode', 'reviewDraftCap', 'discoverySources', 'dailyProspectGoal'];

/** Stored with every new agent. So programs send them back with copies of agents that do not read them. */
const PRESETS = {
  agentGoal: 'build-authority',
  brandMentionMode: 'relevant',
} as const satisfies OnboardingConfig;

/**
 * Milliseconds plus six hexadecimal digits from three random bytes, so that agents created in the
 * same millisecond still get different ids. As a default parameter it runs anew for each call
 * without an id.
 */
const newAgentId = (): string => `agent-${Date.now()}-${randomBytes(3).toString('hex')}`;

/** Throws a message about anything invalid. */
export function buildAgentConfig(
  input: Input,
  defaults: DefaultAiSettings = {},
  id = newAgentId(),
): OnboardingConfig {
  const platform = SOCIAL_PLATFORMS.find((key) => key === input.platform);
  if (!platform) throw new Error(`platform must be one of: ${SOCIAL_PLATFORMS.join(', ')}`);
  // Comes before the fields are read, so a program that sends a setting of another kind hears
  // about that first, and not about a value that would be ignored anyway.
  validateAgentFieldScope(input, platform);
  const common = commonConfig(input, platform, defaults, id);
  // Read for each kind, but handed to post() alone.
  const topics = given.list(input.topics, 'topics', { max: 20 });
  const terms = given.list(either(input, 'searchTerms', 'keywords'), 'searchTerms');
  // Later parts win over earlier ones. A reddit-post agent without a cadence gets postFreqHrs 4
  // from commonConfig and then 24 from reddit(), so the order of the spreads matters. A condition
  // that is false spreads nothing.
  const config = {
    ...common,
    ...account(input, platform),
    ...(writesPosts(platform) && post(input, topics)),
    ...(among('twitter-reply', 'linkedin-comment', 'threads-reply')(platform) &&
      answer(input, platform, terms)),
    ...(platform === 'instagram' && instagram(input)),
    ...(platform === 'facebook' && facebook(input, terms)),
    ...(among('reddit-reply', 'reddit-post')(platform) && reddit(input, platform, terms)),
    ...(writesToPeople(platform) && outreach(input, platform)),
  };
  // Removes settings that are undefined, for example from the defaults. False, 0 and empty text
  // are values and stay.
  return Object.fromEntries(Object.entries(config).filter(([, value]) => value !== undefined));
}

/**
 * Checks in four steps and throws at the first failure: unknown names, settings of other sites or
 * purposes, simple names without a meaning for this kind, and settings that this kind does not
 * read. An unknown name is refused even when its value is empty; the later steps look only at
 * values that are set.
 */
function validateAgentFieldScope(input: Input, platform: PlatformKey): void {
  const unknown = Object.keys(input).find((name) => !KNOWN_AGENT_FIELDS.has(name));
  if (unknown) {
    // Names that the scopes deny to this platform are left out of the message, so the program is
    // not led to a field that would be refused next.
    const others = new Set(SCOPES.flatMap(([fields, kinds]) => (kinds(platform) ? [] : words([fields]))));
    const known = [...KNOWN_AGENT_FIELDS].filter((name) => !others.has(name));
    throw new Error(`Unknown agent configuration field: ${unknown}. Known are ${known.join(', ')}.`);
  }
  // A name in two rows must pass both. peopleSearchQueries is listed for outreach agents and again
  // for Twitter DM, so a reddit-dm agent passes the first row and is refused by the second.
  for (const [fields, kinds, whose] of SCOPES) {
    const misplaced = !kinds(platform) && fields.split(' ').find((name) => isSet(input[name]));
    if (misplaced) throw new Error(`${misplaced} only applies to ${whose}`);
  }
  // The agent does not exist yet. The checks below get an object with nothing but the platform, so
  // whatever else they read from it is undefined.
  const agent = { platform } as Agent;
  // A preset value is not held against a kind that ignores it: agentGoal 'build-authority' is
  // dropped here, while 'community' goes on to the checks.
  const wanted = Object.keys(input).filter(
    (name) => isSet(input[name]) && !OF_ANY_KIND.includes(name) && input[name] !== (PRESETS as Input)[name],
  );
  // These two know the simple names, such as tone and dailyLimit, which the check by readsSetting
  // below skips because they are not in MCP_AGENT_FIELDS.
  assertUsed('style', agent, wanted);
  assertUsed('limits', agent, wanted);
  const unused = wanted.find((name) => MCP_AGENT_FIELDS.includes(name) && !readsSetting(agent, name));
  if (unused) throw new Error(whyUnused(agent, unused));
}

/**
 * Whether a program means a value. Blank text, empty lists, false, null and objects do not count,
 * so a Reddit agent may be sent hashtags as an empty list or twitterPremium as false. Zero does
 * count, as any number does.
 */
function isSet(value: unknown): boolean {
  if (Array.isArray(value)) return value.length > 0;
  return typeof value === 'string' ? value.trim() !== '' : value === true || typeof value === 'number';
}

/**
 * `label` names the whole list and `what` a single entry in messages. Each entry goes through
 * given.url with the sites it may belong to.
 */
const links = (value: unknown, label: string, what: string, sites: string[], max = 30) =>
  given.list(value, label, { max, clean: (entry) => given.url(entry, { label: what, sites }) });

/**
 * Falls back to the first option without an error, so the order of the options decides the
 * default. A missing or misspelt agentGoal becomes 'build-authority'.
 */
const oneOf = <Option extends string>(value: unknown, ...options: Option[]): Option =>
  options.find((option) => option === value) ?? options[0];

/**
 * The settings that each kind gets. The provider and its key come from the defaults alone; the
 * request cannot name them, since they are not known fields. Approval is automatic only if the
 * request says exactly 'auto' and the platform is not review-only.
 */
function commonConfig(
  input: Input,
  platform: PlatformKey,
  defaults: DefaultAiSettings,
  agentId: string,
): OnboardingConfig {
  const personaName = texts(input.personaName, 'personaName', 120);
  // Kept in a variable because it also serves as generatedPersona when the request has none.
  const personaBio = texts(input.personaBio, 'personaBio', 2_000, 20);
  // The defaults come first so that the values below replace them. Moved to the end, they could
  // switch on the scheduler or replace the agent's id.
  return {
    ...defaults,
    agentId,
    platform,
    personaName,
    personaBio,
    productDesc: texts(input.productDesc, 'productDesc', 3_000, 20),
    generatedPersona: given.text(input.generatedPersona, 6_000) || personaBio,
    agentGoal: oneOf<AgentGoal>(
      input.agentGoal,
      PRESETS.agentGoal,
      'drive-traffic',
      'share-updates',
      'community',
    ),
    brandMentionMode: oneOf<BrandMentionMode>(
      input.brandMentionMode,
      PRESETS.brandMentionMode,
      'off',
      'aggressive',
    ),
    mentionPhrase: given.text(input.mentionPhrase, 500),
    postFreqHrs: number(input, 'cadenceHours', 'postFreqHrs', 4, { min: 0.25, max: 168, isFractional: true }),
    approvalMode: !REVIEW_ONLY_PLATFORMS.has(platform) && input.approvalMode === 'auto' ? 'auto' : 'manual',
    reviewDraftCap: number(input, 'reviewDraftCap', 'reviewDraftCap', 10, { max: 50 }),
    schedulerOn: false,
    onboardingComplete: true,
    isDraft: false,
    aiProvider: defaults.aiProvider || 'tarvo-ai',
    apiKey: defaults.apiKey || '',
  };
}

/** The form of account names, for sites where it is stricter than what their addresses allow. */
const FORMS: Partial<Record<string, RegExp>> = {
  instagram: /^[\w.]{1,30}$/,
  reddit: /^[\w-]{1,20}$/,
  // The name as it stands on the profile will do.
  linkedin: /^(?!([\w-]+\.)*linkedin\.com$)[\p{L}\p{M}\p{N}_.'’ -]{1,100}$/u,
};
/**
 * For sites without an entry above, such as Twitter and Threads. It allows no spaces, so a display
 * name is refused there.
 */
const FORM = /^[\w.-]{1,100}$/;

/**
 * Brings an account name into the form in which it is stored and compared, or throws. The site's
 * own clean function runs first, if its setting has one; then the case is changed, and the result
 * is tested.
 */
function handle(kind: PlatformKey, typed: unknown): string {
  const { setting = 'personaName' } = platformFacts(kind)?.account ?? {};
  const { clean = String } = (SETTINGS[kind] as Partial<Record<string, SettingFacts>>)[setting] ?? {};
  const written = clean(given.text(typed, 300));
  // A name with a space is a display name, which only the LinkedIn form accepts, and keeps its
  // capitals. Others are lowered, so 'My.Page' and 'my.page' are the same account.
  const name = /\s/.test(written) ? written : written.toLowerCase();
  // The forms are keyed by site, so linkedin-outreach is tested with the one for linkedin.
  if ((FORMS[kind.split('-')[0]] ?? FORM).test(name)) return name;
  throw new Error(`A valid ${kind} account handle is required`);
}

/**
 * Facebook leaves early because its account is free text that handle() does not test. For the
 * other sites an invalid name ends the creation.
 */
function account(input: Input, platform: SkillKey): OnboardingConfig {
  if (platform === 'facebook') {
    return { facebookHandle: given.text(either(input, 'facebookHandle', 'platformHandle'), 200) };
  }
  // Serves twice: as the field to read, ahead of platformHandle, and as the key under which the
  // name is stored.
  const setting = platformFacts(platform)?.account?.setting ?? '';
  return {
    [setting]: handle(platform, either(input, setting, 'platformHandle')),
    ...(on('twitter')(platform) && { twitterPremium: given.bool(input.twitterPremium) }),
    ...(on('linkedin')(platform) && { linkedinPremium: given.bool(input.linkedinPremium) }),
  };
}

function post(input: Input, topics: string[]): OnboardingConfig {
  // safeSearch and includeResearchUrl stay on unless the request says exactly false, so leaving
  // them out keeps them on.
  return {
    topics: atLeast(topics, 1, 'topics'),
    postLimitPerDay: number(input, 'dailyLimit', 'postLimitPerDay', 6),
    githubEnabled: given.bool(input.githubEnabled),
    githubSource: oneOf(input.githubSource, 'local', 'remote'),
    githubRepoPath: given.text(input.githubRepoPath),
    githubRepoUrl: given.url(input.githubRepoUrl, { label: 'githubRepoUrl', sites: ['github.com'] }),
    webResearchEnabled: given.bool(input.webResearchEnabled),
    researchGoal: given.text(input.researchGoal, 1_000),
    safeSearch: input.safeSearch !== false,
    includeResearchUrl: input.includeResearchUrl !== false,
  };
}

/**
 * either() passes over null and undefined only, so an empty tone results in 'helpful' even if
 * replyTone has text.
 */
const replyTone = (input: Input) => given.text(either(input, 'tone', 'replyTone'), 300) || 'helpful';

/**
 * The one dailyLimit of the request lands in a different setting by kind: commentLimitPerDay with
 * a fallback of 10 for LinkedIn, replyLimitPerDay with 30 for the two others.
 */
function answer(input: Input, platform: SkillKey, terms: string[]): OnboardingConfig {
  return {
    keywords: atLeast(terms, 1, 'searchTerms'),
    replyTone: replyTone(input),
    ...(platform === 'linkedin-comment'
      ? { commentLimitPerDay: number(input, 'dailyLimit', 'commentLimitPerDay', 10) }
      : { replyLimitPerDay: number(input, 'dailyLimit', 'replyLimitPerDay', 30) }),
    visionEnabled: given.bool(input.visionEnabled),
  };
}

/** Settings of agents that comment on Instagram and Facebook. */
const comments = (input: Input): OnboardingConfig => ({
  commentLimitPerDay: number(input, 'dailyLimit', 'commentLimitPerDay', 5),
  commentsPerCycle: number(input, 'perCycle', 'commentsPerCycle', 3, { max: 10 }),
  replyTone: replyTone(input),
  visionEnabled: input.visionEnabled !== false,
});

function instagram(input: Input): OnboardingConfig {
  // '#Street Art' becomes 'streetart': one leading hash sign goes, then the spaces, then the
  // capitals.
  const hashtag = (entry: string) =>
    given.text(entry, 100).replace(/^#/, '').replace(/\s+/g, '').toLowerCase();
  const hashtags = given.list(either(input, 'hashtags', 'searchTerms'), 'hashtags', { clean: hashtag });
  // The minimum of three is counted after cleaning, not on the list as sent.
  return {
    hashtags: atLeast(hashtags, 3, 'hashtags'),
    instagramSeedProfiles: watchedProfiles(input),
    ...comments(input),
  };
}

/** The profiles to watch, except the agent's own. */
function watchedProfiles(input: Input): string[] {
  // Goes through the same handle() as the entries, so that the comparison below finds the agent's
  // own profile whatever capitals were typed.
  const own = handle('instagram', either(input, 'instagramHandle', 'platformHandle'));
  // A blank entry stays empty here; handle() would throw for it and refuse the whole request.
  const clean = (entry: string) => entry.trim() && handle('instagram', entry);
  const named = either(input, 'curatedProfiles', 'instagramSeedProfiles');
  return given.list(named, 'curatedProfiles', { clean }).filter((name) => name !== own);
}

function facebook(input: Input, terms: string[]): OnboardingConfig {
  const named = either(input, 'communities', 'facebookGroups');
  const facebookGroups = links(named, 'communities', 'Facebook group URL', ['facebook.com']);
  // Either source is enough by itself, so neither list has a minimum of its own.
  if (terms.length + facebookGroups.length === 0) {
    throw new Error('Facebook agents need searchTerms or communities');
  }
  return {
    facebookGroups,
    keywords: terms,
    includeReels: given.bool(input.includeReels),
    ...comments(input),
  };
}

/**
 * redd.it is the domain of Reddit's short links.
 */
const REDDIT = ['reddit.com', 'redd.it'];

const subreddits = (input: Input): string[] =>
  given.list(either(input, 'communities', 'subreddits'), 'communities', {
    clean: (entry) => subredditName(given.text(entry, 100)),
  });

function reddit(input: Input, platform: SkillKey, terms: string[]): OnboardingConfig {
  // Only reply agents can search all of Reddit. For reddit-post the value is stored as false
  // whatever the request says.
  const useGlobalSearch = platform === 'reddit-reply' && input.useGlobalSearch === true;
  // With global search the minimum falls to 0 and communities may be left out; otherwise one is
  // needed.
  const both = {
    subreddits: atLeast(subreddits(input), useGlobalSearch ? 0 : 1, 'communities'),
    useGlobalSearch,
    keywords: terms,
    replyTone: replyTone(input),
    visionEnabled: given.bool(input.visionEnabled),
  };
  if (platform === 'reddit-reply') {
    return { ...both, commentLimitPerDay: number(input, 'dailyLimit', 'commentLimitPerDay', 5) };
  }
  // The cadence here replaces the one from commonConfig, with at least 1 hour instead of 0.25. The
  // drafts per run and the cooldown are fixed, and patch.ts keeps both closed to programs.
  return {
    ...both,
    productUrl: given.url(input.productUrl, { label: 'productUrl' }),
    inspirationUrls: links(input.inspirationUrls, 'inspirationUrls', 'Reddit inspiration URL', REDDIT, 20),
    redditPostDraftsPerRun: 2,
    redditPostCooldownDays: 7,
    postLimitPerDay: number(input, 'dailyLimit', 'postLimitPerDay', 2, { max: 10 }),
    postFreqHrs: number(input, 'cadenceHours', 'postFreqHrs', 24, { max: 168, isFractional: true }),
  };
}

/**
 * Shared by the kinds that write to people. It builds the common part first, then adds what
 * Instagram, Reddit or LinkedIn need.
 */
function outreach(input: Input, platform: SkillKey): OnboardingConfig {
  const terms = given.list(either(input, 'searchTerms', 'dmKeywords', 'keywords'), 'searchTerms');
  const communities = subreddits(input);
  const threadUrls = links(input.threadUrls, 'threadUrls', 'Reddit thread URL', REDDIT);
  // Reddit DM agents can find people through communities or threads, so search terms are optional
  // for them. Other kinds have nothing else that is required here, so they need at least one term.
  if (platform !== 'reddit-dm') atLeast(terms, 1, 'searchTerms');
  else if (communities.length + threadUrls.length === 0) {
    throw new Error('Reddit DM agents need communities or threadUrls');
  }
  const productUrl = given.url(input.productUrl, { label: 'productUrl', isRequired: true });
  const icpDescription = texts(either(input, 'audience', 'icpDescription'), 'audience', 3_000, 20);
  // The same terms are stored under keywords for these two kinds and under dmKeywords for others,
  // such as twitter-dm.
  const searchesKeywords = platform === 'reddit-dm' || platform === 'linkedin-outreach';
  const config: OnboardingConfig = {
    productUrl,
    icpDescription,
    messageGoal: texts(input.messageGoal, 'messageGoal', 1_000),
    dmTone: given.text(either(input, 'tone', 'dmTone'), 300) || 'warm and direct',
    dmSignature: given.text(either(input, 'signature', 'dmSignature'), 1_000),
    dmExample: given.text(either(input, 'goodExample', 'dmExample')),
    dailyProspectGoal: number(input, 'dailyLimit', 'dailyProspectGoal', 10, { max: 25 }),
    prospectsPerCycle: number(input, 'perCycle', 'prospectsPerCycle', 3, { max: 8 }),
    minFitScore: number(input, 'minFitScore', 'minFitScore', 55, { min: 0 }),
    icpProfile: {
      expandedDescription: icpDescription,
      searchKeywords: terms,
      peopleSearchQueries: given.list(input.peopleSearchQueries, 'peopleSearchQueries', { max: 20 }),
      positiveSignals: [],
      negativeSignals: [],
      examplePersonas: [],
      productSummary: given.text(input.productDesc, 3_000),
      generatedAt: new Date().toISOString(),
    },
    [searchesKeywords ? 'keywords' : 'dmKeywords']: terms,
  };
  if (platform === 'instagram-dm') {
    config.instagramSeedProfiles = watchedProfiles(input);
    config.visionEnabled = input.visionEnabled !== false;
  }
  if (platform === 'reddit-dm') {
    return {
      ...config,
      subreddits: communities,
      threadUrls,
      linkMode: oneOf(input.linkMode, 'earn', 'include'),
    };
  }
  // Passes on the goal that has already been checked and given its fallback. With a dailyLimit of
  // 15, the goals for prospects, drafts and outreach are all 15.
  return platform === 'linkedin-outreach'
    ? { ...config, ...linkedin(input, config.dailyProspectGoal) }
    : config;
}

const LINKEDIN = ['linkedin.com'];

function linkedin(input: Input, peopleADay: number | undefined): OnboardingConfig {
  // Widened to strings because includes() on the narrower type would not accept an arbitrary
  // string from the request.
  const known: readonly string[] = LINKEDIN_DISCOVERY_SOURCES;
  const named = either(input, 'discoverySources', 'linkedinDiscoverySources');
  const sources = given.list(named, 'discoverySources', { max: 3 });
  if (sources.some((source) => !known.includes(source))) {
    throw new Error('LinkedIn discoverySources may only contain topics, people, or connections');
  }
  // Without a choice, all known sources are used, as a copy, so that a change to the agent's list
  // cannot reach the shared constant.
  return {
    dailyDraftGoal: peopleADay,
    dailyOutreachGoal: peopleADay,
    linkedinDiscoverySources: sources.length > 0 ? sources : [...known],
    postUrls: links(input.postUrls, 'postUrls', 'LinkedIn post URL', LINKEDIN),
    peopleSearchUrls: links(
      input.peopleSearchUrls,
      'peopleSearchUrls',
      'LinkedIn people-search URL',
      LINKEDIN,
    ),
  };
}
