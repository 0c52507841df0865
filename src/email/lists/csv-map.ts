// Decides which column of a list contains what, and reads a row accordingly.

import type { ColumnMapping, ListType } from '../../shared/shared.ts';
import { isNamedAfter } from '../name-in-address.ts';
import { companyDomainOf, isFreeMailDomain, type ListRowInput, normDomain } from '../store/store.ts';
import { addressesInCell, nameBesideAddress } from './cell-addresses.ts';
import { cellText } from './cell-text.ts';
import type { ToldColumns } from './column-question.ts';
import { type Field, isCalled, isEnglish, partNames } from './other-headers.ts';
import { isAboutConsent, isYesOrNo } from './refusals.ts';

export const URL_RE = /^(?:https?:\/\/)?(?:[a-z\d-]+\.)+[a-z]{2,}(?:\/\S*)?$/i;
const LINKEDIN = /linkedin\.com\//i;
const SNIFFED_SHARE = 0.6;

/**
 * The order matters: fields with precise patterns choose their columns before those whose patterns match a
 * lot.
 */
const HEADERS: Record<Field, RegExp> = {
  externalRef: /tarvo[\s_-]*(?:id|ref)/i,
  email: /(?:^|[^a-z])e-?mail/i,
  linkedinUrl: /linkedin/i,
  website: /website|domain|site|homepage|company\s*url|web\s*address|^url$/i,
  firstName: /first[\s_-]*name|^fname$/i,
  lastName: /last[\s_-]*name|surname|^lname$/i,
  title: /title|role|position|designation|job/i,
  location: /location|city|state|country|region(?!al)|hq|headquarter|\bgeo\b/i,
  // "Contacted" is no name, and "Ne pas contacter" is none either.
  contactName: /^name$|^full[\s_-]*name$|contact(?!e[dr]|ar|é)|founder|person|owner|ceo/i,
  company: /company|organi[sz]ation|account|business|employer|firm/i,
};
const FIELDS = Object.keys(HEADERS) as Field[];
const SIGNALS =
  /funding|round|raised|amount|invest|series|note|signal|description|about|industry|news(?!letter)|announce/i;

const CONTENTS = {
  email: (value: string) => addressesInCell(value).length > 0,
  linkedinUrl: (value: string) => LINKEDIN.test(value),
  website: (value: string) => URL_RE.test(value),
} satisfies Partial<Record<Field, (value: string) => boolean>>;
const TOLD_BY_CONTENT = Object.keys(CONTENTS) as (keyof typeof CONTENTS)[];
/** What the cells of a column are. `answer`: yes or no. */
type Kind = Field | 'number' | 'answer';
const NO_NUMBERS: Field[] = ['company', 'contactName', 'firstName', 'lastName', 'title'];
/** Phone numbers, dates and database keys. These are never names, whatever the column's header says. */
const NUMBER = /^\P{L}+$|^(?=\S*\d)\S{12,}$/u;

/** "Account Type" names no account, and "Preferred contact method" no contact. */
const PROPERTY =
  /(?:type|status|stage|source|method|channel|reason|category|segment|industry|size|revenue|tier|level|score|rating|priority|language)$/i;
const NO_PROPERTIES: Field[] = ['company', 'contactName'];
const WHOLE_NAME = /^(?:full[\s_-]*)?name$/i;
/** In exports of CRM systems, the "owner" is often the user's own colleague who looks after the customer. */
const NO_OWNER = /^(?!.*owner)/is;
/** A colleague looks after several customers. Somebody with several orders or houses stands beside one address. */
const CUSTOMERS_EACH = 2;
/** If there is also a "Job Title", this column contains "Mr." and "Dr.", as in address books. */
const SALUTATION = /^title$/i;
const PLACES = /location|city|town|state|province|country|region/g;
/** What a place describes: "Company City" goes with "Company Country", but not with "City". */
const placeOf = (header: string) =>
  isCalled('location', header) ? '' : header.toLowerCase().replace(PLACES, '').replace(/\P{L}/gu, '');

/** `told` is what the model said about columns that are not known by their names. */
export function suggestMapping(
  headers: string[],
  sampleRows: string[][] = [],
  told?: ToldColumns,
): ColumnMapping {
  const kinds = headers.map((_, column) => sniffColumn(sampleRows.map((row) => row[column] ?? '')));
  // "Do not contact" names no contact. "Opt-in email" may contain the addresses, though.
  const noEmails = [...headers.keys()].filter(
    (column) => kinds[column] !== 'email' && (told?.refusals.has(column) || isAboutConsent(headers[column])),
  );
  const claimed = new Set(noEmails);
  const mapping: ColumnMapping = {
    company: null,
    website: null,
    contactName: null,
    firstName: null,
    lastName: null,
    email: null,
    title: null,
    linkedinUrl: null,
    externalRef: null,
    location: null,
    signals: [],
    noEmails,
    confidence: 'low',
  };
  const isCompany = (header: string) => HEADERS.company.test(header) || isCalled('company', header);
  const customers = [
    (column: number) => kinds[column] === 'email',
    (column: number) => kinds[column] === 'website',
    (column: number) => isCompany(headers[column]),
  ]
    .map((tellsApart) => headers.findIndex((header, column) => NO_OWNER.test(header) && tellsApart(column)))
    .find((column) => column >= 0);
  const areOfColleagues = (column: number) => {
    const named = sampleRows.filter((row) => cellText(row[column]));
    const countOf = (one: number) => new Set(named.map((row) => cellText(row[one]))).size;
    return (
      named.length > 0 && customers !== undefined && countOf(column) * CUSTOMERS_EACH <= countOf(customers)
    );
  };
  const isColleague = (column: number) => !NO_OWNER.test(headers[column]) && areOfColleagues(column);
  const take = (field: Field, isMeant: (column: number) => boolean) => {
    const column = headers.findIndex(
      (_, column) => !claimed.has(column) && isMeant(column) && !isColleague(column),
    );
    if (column < 0) return;
    mapping[field] = column;
    claimed.add(column);
  };

  const fits = (field: Field, kind: Kind | undefined) => {
    // "Unsubscribed from email" does not contain the addresses if another column does.
    if (field === 'email' && kinds.includes('email')) return kind === 'email';
    if (kind === 'number') return !NO_NUMBERS.includes(field);
    // "NO" is also Norway.
    return kind === 'answer' ? field === 'location' : (kind ?? field) === field;
  };
  const takeByHeader = (says: (field: Field, header: string, column: number) => boolean) => {
    for (const field of FIELDS) {
      if (mapping[field] !== null) continue;
      const isMeant = (column: number) => {
        return fits(field, kinds[column]) && says(field, headers[column], column);
      };
      if (field === 'contactName') {
        const hasParts = mapping.firstName !== null && mapping.lastName !== null;
        const surely = hasParts ? WHOLE_NAME : NO_OWNER;
        take(field, (column) => isMeant(column) && surely.test(headers[column]));
        if (hasParts || mapping[field] !== null) continue;
      }
      // The values count before the header: some exports have "Company Name for Emails" before "Email".
      const isSure = (column: number) => kinds[column] === field && isMeant(column);
      take(field, (column) => isSure(column) && NO_OWNER.test(headers[column]));
      if (mapping[field] === null) take(field, isSure);
      if (mapping[field] === null) {
        take(field, (column) => isMeant(column) && !SALUTATION.test(headers[column]));
      }
      if (mapping[field] === null) take(field, isMeant);
    }
  };
  takeByHeader(
    (field, header) =>
      HEADERS[field].test(header) && !(NO_PROPERTIES.includes(field) && PROPERTY.test(header.trim())),
  );
  for (const field of TOLD_BY_CONTENT) {
    if (mapping[field] === null) take(field, (column) => kinds[column] === field);
  }
  const english = new Set(headers.filter((_, column) => isEnglish(column, headers, sampleRows)));
  const isForeign = (field: Field, header: string) => !english.has(header) && isCalled(field, header);
  takeByHeader(isForeign);
  takeByHeader(
    (field, _, column) =>
      told?.fields.get(column) === field && !(field === 'contactName' && areOfColleagues(column)),
  );
  partNames(mapping, headers, sampleRows);

  const takeMore = (isMeant: (header: string, column: number) => boolean) => {
    const columns = [...headers.keys()].filter(
      (column) => !claimed.has(column) && isMeant(headers[column], column),
    );
    for (const column of columns) claimed.add(column);
    return columns;
  };
  const { email, location } = mapping;
  if (email !== null) {
    // A column for second addresses counts even if it is empty in the sample, since few people have one.
    const isEmpty = (column: number) => sampleRows.every((row) => !cellText(row[column]));
    mapping.moreEmails = takeMore(
      (header, column) =>
        /e-?mail/i.test(header) && NO_OWNER.test(header) && (kinds[column] === 'email' || isEmpty(column)),
    );
  }
  if (location !== null) {
    const place = placeOf(headers[location]);
    const isPlace = (header: string) => HEADERS.location.test(header) || isForeign('location', header);
    mapping.morePlaces = takeMore(
      (header, column) => kinds[column] === undefined && isPlace(header) && placeOf(header) === place,
    );
  }
  mapping.signals = [...headers.keys()].filter(
    (column) =>
      !claimed.has(column) &&
      (SIGNALS.test(headers[column]) ||
        isCalled('signals', headers[column]) ||
        told?.fields.get(column) === 'signals'),
  );

  const { company, website, contactName, firstName, lastName } = mapping;
  const points =
    [company, website, email, contactName].filter((column) => column !== null).length +
    (firstName !== null && lastName !== null ? 1 : 0);
  mapping.confidence = points >= 2 ? 'high' : points === 1 ? 'medium' : 'low';
  return mapping;
}

/** What most values of a column are, whatever its header says. */
function sniffColumn(values: string[]): Kind | undefined {
  const filled = values.map((value) => cellText(value)).filter(Boolean);
  if (filled.length === 0) return undefined;
  const are = (isSo: (value: string) => boolean) =>
    filled.filter(isSo).length / filled.length >= SNIFFED_SHARE;
  const told = TOLD_BY_CONTENT.find((field) => are(CONTENTS[field]));
  if (told) return told;
  return are(isYesOrNo) ? 'answer' : are((value) => NUMBER.test(value)) ? 'number' : undefined;
}

/**
 * Lists of companies may also have a column for founders, but few of its cells are filled. A list of
 * addresses only is a list of people.
 */
export function guessListType(
  { contactName, firstName, lastName, email, company, website }: ColumnMapping,
  sampleRows: string[][] = [],
): ListType {
  const column = contactName ?? (firstName === null ? null : lastName);
  if (column === null) return email !== null && company === null && website === null ? 'contact' : 'company';
  const named = sampleRows.filter((row) => cellText(row[column]));
  return named.length * 2 >= sampleRows.length ? 'contact' : 'company';
}

export type MappedRow = Record<
  | 'company'
  | 'website'
  | 'contactName'
  | 'contactEmail'
  | 'title'
  | 'linkedinUrl'
  | 'externalRef'
  | 'location'
  | 'signals',
  string | null
> & {
  /** All cells that are not empty, by their column's header. */
  raw: Record<string, string>;
};

export function applyMapping(row: string[], headers: string[], mapping: ColumnMapping): MappedRow {
  const cell = (column: number | null | undefined, wantsLink = false) =>
    typeof column === 'number' ? cellText(row[column], wantsLink) : '';
  const value = (field: Field) => cell(mapping[field], field in CONTENTS) || null;
  const names = [cell(mapping.firstName), cell(mapping.lastName)].filter(Boolean);
  const emails = [mapping.email, ...(mapping.moreEmails ?? [])]
    .map((column) => cell(column, true))
    .filter(Boolean);
  const contactName =
    (value('contactName') ?? names.join(' ')) || emails.map(nameBesideAddress).find(Boolean) || null;
  const places = [mapping.location, ...(mapping.morePlaces ?? [])].map((column) => cell(column));
  const signals = (mapping.signals ?? []).flatMap((column) =>
    cell(column) ? [`${headers[column]}: ${cell(column)}`] : [],
  );
  return {
    raw: Object.fromEntries(
      headers.flatMap((header, column) => (row[column]?.trim() ? [[header, row[column].trim()]] : [])),
    ),
    company: value('company'),
    website: value('website'),
    contactName,
    // An invalid address is kept, so that the user is told about it.
    contactEmail: ownAddress(emails.flatMap(addressesInCell), contactName) ?? emails[0] ?? null,
    title: value('title'),
    linkedinUrl: value('linkedinUrl'),
    externalRef: value('externalRef'),
    location: [...new Set(places.filter(Boolean))].join(', ') || null,
    signals: signals.join('\n') || null,
  };
}

/**
 * Chooses the person's own address, since cells also contain those of colleagues or assistants, and private
 * ones next to business ones.
 */
function ownAddress(addresses: string[], name: string | null): string | undefined {
  const fit = (address: string) =>
    (name && isNamedAfter(address, name) ? 2 : 0) + (isFreeMailDomain(address.split('@')[1]) ? 0 : 1);
  return addresses.toSorted((one, other) => fit(other) - fit(one))[0];
}

/** The row as the list stores it. Without a web site, the domain of the address may be the company's. */
export function mapCsvRow(
  row: string[],
  headers: string[],
  mapping: ColumnMapping,
  rowIndex: number,
): ListRowInput {
  const { website, ...mapped } = applyMapping(row, headers, mapping);
  // Some companies have several sites.
  const site = website?.split(/[\s,;|]+/).find((word) => URL_RE.test(word)) ?? website;
  return {
    rowIndex,
    ...mapped,
    domain: normDomain(site ?? companyDomainOf(mapped.contactEmail)) || null,
  };
}
