// People in the site's lists: results of a people search, and the user's own connections. Page functions
// return the lines of each row; they are interpreted here.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { linkedinSlug } from '../../shared/shared.ts';
import { actOnPage, type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { connectionsUrl } from './addresses.ts';
import { visit } from './navigation.ts';
import { scrollDown } from './results.ts';

export interface FoundPerson {
  profileUrl: string;
  name: string;
  /** The line below the name; empty when the list shows none. */
  headline: string;
  /** What the list says about the person: what they wrote, or what they do. */
  hook: string;
  /** The degree of connection; undefined when the list does not show it. */
  degree?: '1st' | '2nd' | '3rd';
}

export interface ListedPerson {
  href: string;
  /** The text of the link to the profile. */
  link: string;
  /** All lines of the row. */
  lines: string[];
}

const MAX_FOUND = 12;
const CONNECTIONS = 40;
const MAX_STEPS = 14;
const MORE_MS = 4000;

const RESULT_ROW =
  'li, [data-chameleon-result-urn], .reusable-search__result-container, [data-view-name*="search-entity-result"]';
const CONNECTION_ROW = 'li, [data-view-name], .mn-connection-card';

export async function searchPeople(page: Page, url: string): Promise<FoundPerson[]> {
  await visit(page, url);
  for (const by of [900 + Math.random() * 400, 900]) {
    await actOnPage(page, scrollDown, by);
    await pause(1400 + Math.random() * 900);
  }
  return peopleIn(await readPage(page, readRows, RESULT_ROW)).slice(0, MAX_FOUND);
}

/**
 * The user's next connections, and the position where the next call should continue: 0 after the last ones.
 */
export async function readConnections(
  page: Page,
  offset: number,
): Promise<{ people: FoundPerson[]; start: number; nextOffset: number }> {
  await visit(page, connectionsUrl);
  let found: FoundPerson[] = [];
  for (let step = 0; step < MAX_STEPS; step++) {
    await actOnPage(page, scrollDown, 1400);
    await pause(1200 + Math.random() * 700);
    // Wait for more rows. If the list loads slowly, it would seem to end here, and would be read from the
    // beginning each time.
    const longer = await waitFor(
      async () => {
        const now = connectionsIn(await readPage(page, readRows, CONNECTION_ROW));
        return now.length > found.length && now;
      },
      { ms: MORE_MS },
    );
    if (!longer) break;
    found = longer;
    // Read one more than needed, to see whether the list continues.
    if (found.length > offset + CONNECTIONS) break;
  }
  const { start, slice, nextOffset } = connectionWindow(found, offset);
  return { people: slice, start, nextOffset };
}

export function connectionWindow<Row>(rows: Row[], offset: number) {
  const start = offset < rows.length ? Math.max(0, offset) : 0;
  const slice = rows.slice(start, start + CONNECTIONS);
  const end = start + slice.length;
  return { start, slice, nextOffset: end >= rows.length ? 0 : end };
}

/** The results of a search, each person once. */
export function peopleIn(rows: ListedPerson[]): FoundPerson[] {
  return once(rows, ({ link, lines, href }) => {
    const name = cleanName(link).replace(/\s+View.*$/, '');
    if (!name || name.length > 100 || /^linkedin member$/i.test(name)) return undefined;
    const own = lines.findIndex((line) => line.startsWith(name));
    const below = lines.slice(own + 1);
    const headline = (below.find((line) => line.length > 1 && !FRAME.test(line)) ?? '').slice(0, 200);
    const degree = degreeFrom([link, ...below].join('\n'));
    return { profileUrl: href, name, headline, hook: headline, degree };
  });
}

function connectionsIn(rows: ListedPerson[]): FoundPerson[] {
  return once(rows, ({ href, link, lines }) => {
    const [name = cleanName(link), headline = ''] = lines;
    const hook = lines.slice(0, 3).join(' | ');
    return name ? { profileUrl: href, name, headline, hook, degree: '1st' } : undefined;
  });
}

function once(rows: ListedPerson[], read: (row: ListedPerson) => FoundPerson | undefined): FoundPerson[] {
  const people = new Map<string, FoundPerson>();
  for (const row of rows) {
    const slug = linkedinSlug(row.href);
    const person = slug && !people.has(slug) ? read(row) : undefined;
    if (slug && person) people.set(slug, person);
  }
  return [...people.values()];
}

/** Lines of a row that the site adds, and that are not about the person. */
const FRAME =
  /^([•·]|(1st|2nd|3rd)\+?\b|status is|(message|connect|follow|following|pending)\b|view\b.*profile)/i;

/** The name without the badges that the link also contains. */
export const cleanName = (link: string): string =>
  link
    .trim()
    .split('\n')[0]
    .replace(/\s+(premium|verified) profile.*$/i, '')
    .replace(/\s+•\s*(1st|2nd|3rd\+?).*$/i, '')
    .trim();

const BADGES = [
  /^[•·]?\s*(1st|2nd|3rd)\+?( degree( connection)?)?$/i,
  /[•·]\s*(1st|2nd|3rd)\+?(?!\w)/i,
  /\b(1st|2nd|3rd)\+?\s+degree\b/i,
];

/** The degree of connection to the user. "1st time founder" is not one. */
export function degreeFrom(text: string): FoundPerson['degree'] {
  for (const line of text.split('\n')) {
    for (const badge of BADGES) {
      const degree = badge.exec(line.trim())?.[1];
      if (degree) return degree.toLowerCase() as FoundPerson['degree'];
    }
  }
  return undefined;
}

function readRows(dom: Dom, rows: string): ListedPerson[] {
  return dom.findAll('a[href*="/in/"]', dom.find('main') ?? document.body).map((link) => {
    const row = link.closest<HTMLElement>(rows) ?? link.parentElement;
    const lines = dom
      .linesOf(row)
      .split('\n')
      .map((line) => line.trim());
    return { href: (link as HTMLAnchorElement).href, link: dom.linesOf(link), lines: lines.filter(Boolean) };
  });
}
