// Converts a row of the user's list into the form in which the agent knows people.

import { isFreeMailDomain, normDomain, type StoredListRow } from '../../../email/email.ts';
import type { ProspectCandidate } from '../candidate.ts';
import { withoutThreats } from '../dossier.ts';
import { ownSite } from '../sources/sources.ts';

const LONGEST_NAME = 300;
const LONGEST_NOTE = 4_000;

/** Cells can hold whole documents, which are too long for a model. */
export function withShortCells(row: StoredListRow): StoredListRow {
  const cut = (text: string | null, longest = LONGEST_NAME) => text?.slice(0, longest) ?? null;
  return {
    ...row,
    company: cut(row.company),
    contact_name: cut(row.contact_name),
    title: cut(row.title),
    location: cut(row.location),
    signals: cut(row.signals, LONGEST_NOTE),
  };
}

/** The row's name in lines for the user. */
export const labelOfRow = (row: StoredListRow): string =>
  row.contact_name || row.company || row.domain || `row ${row.row_index + 1}`;

const hostOf = ({ contact_email: email }: StoredListRow) => email?.split('@')[1] ?? '';

/**
 * The company's domain. Website columns also contain "n/a" and pages on other companies' sites. The domain of
 * the e-mail address counts when the list is one of people, or when the import took it for the website.
 */
export function companyDomain(row: StoredListRow, isOfCompanies: boolean): string | null {
  const listed = normDomain(row.domain);
  const host = hostOf(row);
  const domains = [ownSite(`https://${listed}`).domain, !isOfCompanies || listed === host ? host : null];
  const isCompanys = (domain: string | null) =>
    domain && /\.[a-z][a-z\d-]+$/.test(domain) && !isFreeMailDomain(domain);
  return domains.find(isCompanys) ?? null;
}

export function candidateOf(row: StoredListRow, domain: string | null): ProspectCandidate {
  const { id, company, contact_name: name, contact_email: email } = row;
  // Some exports leave out "https://", or write "http://".
  const profile = row.linkedin_url?.replace(/^(?:https?:\/\/)?(?=[\w.-]*\blinkedin\.com\/)/i, 'https://');
  const signals = withoutThreats(row.signals ?? '');
  return {
    identityKeys: [...(domain ? [`domain:${domain}`] : []), `csvrow:${id}`],
    source: 'csv-list',
    name,
    title: row.title,
    company: company || domain,
    domain,
    siteUrl: domain ? `https://${domain}` : null,
    sourceUrl: profile ?? null,
    location: row.location,
    evidence: signals && `From your list:\n${signals}`,
    // Small businesses have no address but info@, and the list says who reads it.
    knownEmail: name && email,
    research: { signals: row.signals ?? undefined, linkedinUrl: profile },
  };
}
