// From a business to the address that its e-mail goes to: what its site shows, then what follows from the
// name of the person who runs it, then a shared inbox where the user allows those.

import { type EmailStore, enrichEmail, isNamedAfter } from '../../email/email.ts';
import { several } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import {
  type EmailCandidate,
  hasMx,
  isRoleAddress,
  personalAddresses,
  type VerifiedEmail,
  verifyEmail,
} from './addresses.ts';
import type { Person, ProspectCandidate, ResearchContext, SiteContacts } from './candidate.ts';
import { placeLine, withoutThreats } from './dossier.ts';
import { bareName, isName, isSamePerson } from './people/names.ts';
import {
  detectPatternKey,
  findPersonForCompany,
  mayGuess,
  namePatternCandidates,
  researchPerson,
} from './people/people.ts';

export type { Person } from './candidate.ts';

export interface Choice {
  verified: VerifiedEmail | null;
  /** `db` counts the paid look-ups. */
  person: Person | null;
}

export type Looking = ResearchContext & { db: EmailStore };

/** `contacts` are the business's own. What is found out on the way is added to the candidate's research. */
export async function chooseAddress(
  candidate: ProspectCandidate,
  contacts: SiteContacts,
  context: Looking,
): Promise<Choice> {
  const { knownEmail, domain } = candidate;
  const shown: EmailCandidate[] = [
    ...(knownEmail ? [{ email: knownEmail, method: 'scraped' as const, confidence: 0.95 }] : []),
    ...contacts.emails.filter(({ method }) => method !== 'pattern'),
  ];
  let person = namedPerson(candidate) ?? contacts.owner ?? null;
  let verified = await firstVerified(ownAddressFirst(personalAddresses(shown), person), context);
  if (!verified && domain) {
    person ??= await findPerson(candidate, contacts, context);
    if (person) {
      verified = await addressOf(person, domain, candidate, contacts, context);
      await learnAbout(person, candidate, context);
    }
  }
  if (!verified && context.config.allowRoleAddresses === true) {
    const guessed = contacts.emails.filter(({ method }) => method === 'pattern');
    verified = await firstVerified(
      [...shown.filter(({ email }) => isRoleAddress(email)), ...guessed],
      context,
    );
  }
  return { verified, person };
}

/**
 * Father and daughter can share "j.huber", so the words next to an address count more than the address
 * itself.
 */
export const isReadBy = ({ email, reader }: EmailCandidate, { name }: Person): boolean =>
  reader ? isSamePerson(reader, name) : isNamedAfter(email, name);

export const ownAddressFirst = (emails: EmailCandidate[], person: Person | null): EmailCandidate[] =>
  person
    ? emails.toSorted((one, other) => Number(isReadBy(other, person)) - Number(isReadBy(one, person)))
    : emails;

/** The first address that passes the checks. Guessed ones come last. */
export async function firstVerified(
  candidates: EmailCandidate[],
  context: ResearchContext,
): Promise<VerifiedEmail | null> {
  const { unanswered } = context;
  for (const candidate of candidates) {
    if (isGuess(candidate) && !(await mayGuess(context))) {
      say(context, 'What is left are guessed addresses, which your contact rules do not allow.');
      return null;
    }
    const verified = await verifyEmail(candidate, async (domain) => {
      const takesMail = await hasMx(domain);
      if (takesMail === null) unanswered();
      return takesMail;
    });
    if (verified) return verified;
  }
  return null;
}

export const isGuess = ({ method }: EmailCandidate) => method === 'pattern' || method === 'pattern-name';

/** Sources may give a user name in place of a real name. That is no name to greet somebody with. */
const namedPerson = ({ name, title }: ProspectCandidate): Person | null =>
  name && isName(name) ? { name, role: title ?? null } : null;

export async function findPerson(
  candidate: ProspectCandidate,
  contacts: SiteContacts,
  context: ResearchContext,
): Promise<Person | null> {
  const { company, domain, location, source } = candidate;
  if (!domain || contacts.owner) return contacts.owner ?? null;
  say(context, `Searching the web for who runs ${company || domain}...`);
  // The user's notes on a person from a list say nothing about other people at the company.
  const known = [placeLine(location, source), source !== 'csv-list' && candidate.evidence]
    .filter(Boolean)
    .join('\n');
  const found = await findPersonForCompany(company, domain, context, known);
  if (!found) return null;
  const { name, role, evidence, linkedinUrl } = found;
  candidate.research = {
    ...candidate.research,
    personEvidence: evidence,
    linkedinUrl: candidate.research?.linkedinUrl ?? linkedinUrl ?? undefined,
  };
  const sources = several(evidence.length, 'supporting source');
  say(context, `Found ${name}${role ? ` (${role})` : ''} — ${sources}.`);
  return { name, role, isHearsay: true };
}

export async function addressOf(
  person: Person,
  domain: string,
  { company }: ProspectCandidate,
  { emails }: SiteContacts,
  context: Looking,
): Promise<VerifiedEmail | null> {
  const { name } = person;
  const takesMail = await hasMx(domain);
  if (takesMail === null) context.unanswered();
  if (takesMail) {
    // "anna@" may be a colleague's.
    const isFree = ({ email }: EmailCandidate) =>
      emails.every((shown) => shown.email !== email || isReadBy(shown, person));
    const guesses = namePatternCandidates(name, domain, detectPatternKey(emails, domain)).filter(isFree);
    const verified = await firstVerified(guesses, context);
    if (verified) return verified;
  }
  const looked = await enrichEmail({ fullName: bareName(name), domain, company }, context);
  const verified = looked && (await firstVerified([looked], context));
  return verified ? { ...verified, provider: looked.provider } : null;
}

export async function learnAbout(
  { name }: Person,
  candidate: ProspectCandidate,
  context: ResearchContext,
): Promise<void> {
  const { company, domain, research } = candidate;
  const linkedinUrl = research?.linkedinUrl;
  const personObservations = await researchPerson({ name, company, domain, linkedinUrl }, context);
  if (personObservations) candidate.research = { ...research, personObservations };
}

/** The person who reads the address, if known. It need not be the one who runs the business. */
export function readerOf(
  { verified, person }: Choice,
  { knownEmail }: ProspectCandidate,
  { emails }: Pick<SiteContacts, 'emails'>,
): Person | null {
  if (!verified) return null;
  const { email, method } = verified;
  const reader = emails.find((one) => one.email === email)?.reader;
  if (reader && !(person && isSamePerson(reader, person.name))) return { name: reader, role: null };
  if (!person) return null;
  const isTheirs =
    reader !== undefined ||
    method === 'pattern-name' ||
    method === 'enrichment' ||
    email === knownEmail?.trim().toLowerCase() ||
    isNamedAfter(email, person.name);
  return isTheirs ? person : null;
}

/** Why this address, as a sentence for the user: what was guessed is called a guess. */
export function emailChoiceLine(
  { email, method, confidence, provider }: VerifiedEmail,
  { domain, knownEmail }: Pick<ProspectCandidate, 'domain' | 'knownEmail'>,
  { emails }: Pick<SiteContacts, 'emails'>,
  person: Person | null,
): string {
  const [local, host] = email.split('@');
  const where = domain || host;
  if (method === 'mailto' || method === 'scraped') {
    const found = emails.find((one) => one.email === email);
    if (!found && email === knownEmail?.trim().toLowerCase()) return 'Address found on their public profile.';
    const page = found?.foundOn ? ` (${found.foundOn === '/' ? 'home' : found.foundOn} page)` : '';
    const said = withoutThreats(found?.beside ?? '');
    return `Address found on ${where}${page}${said ? `: "${said}"` : '.'}`;
  }
  if (method === 'pattern-name') {
    return `Guessed from ${person?.name ?? 'their'} name — ${where} accepts mail (MX-checked).`;
  }
  if (method === 'enrichment') {
    return `Found via ${provider ?? 'enrichment'} lookup for ${person?.name ?? 'this person'}.`;
  }
  if (method === 'pattern') {
    return `No personal address found — using the company's public ${local}@ inbox.`;
  }
  return `Chosen with ${Math.round(confidence * 100)}% confidence.`;
}
