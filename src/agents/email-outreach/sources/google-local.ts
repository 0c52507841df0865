// Finds local businesses on Google Maps, with one search in each run and at a human pace: Google quickly
// suspects robots.

import type { Page } from 'puppeteer-core';
import { safeGoto, withCdpTimeout } from '../../../browser/browser.ts';
import { google, readPage } from '../../../sites/sites.ts';
import { rest, say } from '../../common/common.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';
import { wholeWords } from '../people/company-matcher.ts';
import { type DiscoveryAdapter, lines, nextOf } from './adapter.ts';
import { ownSite } from './own-site.ts';

const MAP_MS = 45_000;
const NEWS_MS = 30_000;
const READ_MS = 10_000;
const MIN_PASSES = 3;
const DEPTHS = 3;
const MAX_CANDIDATES = 10;

const NEWS_DAYS = 2;
const MAX_NEWS = 8;
const LONGEST_NEWS = 200;
const NEWS_EACH = 2;

export const googleLocal: DiscoveryAdapter = {
  id: 'google-local',
  label: 'Google Maps (local businesses)',
  needsPage: true,

  async discover(page, context) {
    const queries = context.config.localSearchQueries ?? [];
    if (queries.length === 0 || !page || context.budget.pagesLeft <= 0) return [];
    const walk = Math.floor(context.state.perSourceOffsets.gl / queries.length);
    const query = nextOf(context, 'gl', queries);
    say(context, `🗺️ Searching Google Maps: "${query}"`);
    const cards = await readMap(page, query, MIN_PASSES + (walk % DEPTHS), context);
    say(context, `🗺️ Found ${cards.length} local businesses for "${query}"`);
    if (cards.length === 0) return [];

    const news = await fetchNewsBlurbs(page, query, context);
    const found: ProspectCandidate[] = [];
    for (const card of cards) {
      if (found.length === MAX_CANDIDATES) break;
      const candidate = candidateOf(card, query, news);
      if (candidate && context.accept(candidate)) found.push(candidate);
    }
    return found;
  },
};

/** Returns each business once, with the data that was read first. */
async function readMap(page: Page, query: string, passes: number, context: DiscoveryContext) {
  await open(page, google.mapsSearchUrl(query), MAP_MS, context);
  await rest(context, between(3_500, 8_500));
  const cards = new Map<string, google.MapsCard>();
  for (let pass = 0; pass < passes && !context.config.shouldStop?.(); pass++) {
    for (const card of await google.scrapeMapsCards(page)) {
      if (!cards.has(card.name)) cards.set(card.name, card);
    }
    await google.scrollMapsList(page);
    await rest(context, between(2_000, 5_000));
    google.checkForCaptcha(page);
  }
  return [...cards.values()];
}

/** What newspapers write about these and similar businesses. Never throws: an e-mail can do without it. */
async function fetchNewsBlurbs(page: Page, query: string, context: DiscoveryContext): Promise<string[]> {
  const key = `gnews:${query.toLowerCase()}`;
  const known = context.cacheGet<string[]>(key, NEWS_DAYS);
  if (known) return known;
  if (context.budget.pagesLeft <= 0 || context.config.shouldStop?.()) return [];
  try {
    await open(page, google.newsSearchUrl(query), NEWS_MS, context);
    await rest(context, between(1_500, 4_500));
    const items = await withCdpTimeout(() => readPage(page, google.readNews), READ_MS, 'read page');
    const news = items.slice(0, MAX_NEWS).map(({ text }) => text.slice(0, LONGEST_NEWS));
    context.cacheSet(key, news);
    return news;
  } catch {
    return [];
  }
}

async function open(page: Page, url: string, timeout: number, { config, bumpPages }: DiscoveryContext) {
  const { onStall } = config;
  // Counted even when Google refuses the page.
  try {
    await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout, onStall }, 'google-local');
  } finally {
    bumpPages();
  }
  google.checkForCaptcha(page);
  if (google.asksForConsent(page)) {
    throw new Error(
      "Google asks about cookies first. Open Google Maps in the agents' browser and answer once; the next run goes on from there.",
    );
  }
}

const between = (min: number, max: number) => min + Math.random() * (max - min);

/** Undefined when the business gives somebody else's site as its own. */
function candidateOf(card: google.MapsCard, query: string, news: string[]): ProspectCandidate | undefined {
  const { name, category, rating, snippet, placeUrl, phone } = card;
  const { siteUrl, domain } = ownSite(card.siteUrl);
  if (card.siteUrl && !siteUrl) return undefined;
  const related = news.filter((headline) => mentions(headline, name)).slice(0, NEWS_EACH);
  return {
    identityKeys: [`gmaps:${slugOf(name)}`, ...(domain ? [`domain:${domain}`] : [])],
    source: 'google-local',
    name: null,
    company: name,
    domain,
    siteUrl,
    sourceUrl: placeUrl,
    phone,
    location: query.replace(/^.*?\b(in|near|around)\b/i, '').trim() || null,
    evidence: lines(
      `Local business: ${name}${category && ` (${category})`}`,
      rating && `Maps rating: ${rating}`,
      snippet,
      related.length > 0 && `Recent local news: ${related.join(' | ')}`,
    ),
  };
}

/** Looks for the first two words of the name: one alone may be "The", which is in every other headline. */
function mentions(headline: string, name: string): boolean {
  const start = wholeWords(name).trim().split(' ').slice(0, 2).join(' ');
  return start !== '' && wholeWords(headline).includes(` ${start} `);
}

/** Names in other alphabets stay unchanged: they would lose all their letters and look alike. */
function slugOf(name: string): string {
  const lower = name.toLowerCase();
  if (/[^\P{L}\p{Script=Latin}]/u.test(lower)) return lower;
  return lower
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 60);
}
