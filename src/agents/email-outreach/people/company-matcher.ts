// Whether a text is about a company.

import { normDomain } from '../../../email/email.ts';

/** Subdomains and first words in titles that are not the company's name. */
const NO_COMPANY = new Set('app blog docs en get go home mail my shop store try web www'.split(' '));
/** Legal forms, which people leave out when they write about a company. */
const LEGAL = / (?:inc|llc|ltd|limited|gmbh|ag|corp|corporation|co|sa|sas|srl|spa|bv|plc|pty|oy|ab|kg) $/;
const MIN_TERM = 3;

/** Recognises a company by its name or that of its site. */
export function companyMatcher(
  company: string | null | undefined,
  domain: string | null | undefined,
): (text: string) => boolean {
  const labels = normDomain(domain).split('.');
  const site = labels.find((label) => !NO_COMPANY.has(label)) ?? '';
  const terms = [company ?? '', site]
    .filter((term) => term.length >= MIN_TERM)
    .map((term) => wholeWords(term).replace(LEGAL, ' '))
    .filter((term) => term.trim());
  return (text) => {
    const said = wholeWords(text);
    return terms.some((term) => said.includes(term));
  };
}

/** Matches whole words only: "Arc" is not found in "search". */
export const wholeWords = (text: string): string =>
  ` ${
    text
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu)
      ?.join(' ') ?? ''
  } `;
