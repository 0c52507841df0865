// Tells which names and addresses on a site belong to the business itself. Sites also name authorities,
// booking portals, web designers and customers: patterns collect all of them, and the model sorts them.

import { isNamedAfter } from '../../../email/email.ts';
import { material, oneLine } from '../../../generation/generation.ts';
import { isRecord, textIn } from '../../../shared/shared.ts';
import type { EmailCandidate } from '../addresses.ts';
import type { Person, ProspectCandidate, ResearchContext, SiteContacts } from '../candidate.ts';
import { withoutThreats } from '../dossier.ts';
import { askAbout, roleIn } from './asking.ts';
import { isNamedIn } from './names.ts';

const MAX_ADDRESSES = 20;
const MAX_WORDS = 5_000;
const LONGEST_PROOF = 200;

const SYSTEM = [
  'You are told what the web site of a business shows, and say which of the names and addresses there are its own.',
  'Sites also name others: chambers, authorities and arbitration boards; lawyers and data protection officers from outside; the booking portal or platform that a page lies on; whoever built, hosts or photographed the site; customers who are quoted, with their own companies; partners, suppliers, landlords, investors, people in the news. None of these belongs to the business, even where nobody else is named. Where a "Person" stands below the "Business", that person\'s own site and addresses count as its own, too.',
  'Reply ONLY with JSON, no markdown: {"name": "<full name>" or null, "role": "<their title, as it stands there>" or null, "words": "<the words that say so, copied>" or null, "addresses": [{"number": <number>, "whose": "own" or "<who else, in a few words>", "reader": "<full name>" or null}], "ownsDomain": true or false}',
  'name: the person who runs this business, such as its owner, founder or managing director. Where several run it together, the first whose full name is stated. Null when no words say it of somebody: never guess.',
  'addresses: one entry for each address. First that of whoever runs the business, then those of others there, trainees last. whose: "own" only where people of this business read their mail, also at a free mail service; where that address is for one matter alone, name it instead, such as "jobs", "invoices", "privacy" or "press". reader: the person whose inbox it is, by the words beside it or by the address itself; null when that is not clear, or when several share it.',
  'ownsDomain: false when the site belongs to somebody else, such as a portal, a directory, a newspaper or a platform.',
];

/** What a site shows: contacts and text. */
export interface Shown {
  contacts: SiteContacts;
  words: string;
}

const OF_OTHERS = 'This site belongs to somebody else. Only what it says of them is about them.';

/**
 * Keeps only the business's own contacts and text. If the site turns out to belong to a portal, the candidate
 * loses its domain. `unreadable`: the model's answer was unusable. `unavailable`: it did not answer, so
 * nobody knows whom an e-mail would reach.
 */
export async function ownContacts(
  candidate: ProspectCandidate,
  { contacts, words }: Shown,
  context: ResearchContext,
): Promise<Shown | 'unreadable' | 'unavailable'> {
  const shown = contacts.emails
    .filter(({ method }) => method !== 'pattern')
    .slice(0, MAX_ADDRESSES)
    .map((one) => ({ ...one, beside: withoutThreats(one.beside ?? '') }));
  const passages = contacts.passages.map((passage) => withoutThreats(passage)).filter(Boolean);
  const said = words.slice(0, MAX_WORDS);
  const question = questionAbout(candidate, shown, passages, said);
  const answer = await askAbout(context, SYSTEM, question);
  if (answer === undefined) return 'unavailable';
  if (!answer || !('name' in answer || 'addresses' in answer)) return 'unreadable';
  const own = addressesOf(answer.addresses, shown);
  const owner = personIn(answer, [...passages, ...said.split('\n'), ...shown.map(({ beside }) => beside)]);
  // Small models put the word in quotes.
  if (/^(false|no)$/i.test(String(answer.ownsDomain))) {
    dropSharedDomain(candidate);
    return { contacts: { ...contacts, emails: own, owner }, words: words && `${OF_OTHERS}\n${words}` };
  }
  const guessed = contacts.emails.filter(({ method }) => method === 'pattern');
  return { contacts: { ...contacts, emails: [...own, ...guessed], owner }, words };
}

/**
 * The site is a portal: it contains no address of this business, and its domain must not identify the next
 * business that is found there.
 */
function dropSharedDomain(candidate: ProspectCandidate): void {
  const site = `domain:${candidate.domain}`;
  candidate.identityKeys = candidate.identityKeys.filter((key) => key !== site);
  candidate.domain = null;
}

function questionAbout(
  { company, name, domain, siteUrl, evidence }: ProspectCandidate,
  emails: EmailCandidate[],
  passages: string[],
  words: string,
): string {
  const addresses = emails.map(
    ({ email, beside }, index) => `${index + 1}. ${email}${beside ? `, in these words: "${beside}"` : ''}`,
  );
  const known = [
    `Business: ${oneLine(company || name || domain || '')}`,
    company && name && `Person: ${oneLine(name)}`,
    evidence && `How it was found:\n${evidence}`,
    `Its site: ${siteUrl || domain}`,
    `Addresses there:\n${addresses.join('\n') || 'none'}`,
    passages.length > 0 && `Where it may name people:\n${passages.map((text) => `- "${text}"`).join('\n')}`,
    words && `What it says:\n${words}`,
  ];
  return `${material(known.filter(Boolean).join('\n\n'))}\n\nWhich of this is the business's own, and who runs it?`;
}

/** In the order of the answer. Small models give the address in place of its number. */
function addressesOf(answer: unknown, shown: EmailCandidate[]): EmailCandidate[] {
  const own = new Map<string, EmailCandidate>();
  for (const item of Array.isArray(answer) ? answer : []) {
    const {
      number,
      address = number,
      whose,
      reader,
    } = isRecord(item) ? item : ({} as Record<string, unknown>);
    const found =
      shown[Number(number) - 1] ?? shown.find(({ email }) => email === textIn(address).toLowerCase());
    if (!found || !/^own\b/i.test(textIn(whose)) || own.has(found.email)) continue;
    const name = textIn(reader).trim();
    const isTheirs = name && (isNamedIn(found.beside ?? '', name) || isNamedAfter(found.email, name));
    own.set(found.email, isTheirs ? { ...found, reader: name } : found);
  }
  return [...own.values()];
}

const NAME = /^\p{L}[\p{L}\p{N}_'’.-]* \p{L}[\p{L}\p{N}_'’. -]*$/u;

/**
 * Models also know founders of other companies, so only a name that occurs in the text counts. The words
 * around it are kept.
 */
function personIn({ name, role, words }: Record<string, unknown>, told: string[]): Person | null {
  const called = textIn(name).trim();
  const places = told.filter((line) => isNamedIn(line, called));
  if (!NAME.test(called) || places.length === 0) return null;
  const copied = textIn(words).trim();
  const isCopied = copied && places.some((line) => line.includes(copied));
  const [last] = called.split(' ').slice(-1);
  const start = Math.max(0, places[0].toLowerCase().indexOf(last.toLowerCase()) - LONGEST_PROOF / 2);
  const proof = isCopied ? copied : places[0].slice(start);
  return { name: called, role: roleIn(role), words: proof.slice(0, LONGEST_PROOF) };
}
