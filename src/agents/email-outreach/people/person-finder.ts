// Finds out from web searches who runs a company, for sites that name nobody.

import { hasSecurityThreat, material, type SearchResult } from '../../../generation/generation.ts';
import type { ResearchContext } from '../candidate.ts';
import { askAbout, roleIn } from './asking.ts';
import { companyMatcher } from './company-matcher.ts';
import { isNamedIn } from './names.ts';
import { remembered } from './remembered.ts';
import { isLinkedInProfile, type NamedPerson, peopleIn } from './search-results.ts';

export interface PersonPick {
  name: string;
  role: string | null;
  /** 0 to 1. */
  confidence: number;
  /** Why this person, for the user. Some of it may be about colleagues. */
  evidence: Evidence[];
  /** The person's own profile, when a result led there. */
  linkedinUrl: string | null;
}

interface Evidence {
  url: string | null;
  text: string;
}

interface WebPerson extends NamedPerson {
  /** The search results that name this person, in their order. */
  results: Evidence[];
}

/**
 * Once this many different people are found, no further query is sent, and new names are ignored.
 */
const MAX_PEOPLE = 8;
const RESULTS = 6;
const RESULTS_TO_CHECK = 4;
const LONGEST_SNIPPET = 250;
const MAX_EVIDENCE = 3;
const MIN_CONFIDENCE = 0.5;

const SYSTEM = [
  'You identify the most senior decision-maker (founder, CEO, owner) at a specific company from web search results.',
  'Reply ONLY with JSON, no markdown: {"pick": <candidate number or null>, "role": "<their title>" or null, "confidence": <0 to 1>, "supporting": [<numbers of the results that support the pick>]}',
  'Rules: pick ONLY a person the results explicitly tie to THIS company — never guess from name similarity or pick people at other companies. Prefer founders/CEOs over employees. A company of the same name in another place or trade is another company.',
  'If no candidate is clearly at this company, pick is null.',
];

/**
 * `known` distinguishes the company from others with the same name. Null if nobody is found with certainty.
 * Never throws.
 */
export async function findPersonForCompany(
  company: string | null | undefined,
  domain: string | null | undefined,
  context: ResearchContext,
  known = '',
): Promise<PersonPick | null> {
  // The domain stands in for a missing company name, both in the queries and in the question.
  const label = company || domain;
  if (!label) return null;
  // The domain comes first because companies can share a name. Other characters collapse into one
  // hyphen: "Müller & Sohn" gives "müller-sohn".
  const key = (domain || label).toLowerCase().replace(/[^\p{L}\p{N}.]+/gu, '-');
  return remembered(`personfind:${key}`, context, async (asked) => {
    const mentions = companyMatcher(company, domain);
    const people = await searchPeople(label, mentions, asked);
    note('candidates', people);
    if (people.length === 0) return null;
    const answer = await askAbout(asked, SYSTEM, questionAbout({ label, domain, known }, people), note);
    // The list in the question counts from 1. A pick of null becomes 0 and so index -1, where
    // nobody stands, which leads to null below.
    const pick = answer && people[Number(answer.pick) - 1];
    // A missing or unreadable confidence counts as 0 and is refused below; a value above 1, such
    // as 95, is capped at 1.
    const confidence = Math.min(Number(answer?.confidence) || 0, 1);
    if (!pick || confidence < MIN_CONFIDENCE) return null;

    // The question shows one result for each candidate, so the number of a result is also the
    // number of its candidate. Numbers outside the list are dropped, and so are repeated ones.
    const numbers = Array.isArray(answer.supporting) ? answer.supporting : [];
    const supporting = [...new Set(numbers)].flatMap((number) => people[Number(number) - 1] ?? []);
    const others = supporting.filter((person) => person !== pick).flatMap(({ results }) => results);
    // The pick's own results come first, so the limit cuts those of colleagues before them.
    const evidence = [...pick.results, ...others].slice(0, MAX_EVIDENCE);
    // One confirmed person among the pick and its supporters is enough. Otherwise one more search
    // must find the name and the company in the same result, or nobody is returned. With three
    // pieces of evidence already there, that proof is still required but not added.
    if (![pick, ...supporting].some(({ sourceConfirmed }) => sourceConfirmed)) {
      const proof = await crossCheck(pick.name, label, mentions, asked);
      if (!proof) return null;
      if (evidence.length < MAX_EVIDENCE) evidence.push(proof);
    }
    // The profile is looked up in the pick's own results, not in the evidence, which can contain a
    // colleague's profile and is cut to three.
    return {
      name: pick.name,
      role: roleIn(answer.role) ?? pick.roleHint,
      confidence,
      evidence,
      linkedinUrl: pick.results.find(({ url }) => isLinkedInProfile(url ?? ''))?.url ?? null,
    };
  });
}

/** Shows a developer why somebody was found, or nobody. */
function note(...what: unknown[]): void {
  if (process.env.TARVO_DEBUG) console.log('[personFinder]', ...what);
}

async function searchPeople(
  label: string,
  mentions: (text: string) => boolean,
  context: ResearchContext,
): Promise<WebPerson[]> {
  const people: WebPerson[] = [];
  const company = quoted(label);
  for (const query of [
    `${company} founder OR CEO OR co-founder`,
    `site:linkedin.com/in ${company}`,
    `site:x.com ${company} founder OR CEO`,
  ]) {
    // The queries run one after another, so people from earlier ones take the places first.
    // Results of the running query can still add evidence to known people when the list is full.
    for (const result of await search(query, RESULTS, context)) {
      for (const person of peopleIn(result, mentions)) addPerson(people, person, result);
    }
    if (people.length === MAX_PEOPLE) break;
  }
  return people;
}

/** Two results with the same name are about one person. */
function addPerson(people: WebPerson[], person: NamedPerson, result: SearchResult): void {
  // Case is ignored: "JONAS BRANDT" joins "Jonas Brandt", and the spelling found first stays. One
  // confirmed result confirms the person for good, the first role hint is kept, and a result with
  // the same address is not listed twice.
  const known = people.find(({ name }) => name.toLowerCase() === person.name.toLowerCase());
  if (known) {
    known.sourceConfirmed ||= person.sourceConfirmed;
    known.roleHint ??= person.roleHint;
    if (!known.results.some(({ url }) => url === result.url)) known.results.push(evidenceOf(result));
  } else if (people.length < MAX_PEOPLE) {
    // Each person starts with one result. The question relies on this when it reads the first one.
    people.push({ ...person, results: [evidenceOf(result)] });
  }
}

/**
 * The limit applies to title and snippet together, so a long title leaves less of the snippet.
 */
const evidenceOf = ({ title, snippet, url }: SearchResult): Evidence => ({
  url: url || null,
  text: `${title}: ${snippet}`.slice(0, LONGEST_SNIPPET),
});

function questionAbout(
  { label, domain, known }: { label: string; domain?: string | null; known: string },
  people: WebPerson[],
): string {
  // The numbers follow the order of `people`, which must not change before the answer is turned
  // back into a person.
  const list = people.flatMap(({ name, roleHint, results: [{ url, text }] }, index) => [
    `${index + 1}. ${name}${roleHint ? ` — ${roleHint}` : ''}`,
    `   Result: ${text}`,
    ...(url ? [`   URL: ${url}`] : []),
  ]);
  const company = `Company: ${label}${domain ? ` (website: ${domain})` : ''}${known && `\n${material(known)}`}`;
  return `${company}\n\nCandidates from web search:\n${material(list.join('\n'))}`;
}

/** Searches for a result that names the person and the company together. */
async function crossCheck(
  name: string,
  label: string,
  mentions: (text: string) => boolean,
  context: ResearchContext,
): Promise<Evidence | undefined> {
  const results = await search(`${quoted(name)} ${quoted(label)}`, RESULTS_TO_CHECK, context);
  // The name may stand in the title and the company in the snippet, so both are checked as one
  // text. "Brandt, Jonas" also matches, since first and last name are looked for separately.
  const proof = results.find(({ title, snippet }) => {
    const blob = `${title} ${snippet}`;
    return isNamedIn(blob, name) && mentions(blob);
  });
  return proof && evidenceOf(proof);
}

/**
 * A quote inside the text would end the phrase early, so quotes and runs of spaces become one
 * space: Bar "Roma" is searched as "Bar Roma".
 */
export const quoted = (text: string): string => `"${text.replace(/["\s]+/g, ' ').trim()}"`;

/** Searches the web, and drops results that have instructions for the model. */
export async function search(
  query: string,
  max: number,
  context: Pick<ResearchContext, 'search' | 'unanswered'>,
): Promise<SearchResult[]> {
  // A search without an answer is reported and then treated like one without results, so callers
  // go on with an empty list. An empty list from the search itself is not reported.
  const results = await context.search.ask(query, max);
  if (!results) context.unanswered();
  return (results ?? []).filter(({ title, snippet }) => !hasSecurityThreat(`${title}\n${snippet}`));
}
