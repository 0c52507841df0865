// People as programs outside send them. Each is converted to a row of a list. Unusable ones are stored as
// well, with the reason.

import { EMAIL_SYNTAX, given, isRecord, type ResearchSchedule } from '../../shared/shared.ts';
import { researchSchedule } from '../campaigns/settings-reader.ts';
import { companyDomainOf, type ListRowInput } from '../store/store.ts';
import { addressesInCell } from './cell-addresses.ts';

/**
 * The message in `normalizePeople` spells out this number, so both must change together.
 */
const MAX_PEOPLE = 500;
const LONGEST_SIGNALS = 4_000;

/** `identityKeys` are all keys under which the person may already be known, the most reliable first. */
export type PushedRow = ListRowInput & { identityKeys: string[] };

/**
 * Throws only when the call as a whole is unusable. A single bad person becomes a failed row
 * instead, and the others still go through. Row indexes are the positions in the array, starting
 * at 0.
 */
export function normalizePeople(people: unknown): PushedRow[] {
  if (!Array.isArray(people) || people.length === 0) {
    throw new Error('people must contain at least one person');
  }
  if (people.length > MAX_PEOPLE) throw new Error('people may contain at most 500 entries per call');
  return people.map(normalizePerson);
}

export function normalizePerson(person: unknown, rowIndex: number): PushedRow {
  // Without keys, such an entry can neither match another person nor be matched.
  if (!isRecord(person)) {
    const raw = person as object;
    return { rowIndex, raw, identityKeys: [], status: 'failed', failReason: 'Person must be an object' };
  }
  const text = (value: unknown, longest: number) => given.text(value, longest) || null;
  // The second name is used only if the first is null or undefined. An empty `email` does not fall
  // back to `contactEmail`.
  const email = text(person.email ?? person.contactEmail, 320);
  // Text without a recognisable address is kept in lower case rather than dropped, so that
  // `objectionTo` can call it invalid instead of treating it as absent.
  const contactEmail = (email && addressesInCell(email)[0]) || (email?.toLowerCase() ?? null);
  const row: ListRowInput = {
    rowIndex,
    raw: person,
    source: text(person.source, 80)?.toLowerCase() ?? 'mcp',
    externalRef: text(person.externalId ?? person.externalRef, 300),
    company: text(person.company, 300),
    domain: hostOf(given.text(person.domain ?? person.website, 500)) || companyDomainOf(contactEmail),
    contactName: text(person.name ?? person.contactName, 300),
    contactEmail,
    title: text(person.title, 300),
    linkedinUrl: profileOf(given.text(person.linkedinUrl ?? person.linkedinURL, 2_000)),
    signals: signalsIn(person.signals),
    location: text(person.location, 500),
  };
  const failReason = objectionTo(row);
  const keys = identityKeys(row);
  // The strongest key becomes `identityKey`, or a substitute such as "row:7" if there is none.
  // Without an objection no `status` is set at all, and `screened` relies on that to tell usable
  // rows from failed ones.
  return {
    ...row,
    identityKeys: keys,
    identityKey: keys[0] ?? `row:${rowIndex}`,
    ...(failReason && { status: 'failed', failReason }),
  };
}

/**
 * A malformed address fails the row even if a company or profile link would identify the person. A
 * missing one is fine as long as one of the others is there.
 */
function objectionTo({ contactEmail, contactName, domain, company, linkedinUrl }: ListRowInput) {
  if (contactEmail && !EMAIL_SYNTAX.test(contactEmail)) return 'Invalid email address';
  if (!contactName) return 'Person name is required';
  return contactEmail || domain || company || linkedinUrl
    ? undefined
    : 'Add an email, company, domain, or LinkedIn URL';
}

/**
 * The prefixes keep keys of different kinds apart. Source "crm", reference "A7", name "Jo Lee" and
 * domain "acme.test" give "x:crm:a7" and "n:jo lee|o:acme.test".
 */
export function identityKeys(row: Omit<ListRowInput, 'rowIndex'>): string[] {
  const { source, externalRef, contactEmail, linkedinUrl, contactName } = row;
  // The domain takes precedence, so a row with a domain and one with only a company name get
  // different name keys.
  const organisation = row.domain || row.company;
  const keys = [
    source && externalRef && `x:${source}:${externalRef.toLowerCase()}`,
    contactEmail && EMAIL_SYNTAX.test(contactEmail) && `e:${contactEmail.toLowerCase()}`,
    linkedinUrl && `l:${linkedinUrl}`,
    contactName && organisation && `n:${contactName.toLowerCase()}|o:${organisation.toLowerCase()}`,
  ];
  return [...new Set(keys.filter((key) => typeof key === 'string' && key !== ''))] as string[];
}

const withScheme = (address: string) => (/^https?:\/\//i.test(address) ? address : `https://${address}`);

function hostOf(address: string): string {
  if (!address) return '';
  const host = URL.parse(withScheme(address))?.hostname;
  return (host ?? address.replace(/^https?:\/\//i, '').replace(/\/.*$/, '')).replace(/^www\./i, '');
}

function profileOf(address: string): string | null {
  const url = address ? URL.parse(withScheme(address)) : null;
  if (!url) return null;
  url.hash = '';
  url.search = '';
  return url.href.replace(/\/$/, '').toLowerCase();
}

function signalsIn(value: unknown): string | null {
  // Must come before the conversion, which would turn null into the text "null".
  if (value === null || value === undefined) return null;
  const isText = typeof value === 'string';
  return given.text(isText ? value : JSON.stringify(value), LONGEST_SIGNALS) || null;
}

/** When the people are worked on, and how many of them. Throws a message about anything invalid. */
export function schedule(input: Record<string, unknown> = {}) {
  // Only null and undefined get the fallback. The text "15" counts as 15, while 7.5 and words are
  // refused. Empty text becomes 0, which is below each minimum used here.
  const whole = (name: string, fallback: number, min: number, max: number) => {
    const value = Number(input[name] ?? fallback);
    if (!Number.isInteger(value) || value < min || value > max) {
      throw new Error(`${name} must be between ${min} and ${max}`);
    }
    return value;
  };
  const intervalMinutes = whole('intervalMinutes', 30, 5, 1440);
  const batchSize = whole('batchSize', 1, 1, 25);
  const dailyProspectQuota = whole('dailyProspectQuota', 10, 1, 100);
  // Seconds are ignored.
  const [windowStart, windowEnd] = [input.windowStart, input.windowEnd].map((time) => given.text(time, 5));
  const hours = researchSchedule({ windowStart, windowEnd });
  if (!hours) throw new Error('windowStart and windowEnd must use 24-hour HH:MM format');
  return {
    researchSchedule: { ...hours, enabled: true, intervalMinutes, batchSize } satisfies ResearchSchedule,
    dailyProspectQuota,
  };
}
