// What a program should know about an agent before it changes something: what the agent really does, what its
// settings mean, and which words can be used to change them.

import { type Agent, DISCOVERY_SOURCE_IDS } from '../../shared/shared.ts';
import { configRevision } from '../../store/store.ts';
import { type Defaults, effectiveBehavior, effectiveTargeting } from './effective.ts';
import { dailyLimitField, guideTo, kindOf, PRODUCT_GUIDE, perCycleField, toneField } from './guide.ts';
import { searchField, semanticCapabilities } from './semantic-fields.ts';

export function buildEditContext(defaults: Defaults, agent: Agent, rawFields: readonly string[] = []) {
  const kind = kindOf(agent);
  return {
    productGuide: PRODUCT_GUIDE,
    agent: {
      id: agent.id,
      platform: kind,
      name: agent.personaName || agent.id,
      purpose: guideTo(agent).purpose,
    },
    revision: configRevision(agent),
    effectiveTargeting: effectiveTargeting(agent),
    effectiveBehavior: effectiveBehavior(defaults, agent),
    fieldDefinitions: fieldDefinitions(agent),
    semanticEdits: semanticCapabilities(agent),
    mappings: {
      tone: toneField(kind),
      dailyLimit: dailyLimitField(kind),
      perCycle: perCycleField(kind) ?? null,
      searchTerms: searchField(agent),
    },
    advancedRawFields: rawFields,
    instructions:
      'Use revision as expectedRevision on every edit. Re-inspect after a stale revision error. Prefer semantic edit tools over raw internal fields. To empty a field, send it alone: beside others, empty fields are left as they are.',
  };
}

const X_TERMS = {
  dmKeywords: 'User-controlled Twitter DM tweet-search phrases. These override icpProfile.searchKeywords.',
  'icpProfile.searchKeywords':
    'AI-generated fallback tweet-search phrases. Do not edit this when the user asks to change DM keywords.',
  'icpProfile.peopleSearchQueries':
    'AI-generated bio phrases for X People search. Separate from tweet-search terms.',
  peopleSearchQueries:
    'User-controlled bio phrases for X People search. These override generated icpProfile.peopleSearchQueries and do not change tweet search.',
};

const INSTAGRAM_TERMS = {
  dmKeywords:
    'User-controlled Instagram cold-discovery topic phrases and fit signals. They are used when no explicit instagramDiscoveryTerms override exists and take precedence over icpProfile.searchKeywords.',
  'icpProfile.searchKeywords':
    'AI-generated fallback Instagram discovery phrases. Do not edit this when the user asks to change DM search terms.',
  instagramDiscoveryTerms:
    'Resolved Instagram cold-discovery phrase list. Explicit values take precedence over dmKeywords, then generated icpProfile.searchKeywords. Phrases stay human-readable.',
};

/** For each field with which a program changes targets: what it adds to the list. */
const TARGETS: Record<string, (kind: string) => Record<string, string>> = {
  communities: (kind) => ({
    communities:
      kind === 'facebook'
        ? 'Facebook group URLs checked before general keyword search.'
        : 'Subreddit names without r/. They define Reddit search scope.',
  }),
  threadUrls: () => ({
    threadUrls: 'Specific Reddit threads whose participants should be evaluated.',
  }),
  audience: () => ({
    icpDescription: 'Free-text ideal customer description used for outreach qualification and scoring.',
  }),
  discoverySources: () => ({
    discoverySources: `Email research channels: ${new Intl.ListFormat('en').format(DISCOVERY_SOURCE_IDS)}.`,
  }),
  peopleSearchUrls: () => ({
    peopleSearchUrls:
      'Explicit LinkedIn People-search URLs. When set they replace the automatic title searches, keeping whatever filters the URL carries.',
  }),
  linkedinDiscoverySources: () => ({
    linkedinDiscoverySources:
      'Which LinkedIn sources the agent rotates through, one per run: topics, people, connections. Unset means all three.',
  }),
};

const TONES = {
  replyTone: 'Writing tone for replies or comments.',
  dmTone: 'Writing tone for outreach messages.',
  emailTone: 'Writing tone for outreach email.',
};

function fieldDefinitions(agent: Agent) {
  const kind = kindOf(agent);
  const primary = searchField(agent);
  const terms: Partial<Record<string, string>> =
    kind === 'twitter-dm' ? X_TERMS : kind === 'instagram-dm' ? INSTAGRAM_TERMS : {};
  const { targeting, style, limits } = semanticCapabilities(agent);
  const tone = toneField(kind);
  return {
    primaryTargetingField: primary,
    fields: {
      personaName: 'Display name and identity of the agent.',
      personaBio: 'Who the agent represents. Changing it regenerates the voice profile.',
      productDesc: 'What the user sells or builds. Changing it regenerates the voice profile.',
      generatedPersona:
        'Generated voice profile used by the writing model. Identity changes regenerate it; targeting edits do not.',
      [primary]: terms[primary] ?? MEANINGS[primary] ?? guideTo(agent).meaning,
      schedulerOn: 'Whether the agent runs automatically. This is separate from approvalMode.',
      dailyLimit: `Semantic daily limit. For this platform it maps to ${dailyLimitField(kind)}.`,
      ...terms,
      ...Object.assign({}, ...targeting.map((field) => TARGETS[field]?.(kind))),
      ...(/^reddit(-reply)?$/.test(kind) && {
        useGlobalSearch:
          'For Reddit Reply, false is a hard boundary around configured subreddits. True also enables the Reddit home feed and all-Reddit keyword search.',
      }),
      ...(style.includes('tone') && { [tone]: TONES[tone] }),
      ...(limits.includes('approvalMode') && {
        approvalMode:
          'auto publishes normal social content after generation; manual queues it for review. Outreach remains review-first.',
      }),
    },
  };
}

const MEANINGS: Partial<Record<string, string>> = {
  topics: 'Subjects for original posts. This is not a prospect search list.',
  hashtags: 'Single-word Instagram tags without # or spaces.',
};
