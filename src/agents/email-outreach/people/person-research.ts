// Finds out what a person did lately that is worth mentioning.

import { hasSecurityThreat, material } from '../../../generation/generation.ts';
import { say } from '../../common/common.ts';
import type { ResearchContext } from '../candidate.ts';
import { askAbout } from './asking.ts';
import { companyMatcher } from './company-matcher.ts';
import { fetchPublicProfile } from './linkedin-profile.ts';
import { isNamedIn } from './names.ts';
import { quoted, search } from './person-finder.ts';
import { remembered } from './remembered.ts';

const RESULTS = 5;
const LONGEST_SNIPPET = 300;
const MAX_OBSERVATIONS = 2;
const LONGEST_OBSERVATION = 250;

const SYSTEM = [
  'You distill web search results about a person into outreach personalization.',
  'Reply ONLY with JSON, no markdown: {"observations": ["<a specific recent thing the person said, did or launched>"]}',
  'Rules: at most 2 observations, each one concrete sentence grounded ONLY in the snippets (a post, talk, launch, interview, quote). Ignore generic directory/profile listings.',
  'If there is nothing substantive, observations is an empty list.',
  'Never invent details.',
];

interface Person {
  name: string | null | undefined;
  company?: string | null;
  domain?: string | null;
  linkedinUrl?: string | null;
}

/** What is known of the person, in one or two sentences; null when nothing is certain. Never throws. */
export async function researchPerson(person: Person, context: ResearchContext): Promise<string[] | null> {
  const { name, company, domain } = person;
  if (!name) return null;
  // Each run of characters that are neither letters nor digits, in any script, becomes one hyphen:
  // "Jane O'Neil" gives `jane-o-neil`. Spellings that differ just in case or punctuation therefore
  // share one entry in the cache.
  const nameKey = name.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-');
  // The domain or company is part of the key, so that namesakes at different companies don't get
  // each other's results. Everything inside must use `asked` and not `context`: its `unanswered`
  // is how `remembered` learns that a look-up was incomplete, and without it an empty result after
  // a failure would be kept for two weeks.
  return remembered(`person:${domain || company || ''}:${nameKey}`, context, async (asked) => {
    const snippets = [...(await fromLinkedIn(person, asked)), ...(await fromTheWeb(person, asked))];
    if (snippets.length === 0) return null;
    const list = snippets.map((snippet, index) => `${index + 1}. ${snippet}`).join('\n');
    const who = `Person: ${name}${company ? ` (${company})` : ''}`;
    const answer = await askAbout(asked, SYSTEM, `${who}\n\nSearch results:\n${material(list)}`);
    // The model may answer with nothing or with another shape, which counts as an empty list.
    // Unusable entries are dropped before the cut to two, so they don't take the place of good
    // ones.
    const observations = (Array.isArray(answer?.observations) ? answer.observations : [])
      .filter((text): text is string => typeof text === 'string' && text.trim() !== '')
      .slice(0, MAX_OBSERVATIONS)
      .map((text) => text.trim().slice(0, LONGEST_OBSERVATION));
    return observations.length > 0 ? observations : null;
  });
}

async function fromLinkedIn({ name, linkedinUrl }: Person, context: ResearchContext): Promise<string[]> {
  if (!context.config.linkedinResearch || !linkedinUrl) return [];
  const profile = await fetchPublicProfile(linkedinUrl, context);
  if (!profile) return [];
  say(context, `Found ${name}'s public LinkedIn headline.`);
  const said = [profile.headline, profile.summary].filter(Boolean).join(' — ');
  // The check sees the whole text, before it is cut. The label counts towards the 300 characters.
  return hasSecurityThreat(said) ? [] : [`LinkedIn profile: ${said}`.slice(0, LONGEST_SNIPPET)];
}

/** Only results that name the person together with the company, since other people have the same name. */
async function fromTheWeb({ name, company, domain }: Person, context: ResearchContext): Promise<string[]> {
  // Without a company or domain nothing could tell namesakes apart, so no search is made.
  const place = company || domain;
  if (!place) return [];
  const mentions = companyMatcher(company, domain);
  const query = [name, place].flatMap((words) => (words ? quoted(words) : [])).join(' ');
  const results = await search(query, RESULTS, context);
  // Both tests run on the full title and snippet. Cutting first could lose a company that is named
  // late in the text.
  return results
    .map(({ title, snippet }) => `${title}: ${snippet}`)
    .filter((text) => isNamedIn(text, name ?? '') && mentions(text))
    .map((text) => text.slice(0, LONGEST_SNIPPET));
}
