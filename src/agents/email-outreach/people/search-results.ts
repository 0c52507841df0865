// Finds people in the results of a web search: their names, and whether the result itself connects them to
// the company.

import type { SearchResult } from '../../../generation/generation.ts';
import { domainOf } from '../sources/sources.ts';
import { cleanName, isName, isNoName } from './names.ts';

export interface NamedPerson {
  name: string;
  roleHint: string | null;
  /** The result itself connects the person to the company. */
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
  // On LinkedIn, such a title is that of the company's own page.
  if (isLinkedIn || !isTied) return [];
  if (isAt(url, 'x.com') || isAt(url, 'twitter.com') || /\/ X$/.test(title)) {
    return LEADS.test(blob) ? named(fromXTitle(title)) : [];
  }
  return fromText(`${title} | ${snippet}`, mentions).flatMap(named);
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
const MAX_BEFORE = 3;
const MAX_NAMES = 5;
const ROLE = /\b(?:co-founder|cofounder|founder|ceo|owner|president)\b/gi;
const CAPITALISED = /(?<![\p{L}'’-])\p{Lu}[\p{L}'’-]+(?: \p{Lu}[\p{L}'’-]+)+/gu;

/** Names near a role: "Jane Doe, founder of Acme". The nearest name before the role is preferred. */
function fromText(blob: string, isCompany: (name: string) => boolean): { name: string; roleHint: string }[] {
  const text = blob.slice(0, LONGEST_BLOB);
  const names = namesIn(text).filter(({ name }) => !isCompany(name));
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
  return [...before.slice(0, MAX_BEFORE), ...after].slice(0, MAX_NAMES);
}

/** A row of capitalised words may begin with other words, as in "About Jane Doe" and "CEO Jane Doe". */
const namesIn = (text: string) =>
  [...text.matchAll(CAPITALISED)].flatMap(({ 0: row, index }) =>
    [...row.matchAll(/\S+/g)]
      .reduce<RegExpExecArray[][]>(
        (parts, word) => {
          if (isNoName(word[0])) parts.push([]);
          else parts.at(-1)?.push(word);
          return parts;
        },
        [[]],
      )
      .filter((words) => words.length === 2 || words.length === 3)
      .map((words) => {
        const name = words.join(' ');
        const start = index + words[0].index;
        return { name, start, end: start + name.length };
      }),
  );
