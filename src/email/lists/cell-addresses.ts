// Finds the e-mail addresses in a cell, in the many forms in which people and programs write them.

import { domainToASCII } from 'node:url';
import { EMAIL_SYNTAX } from '../../shared/shared.ts';

/** What can be around an address: "Anna <anna@…>; bo@…" and "mailto:anna@…?subject=Hi". */
const AROUND = /mailto:|\?\S*|[\s<>()[\]{}"“”„«»,;:|/\\،؛、]+/i;
const AT_THE_EDGES = /^['‘’.]+|['‘’.]+$/g;
/** Some sites write addresses like this to hide them from bots, and people copy them into their lists. */
const HIDDEN: [form: RegExp, sign: string][] = [
  [/\s{0,3}[([{]\s{0,3}(?:at|ät|@)\s{0,3}[)\]}]\s{0,3}/gi, '@'],
  [/\s{0,3}[([{]\s{0,3}(?:dot|punkt|punto|point|\.)\s{0,3}[)\]}]\s{0,3}/gi, '.'],
];
/** Invisible characters, which are often copied along from web pages. */
const UNSEEN = /\p{Cf}/gu;
/** Cells can contain whole documents, so only the beginning is searched. */
const LOOKED_AT = 2_000;

export function addressesInCell(cell: string): string[] {
  const plain = cell.slice(0, LOOKED_AT).normalize('NFKC').replace(UNSEEN, '');
  const text = HIDDEN.reduce((hidden, [form, sign]) => hidden.replace(form, sign), plain);
  return [...new Set(text.split(AROUND).flatMap(addressIn))];
}

/** Domains with non-ASCII letters are converted to the ASCII form that every mail server accepts. */
function addressIn(word: string): string[] {
  const [local, domain, more] = word.replace(AT_THE_EDGES, '').toLowerCase().split('@');
  const address = `${local}@${domainToASCII(domain ?? '')}`;
  return more === undefined && EMAIL_SYNTAX.test(address) ? [address] : [];
}

/** The name next to an address, as mail programs write it: "Anna Weber <anna@…>". */
export const nameBesideAddress = (cell: string): string | undefined =>
  /^["'\s]*([^"<>@]{2,200}?)["'\s]*<[^<>\s]+@/.exec(cell)?.[1];
