// Google Maps: its search, and the businesses in the results.

import type { Page } from 'puppeteer-core';
import { withCdpTimeout } from '../../browser/browser.ts';
import { northAmericanNumber } from '../../shared/shared.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';

export interface MapsCard {
  name: string;
  /** The page of the business on Google Maps. */
  placeUrl: string;
  /** The web site of the business, or the address that it gives as its site. */
  siteUrl: string | null;
  phone: string | null;
  /** The rating as shown, with the number of reviews. */
  rating: string | null;
  /** Empty when the business has no category. */
  category: string;
  /** The first lines of the result. */
  snippet: string;
}

interface ShownCard {
  label: string;
  placeUrl: string;
  website: string | null;
  text: string;
}

const READ_MS = 10_000;
const MAX_CARDS = 40;
const SNIPPET_LINES = 6;
const LONGEST_SNIPPET = 300;
const LONGEST_CATEGORY = 60;

export const mapsSearchUrl = (query: string) =>
  `https://www.google.com/maps/search/${encodeURIComponent(query)}`;

/** The businesses that the list shows so far. */
export async function scrapeMapsCards(page: Page): Promise<MapsCard[]> {
  const cards = await withCdpTimeout(() => readPage(page, readCards, MAX_CARDS), READ_MS, 'read page');
  return cards.flatMap((card) => cardOf(card) ?? []);
}

/** Scrolls to the end of the list, so that it loads more. */
export const scrollMapsList = (page: Page) =>
  withCdpTimeout(() => actOnPage(page, scrollList), READ_MS, 'scroll list');

const scrollList: Action<[], void> = {
  scrolls: true,
  run(dom) {
    const list = dom.find('[role="feed"]');
    list?.scrollBy(0, 2 * list.clientHeight);
  },
};

/**
 * The web site of a business is mostly the only link of its card that leads away from Google. Restaurants may also
 * have one for orders.
 */
function readCards(dom: Dom, max: number): ShownCard[] {
  const isGoogles = ({ hostname }: HTMLAnchorElement) => /(^|\.)google\.[a-z.]+$/.test(hostname);
  const leadsAway = (link: HTMLAnchorElement) =>
    link.hostname !== '' && (!isGoogles(link) || link.pathname === '/url');
  /** Google also hosts sites, and shows advertisements whose links do not tell where they lead. */
  const mayLeadAway = ({ hostname, pathname }: HTMLAnchorElement) =>
    hostname !== '' && (hostname !== location.hostname || pathname === '/aclk');
  const links = dom.findAll('a[href*="/maps/place/"]').slice(0, max) as HTMLAnchorElement[];
  return links.flatMap((link) => {
    const card = (link.closest('[jsaction]') ?? link).parentElement;
    if (!card) return [];
    const others = dom.findAll('a[href]', card) as HTMLAnchorElement[];
    const away = [...others.filter(leadsAway), ...others.filter(mayLeadAway)];
    const website = away.find((other) => dom.says(other, 'google.website') === 'yes') ?? away[0];
    return {
      label: link.getAttribute('aria-label')?.trim() ?? '',
      placeUrl: link.href,
      website: website?.href ?? null,
      text: dom.linesOf(card),
    };
  });
}

function cardOf({ label, placeUrl, website, text }: ShownCard): MapsCard | undefined {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const name = label || lines[0];
  if (!name || lines.length === 0) return undefined;
  const phone = lines.map(northAmericanNumber).find(Boolean) ?? null;
  const isCategory = (line: string) =>
    line !== name &&
    line.length < LONGEST_CATEGORY &&
    /^\p{Lu}\p{Ll}/u.test(line) &&
    !(phone && line.includes(phone));
  return {
    name,
    placeUrl,
    siteUrl: behindRedirect(website),
    phone,
    rating: lines.find((line) => /^\d[.,]\d\(\d/.test(line.replace(/\s/g, ''))) ?? null,
    category: lines.find(isCategory) ?? '',
    snippet: lines.slice(0, SNIPPET_LINES).join(' · ').slice(0, LONGEST_SNIPPET),
  };
}

/** The target of a link. Some links go through a redirect of Google. */
function behindRedirect(address: string | null): string | null {
  const url = URL.parse(address ?? '');
  const isGoogles = /^(.+\.)?google\.[a-z.]+$/.test(url?.hostname ?? '') && url?.pathname === '/url';
  return (isGoogles && url?.searchParams.get('q')) || address || null;
}
