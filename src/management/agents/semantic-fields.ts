// Simple names for settings. A program writes "searchTerms" or "dailyLimit"; this file knows which setting
// that is for each kind of agent, and which kinds have none.

import {
  type Agent,
  type AgentPatch,
  accountFacts,
  DISCOVERY_SOURCE_IDS,
  instagramDiscoveryTermsSource,
  isDmKey,
  isRecord,
  LINKEDIN_DISCOVERY_SOURCES,
  normalizeInstagramDiscoveryTerms,
  type PlatformKey,
  platformFacts,
  REVIEW_ONLY_PLATFORMS,
  readsSetting,
  withoutEmpty,
} from '../../shared/shared.ts';
import {
  among,
  dailyLimitField,
  guideTo,
  type Kinds,
  kindOf,
  perCycleField,
  toneField,
  writesToPeople,
} from './guide.ts';

export type Section = 'identity' | 'targeting' | 'style' | 'limits';

/**
 * How one simple name is turned into a setting. `into` is asked first, and without a name from it
 * the field is refused, so `read` and `alongside` run only for kinds that have the setting.
 */
interface Rule {
  /** The setting's name; undefined for kinds without it. */
  into(kind: string, agent: Agent): string | undefined;
  /** Normalises the value, or throws a message about it. Limits are checked when the setting is stored. */
  read(value: unknown, agent: Agent): unknown;
  /**
   * Left out by rules that name a setting for every kind, as those made by everywhere() do.
   */
  refusal?(kind: string): string;
  /** Another setting that gets the same value. */
  alongside?(kind: string, agent: Agent): string | undefined;
}

/**
 * Matched as whole names. The list also has kinds that new-agent.ts does not create, such as plain
 * twitter and github-twitter.
 */
const POSTING =
  'twitter twitter-post threads threads-post linkedin linkedin-post github-twitter reddit-post'.split(' ');
const writesPosts: Kinds = (kind) => POSTING.includes(kind);
/**
 * The three plain site names are added by hand, so they count here whatever purpose platformFacts
 * gives them.
 */
const answersPosts: Kinds = (kind) =>
  platformFacts(kind)?.purpose === 'reply' || among('twitter', 'threads', 'reddit')(kind);
const hasTone: Kinds = (kind) => answersPosts(kind) || writesToPeople(kind);
/**
 * LinkedIn outreach is left out, so signature and goodExample are refused for it, also when
 * new-agent.ts calls assertUsed.
 */
const writesLetters: Kinds = (kind) => writesToPeople(kind) && kind !== 'linkedin-outreach';
const isDm: Kinds = (kind) => isDmKey(kind);
const isEmail = among('email-outreach');

/** Objects are not converted to text, so that they are refused later. */
const written = (value: unknown): unknown =>
  typeof value === 'object' && value !== null ? value : String(value ?? '');
/**
 * The default reader of only(). Null and undefined become empty text and a number becomes its
 * digits, while an object passes through unchanged.
 */
const trimmed = (value: unknown): unknown => {
  const text = written(value);
  return typeof text === 'string' ? text.trim() : text;
};

const everywhere = (name: string, read = written): Rule => ({ into: () => name, read });

/**
 * A rule for some kinds. `name` is a function where the setting depends on the kind, as
 * communities does: facebookGroups for Facebook, subreddits for Reddit.
 */
const only = (
  kinds: Kinds,
  name: string | ((kind: string) => string),
  refusal: Rule['refusal'],
  read: Rule['read'] = trimmed,
): Rule => ({
  into: (kind) => (kinds(kind) ? (typeof name === 'string' ? name : name(kind)) : undefined),
  read,
  refusal,
});

/**
 * A single entry that is not text refuses the whole list, but too many entries do not: 35 search
 * terms are cut to the first 30 without an error.
 */
function cleanStrings(value: unknown, field: string, max: number): string[] {
  if (!Array.isArray(value) || value.some((entry) => typeof entry !== 'string')) {
    throw new Error(`${field} must be an array of strings`);
  }
  return withoutEmpty(value).slice(0, max);
}

const listOf = (field: string, max: number) => (value: unknown) => cleanStrings(value, field, max);

/**
 * The list is cut to `max` before the names are compared, so the message names only unknown
 * sources within that length.
 */
function sources(value: unknown, field: string, known: readonly string[], site: string, max: number) {
  const chosen = cleanStrings(value, field, max);
  const others = chosen.filter((source) => !known.includes(source));
  if (others.length > 0) throw new Error(`Unsupported ${site} discoverySources: ${others.join(', ')}`);
  return chosen;
}

/** An Instagram agent can have its own search terms, which are used instead of its keywords. */
export const searchField = (agent: Agent) =>
  agent.platform === 'instagram-dm' && instagramDiscoveryTermsSource(agent) === 'instagramDiscoveryTerms'
    ? 'instagramDiscoveryTerms'
    : guideTo(agent).primary;

/**
 * Instagram DM terms are normalised and returned before the hashtag rules, which hold for
 * Instagram comment agents alone. Other kinds keep their terms as cleaned.
 */
function searchTerms(value: unknown, { platform }: Agent): string[] {
  const terms = cleanStrings(value, 'searchTerms', 30);
  if (platform === 'instagram-dm') return normalizeInstagramDiscoveryTerms(terms);
  if (platform !== 'instagram') return terms;
  const tags = terms.map((term) => term.replace(/^#/, ''));
  // Checked after the hash sign is gone: '#art' becomes 'art', while 'street art' throws. At
  // creation, new-agent.ts joins such words instead.
  if (tags.some((tag) => /\s/.test(tag))) {
    throw new Error('Instagram searchTerms must be hashtags without spaces');
  }
  return tags;
}

/**
 * The same goals as in new-agent.ts, where an unknown one turns into the default. Here it is an
 * error.
 */
const GOALS = ['build-authority', 'drive-traffic', 'share-updates', 'community'];

const notUsed = (field: string) => (kind: string) => `${field} is not used by ${kind}`;

/** The order matters: the program is told about the first field that is refused. */
const SECTIONS: Record<Section, Record<string, Rule>> = {
  identity: {
    personaName: everywhere('personaName'),
    personaBio: everywhere('personaBio'),
    productDesc: everywhere('productDesc'),
    productUrl: only(
      (kind) => readsSetting({ platform: kind as PlatformKey }, 'productUrl'),
      'productUrl',
      notUsed('productUrl'),
      written,
    ),
    platformHandle: {
      // Undefined for a kind without an account setting, which makes the field refused.
      into: (kind) => accountFacts(kind)?.setting,
      read(value) {
        const handle = written(value);
        return typeof handle === 'string' ? handle.replace(/^@/, '').replace(/^u\//i, '').trim() : handle;
      },
      refusal: (kind) => `platformHandle is not supported for ${kind}`,
    },
  },
  targeting: {
    searchTerms: {
      // Needs the agent and not just its kind, since two Instagram DM agents can keep their terms
      // in different settings.
      into: (_kind, agent) => searchField(agent),
      read: searchTerms,
      // An Instagram DM agent with its own discovery terms gets the same list as dmKeywords, so
      // the two do not drift apart.
      alongside: (kind, agent) =>
        searchField(agent) === 'instagramDiscoveryTerms'
          ? 'dmKeywords'
          : // The agent also looks for these words in the comments below its posts.
            kind === 'reddit-post'
            ? 'keywords'
            : undefined,
    },
    topics: only(
      writesPosts,
      'topics',
      (kind) => `topics is not used by ${kind}; use searchTerms`,
      listOf('topics', 30),
    ),
    communities: only(
      (kind) => kind.startsWith('reddit') || kind === 'facebook',
      (kind) => (kind === 'facebook' ? 'facebookGroups' : 'subreddits'),
      (kind) => `communities is not supported for ${kind}`,
      (value, { platform }) => {
        const named = cleanStrings(value, 'communities', 100);
        // 'r/books' and '/r/books' both become 'books'. Facebook groups are left as they were
        // sent.
        return platform === 'facebook' ? named : named.map((name) => name.replace(/^\/?r\//i, ''));
      },
    ),
    threadUrls: only(
      among('reddit-dm'),
      'threadUrls',
      () => 'threadUrls is supported only for Reddit DM outreach',
      listOf('threadUrls', 100),
    ),
    audience: only(writesToPeople, 'icpDescription', notUsed('audience')),
    discoverySources: only(
      isEmail,
      'discoverySources',
      (kind) =>
        kind === 'linkedin-outreach'
          ? 'LinkedIn outreach discoverySources are automatic: topics, people, and connections'
          : `discoverySources is not configurable for ${kind}`,
      (value) => sources(value, 'discoverySources', DISCOVERY_SOURCE_IDS, 'email', 20),
    ),
    peopleSearchUrls: only(
      among('linkedin-outreach'),
      'peopleSearchUrls',
      () => 'peopleSearchUrls is supported only for LinkedIn outreach',
      listOf('peopleSearchUrls', 50),
    ),
    linkedinDiscoverySources: only(
      among('linkedin-outreach'),
      'linkedinDiscoverySources',
      () => 'linkedinDiscoverySources is supported only for LinkedIn outreach',
      (value) => {
        const known = LINKEDIN_DISCOVERY_SOURCES;
        const chosen = sources(value, 'linkedinDiscoverySources', known, 'LinkedIn', known.length);
        // An empty choice is refused here, while at creation it stands for all sources.
        if (chosen.length === 0) throw new Error('Pick at least one LinkedIn discovery source');
        return chosen;
      },
    ),
    peopleSearchQueries: only(
      among('twitter-dm'),
      'peopleSearchQueries',
      () => 'peopleSearchQueries is supported only for Twitter DM outreach',
      listOf('peopleSearchQueries', 30),
    ),
  },
  style: {
    tone: only(
      hasTone,
      toneField,
      (kind) => `tone is not directly configurable for ${kind}; edit personaBio instead`,
    ),
    messageGoal: only(writesToPeople, 'messageGoal', notUsed('messageGoal')),
    agentGoal: only(answersPosts, 'agentGoal', notUsed('agentGoal'), (value) => {
      // An object becomes text such as '[object Object]', matches no goal and is refused below.
      // Empty text is let through.
      const goal = String(trimmed(value));
      if (!goal || GOALS.includes(goal)) return goal;
      throw new Error('agentGoal must be build-authority, drive-traffic, share-updates, or community');
    }),
    brandMentionMode: only(answersPosts, 'brandMentionMode', notUsed('brandMentionMode')),
    mentionPhrase: only(answersPosts, 'mentionPhrase', notUsed('mentionPhrase')),
    signature: only(
      writesLetters,
      (kind) => (isEmail(kind) ? 'signature' : 'dmSignature'),
      notUsed('signature'),
    ),
    goodExample: only(
      writesLetters,
      (kind) => (isEmail(kind) ? 'goodEmailExample' : 'dmExample'),
      notUsed('goodExample'),
    ),
    badExample: only(
      isEmail,
      'badEmailExample',
      () => 'badExample is currently supported only for email outreach',
    ),
  },
  limits: {
    dailyLimit: {
      into: dailyLimitField,
      // Passed on as sent, because turning a number into text would change its type.
      read: (value) => value,
      // Keeps the two daily numbers of LinkedIn outreach equal, as they are at creation.
      alongside: (kind) => (kind === 'linkedin-outreach' ? 'dailyOutreachGoal' : undefined),
    },
    perCycle: {
      into: perCycleField,
      read: (value) => value,
      refusal: (kind) => `perCycle is not supported for ${kind}`,
    },
    cadenceHours: only(
      (kind) => !isEmail(kind),
      'postFreqHrs',
      () => 'Email campaign scheduling is managed separately from the business profile',
      (value) => value,
    ),
    approvalMode: only(
      (kind) => !REVIEW_ONLY_PLATFORMS.has(kind),
      'approvalMode',
      (kind) => `${kind} is always review-first; approvalMode is not configurable`,
    ),
    reviewDraftCap: only(isDm, 'reviewDraftCap', notUsed('reviewDraftCap'), (value) => value),
  },
};

/** Throws when a field of this section has no effect on agents of this kind. */
export function assertUsed(section: Section, agent: Agent, fields: string[]): void {
  // Goes through the rules of the section, not through `fields`. Names that the section does not
  // know are ignored, which lets new-agent.ts pass one list to several sections.
  const kind = kindOf(agent);
  for (const [field, { into, refusal }] of Object.entries(SECTIONS[section])) {
    if (fields.includes(field) && !into(kind, agent)) throw new Error(refusal?.(kind));
  }
}

/** The simple names that can be used for this agent, by section. */
export function semanticCapabilities(agent: Agent): Record<Section, string[]> {
  // Asks the same `into` as mapSemanticChanges, so a field is listed exactly when that function
  // would not refuse it for this agent.
  const kind = kindOf(agent);
  const namesOf = (section: Section) =>
    Object.entries(SECTIONS[section]).flatMap(([field, { into }]) => (into(kind, agent) ? [field] : []));
  return {
    identity: namesOf('identity'),
    targeting: namesOf('targeting'),
    style: namesOf('style'),
    limits: namesOf('limits'),
  };
}

/**
 * The result of a change before it is stored. The patch can hold more settings than `mappings`
 * shows, since companions from `alongside` are not listed there.
 */
export interface SemanticEdit {
  patch: AgentPatch;
  /** The setting behind each simple name. */
  mappings: Record<string, string>;
}

/** Throws a message for the program when a change is not possible. */
export function mapSemanticChanges(section: string, agent: Agent, changes: unknown): SemanticEdit {
  if (!isRecord(changes)) throw new Error('changes must be an object');
  // hasOwn and not `in`, so that an inherited name such as 'constructor' is not taken for a
  // section.
  if (!Object.hasOwn(SECTIONS, section)) throw new Error(`Unknown semantic edit section: ${section}`);
  const kind = kindOf(agent);
  // Fields are removed once they are handled; what remains at the end is unknown to this section.
  const left = new Map(Object.entries(changes));
  const patch: AgentPatch = {};
  const mappings: Record<string, string> = {};
  for (const [field, rule] of Object.entries(SECTIONS[section as Section])) {
    // Tests for presence, not value: a field sent as null is still read by its rule.
    if (!left.has(field)) continue;
    const into = rule.into(kind, agent);
    if (!into) throw new Error(rule.refusal?.(kind));
    const companion = rule.alongside?.(kind, agent);
    patch[into] = rule.read(left.get(field), agent);
    // The companion gets the value after reading, not as sent. A list is the same array in both
    // settings.
    if (companion) patch[companion] = patch[into];
    mappings[field] = into;
    left.delete(field);
  }
  // Comes after the loop, so a known field that is refused is reported before an unknown one.
  if (left.size > 0) throw new Error(`Unsupported ${section} field(s): ${[...left.keys()].join(', ')}`);
  // Reached with an empty `changes` object, since each handled field puts a key into the patch.
  if (Object.keys(patch).length === 0) throw new Error('No changes provided');
  return { patch, mappings };
}
