// Where agents search, based on their own settings and on those of other agents of the same account.

import { normHandle } from './handle.ts';
import type { Agent, LinkedinSource } from './records/records.ts';

/** The sources that a user can switch on or off, in the order in which runs use them. */
export const LINKEDIN_DISCOVERY_SOURCES: readonly LinkedinSource[] = ['topics', 'people', 'connections'];

/** The sources that LinkedIn outreach uses one after another; all of them when the user has chosen none. */
export function linkedinSources(agent: Pick<Agent, 'linkedinDiscoverySources'>): LinkedinSource[] {
  const { linkedinDiscoverySources: stored } = agent;
  const chosen = Array.isArray(stored) ? stored.filter(isLinkedinSource) : [];
  return chosen.length ? chosen : [...LINKEDIN_DISCOVERY_SOURCES];
}

function isLinkedinSource(name: string): name is LinkedinSource {
  return LINKEDIN_DISCOVERY_SOURCES.includes(name as LinkedinSource);
}

type InstagramTerms = Pick<Agent, 'instagramDiscoveryTerms' | 'dmKeywords' | 'icpProfile'>;

/** What an Instagram agent searches for: the first of its lists that is not empty. Lists are never mixed. */
export const resolveInstagramDiscoveryTerms = (agent: InstagramTerms): string[] => firstTerms(agent)[1];

/** The name of the list that an Instagram agent uses; empty when all lists are empty. */
export const instagramDiscoveryTermsSource = (agent: InstagramTerms) => firstTerms(agent)[0];

function firstTerms({ instagramDiscoveryTerms, dmKeywords, icpProfile }: InstagramTerms) {
  const lists = [
    ['instagramDiscoveryTerms', instagramDiscoveryTerms],
    ['dmKeywords', dmKeywords],
    ['icpProfile.searchKeywords', icpProfile?.searchKeywords],
  ] as const;
  for (const [name, stored] of lists) {
    const terms = normalizeInstagramDiscoveryTerms(stored);
    if (terms.length > 0) return [name, terms] as const;
  }
  return ['', []] as [string, string[]];
}

/** Up to twelve phrases. Phrases that differ only in upper and lower case count as one. */
export function normalizeInstagramDiscoveryTerms(stored: unknown): string[] {
  const terms = new Map<string, string>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    const term = typeof entry === 'string' ? entry.replace(/\s+/g, ' ').trim().slice(0, 160).trim() : '';
    if (term && !terms.has(term.toLowerCase())) terms.set(term.toLowerCase(), term);
  }
  return [...terms.values()].slice(0, 12);
}

/** Turns each phrase into a hashtag without "#". Phrases that are too short to be useful are left out. */
export function toInstagramHashtags(terms: readonly string[]): string[] {
  const tags = terms.map((term) =>
    term
      .normalize()
      .toLowerCase()
      .replace(/[^\p{L}\p{M}\p{N}]/gu, ''),
  );
  // Two characters are a whole word in some languages. In Latin letters they could mean anything.
  return [...new Set(tags)].filter((tag) => tag.length >= (/^[\p{Script=Latin}\p{N}]*$/u.test(tag) ? 3 : 2));
}

/** The agent's own hashtags, then those that the outreach agents of the same account search for. */
export function instagramCommentDiscoveryTerms(agent: Agent, agents: readonly Agent[]): string[] {
  const account = normHandle(agent.instagramHandle);
  const peers = agents.filter(
    (other) =>
      other.id !== agent.id &&
      other.platform === 'instagram-dm' &&
      normHandle(other.instagramHandle) === account,
  );
  return [
    ...(Array.isArray(agent.hashtags) ? agent.hashtags : []),
    ...peers.flatMap(({ instagramDiscoveryTerms, dmKeywords }) =>
      instagramDiscoveryTerms?.length ? instagramDiscoveryTerms : (dmKeywords ?? []),
    ),
  ];
}
