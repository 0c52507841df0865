// People in the results of a web search: their names, and whether the result itself ties them to the company.

import type { SearchResult } from '../../../generation/generation.ts';
import { domainOf } from '../sources/sources.ts';
import { cleanName, isName } from './names.ts';

export interface NamedPerson {
  name: string;
  roleHint: string | null;
  /** The result itself ties the person to the company. */
  sourceConfirmed: boolean;
}

const LONGEST_ROLE = 80;
const LEADS =
  /\b(?:co-?founder|founder|ceo|chief executive|owner|president|managing director|managing partner|principal)\b/i;

export function peopleIn(
  { title, snippet, url }: SearchResult,
  mentions: (text: string) => boolean,
): NamedPerson[] {
  const blob = `${title} ${snippet}`;
  const isTied = mentions(blob);
  const named = (person: Omit<NamedPerson, 'sourceConfirmed'> | undefined) =>
    person && isName(person.name) ? [{ ...person, sourceConfirmed: isTied }] : [];
  const isLinkedIn = isAt(url, 'linkedin.com');
  if (isLinkedInProfile(url) || (!isLinkedIn && /\| LinkedIn/i.test(title))) {
    return named(fromLinkedInTitle(title));
  }
  // A company's own page there bears the company's name.
  if (isLinkedIn || !isTied) return [];
  if (isAt(url, 'x.com') || isAt(url, 'twitter.com') || /\/ X$/.test(title)) {
    return LEADS.test(blob) ? named(fromXTitle(title)) : [];
  }
  return fromText(blob)
    .filter(({ name }) => !mentions(name))
    .flatMap(named);
}

export const isLinkedInProfile = (url: string): boolean =>
  isAt(url, 'linkedin.com') && /^\/in\/./i.test(URL.parse(url)?.pathname ?? '');

function isAt(url: string, site: string): boolean {
  const domain = domainOf(url) ?? '';
  return domain === site || domain.endsWith(`.${site}`);
}

/** "Jane Doe - Founder - Acme | LinkedIn". */
function fromLinkedInTitle(title: string) {
  const [name, ...roles] = title
    .replace(/\s*[-–|]\s*LinkedIn\s*$/i, '')
    .replace(/\| LinkedIn.*$/i, '')
    .replace(/\s*\bon LinkedIn.*$/i, '')
    .split(/\s+[-–—]\s+/)
    .map((part) => part.trim())
    .filter(Boolean);
  return name
    ? { name: cleanName(name), roleHint: roles.join(', ').slice(0, LONGEST_ROLE) || null }
    : undefined;
}

/** "Jane Doe (@janedoe) / X". */
function fromXTitle(title: string) {
  const name = /^(.*?)\s*\(@\w+\)/.exec(title)?.[1];
  return name ? { name: cleanName(name), roleHint: null } : undefined;
}

const LONGEST_BLOB = 1_000;
const NEAR = 50;
const MOST_BEFORE = 3;
const MOST_NAMES = 5;
const ROLE = /\b(?:co-founder|cofounder|founder|ceo|owner|president)\b/gi;
const CAPITALISED = /(?<![\p{L}'’-])\p{Lu}[\p{L}'’-]+(?: \p{Lu}[\p{L}'’-]+)+/gu;

/** Names near the word for a role: "Jane Doe, founder of Acme", "Acme's CEO Jane Doe". The nearest one before it counts first. */
function fromText(blob: string): { name: string; roleHint: string }[] {
  const text = blob.slice(0, LONGEST_BLOB);
  const names = namesIn(text);
  const roles = [...text.matchAll(ROLE)].map(({ 0: role, index }) => ({
    role,
    start: index,
    end: index + role.length,
  }));
  const isNear = (from: number, to: number) =>
    to >= from && to - from <= NEAR && !/[.!?]/.test(text.slice(from, to));
  const before = roles.flatMap(({ role, start }) => {
    const name = names.findLast((one) => isNear(one.end, start));
    return name ? { name: name.name, roleHint: role } : [];
  });
  const after = roles.flatMap(({ role, end }) => {
    const name = names.find((one) => isNear(end, one.start));
    return name ? { name: name.name, roleHint: role } : [];
  });
  return [...before.slice(0, MOST_BEFORE), ...after].slice(0, MOST_NAMES);
}

/** A row of words with capital letters may begin or end with others: "About Jane Doe", "CEO Jane Doe". */
function namesIn(text: string) {
  return [...text.matchAll(CAPITALISED)].flatMap(({ 0: row, index }) => {
    const words = row.split(' ');
    for (let length = Math.min(3, words.length); length >= 2; length--) {
      for (let first = 0; first + length <= words.length; first++) {
        const name = words.slice(first, first + length).join(' ');
        if (!isName(name)) continue;
        const start = index + words.slice(0, first).join(' ').length + (first > 0 ? 1 : 0);
        return { name, start, end: start + name.length };
      }
    }
    return [];
  });
}
