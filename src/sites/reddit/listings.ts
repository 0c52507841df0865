// Pages that list posts: the home feed, searches, and the newest posts of a subreddit.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import { type Action, actOnPage, type Dom, readPage, unlessMistaken } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled } from '../settled.ts';
import { homeUrl, subredditOf } from './addresses.ts';
import { LOAD_MS, navigate } from './navigation.ts';

/** A post as shown in a list. */
export interface ListingRow {
  /** The address without parameters. */
  url: string;
  /** At most 200 characters. */
  title: string;
  /** The first 320 characters of the post; empty for links and pictures. */
  excerpt: string;
  subreddit?: string;
  comments?: number;
  score?: number;
  /** ISO time as Reddit writes it. */
  created?: string;
  /** The author in lower case; empty when the list shows none. */
  author: string;
  stickied: boolean;
}

const DRAWN_MS = 8000;

export type TimeWindow = 'day' | 'week' | 'month' | 'year';

interface ListingOptions {
  /**
   * Whether the agent already knows the post. Known posts come last, and do not take the place of new ones.
   */
  isKnown?(post: ListingRow): boolean;
}

interface SearchConfig extends ListingOptions {
  maxPostAgeDays?: unknown;
}

/**
 * The posts of the open page in their order; with `subreddit`, only those from there. Scrolls while there are
 * fewer than `limit`. Returns an empty list on failure, but throws when the page is closed.
 */
export async function scrapeListing(
  page: Page,
  {
    subreddit,
    limit = 20,
    scrolls = 0,
    isKnown = () => false,
  }: ListingOptions & { subreddit?: string; limit?: number; scrolls?: number } = {},
): Promise<ListingRow[]> {
  const rows = new Map<string, ListingRow>();
  try {
    await waitFor(() => readSettled(page, isDrawn), { ms: DRAWN_MS });
    for (let read = 0; ; read++) {
      for (const row of await readRows(page, subreddit)) if (!rows.has(row.url)) rows.set(row.url, row);
      if (rows.size >= limit || read >= scrolls) {
        const found = [...rows.values()];
        return [...found.filter((row) => !isKnown(row)), ...found.filter(isKnown)].slice(0, limit);
      }
      await showMore(page);
    }
  } catch (error) {
    if (page.isClosed()) throw error;
    return unlessMistaken([])(error);
  }
}

/** The posts of the open list, including those further down. */
export async function readFurtherPosts(page: Page, subreddit?: string): Promise<ListingRow[]> {
  await showMore(page);
  return readRows(page, subreddit);
}

async function showMore(page: Page): Promise<void> {
  await actOnPage(page, scrollOn);
  await pause(1500);
}

async function readRows(page: Page, subreddit?: string): Promise<ListingRow[]> {
  const rows = await readPage(page, readListing, subreddit);
  return rows.map((row) => ({ ...row, subreddit: subreddit ?? subredditOf(row.url) }));
}

/** The address of a search that shows the most active discussions first. */
export function searchUrl({
  query,
  subreddit,
  time = 'week',
}: {
  query: string;
  subreddit?: string;
  time?: TimeWindow;
}): string {
  const place = subreddit ? `r/${subreddit}/` : '';
  const scope = subreddit ? '&restrict_sr=1' : '';
  return `${homeUrl}${place}search/?q=${encodeURIComponent(query)}${scope}&sort=comments&t=${time}`;
}

/** The smallest time range in Reddit's search that covers the agent's age limit. */
export function searchTimeWindow({ maxPostAgeDays }: SearchConfig): TimeWindow {
  const days = Number(maxPostAgeDays) || 30;
  if (days <= 1) return 'day';
  if (days <= 7) return 'week';
  return days <= 31 ? 'month' : 'year';
}

/**
 * Up to 20 posts from the user's feed. Like the three functions below, it returns an empty list on failure,
 * except when the site limits the account.
 */
export function scrapeHomeFeed(page: Page): Promise<ListingRow[]> {
  return list(page, homeUrl, 3500, { limit: 20, scrolls: 2 });
}

/** Up to 10 posts from all of Reddit. */
export function searchAllReddit(page: Page, query: string, config: SearchConfig): Promise<ListingRow[]> {
  const { isKnown } = config;
  return list(page, searchUrl({ query, time: searchTimeWindow(config) }), 4000, { limit: 10, isKnown });
}

/** Up to 8 posts from one subreddit. */
export function searchInSubreddit(
  page: Page,
  subreddit: string,
  query: string,
  config: SearchConfig,
): Promise<ListingRow[]> {
  const url = searchUrl({ query, subreddit, time: searchTimeWindow(config) });
  return list(page, url, 2500, { subreddit, limit: 8, isKnown: config.isKnown });
}

/** Up to 5 of the newest posts. */
export function browseSubreddit(
  page: Page,
  subreddit: string,
  options?: ListingOptions,
): Promise<ListingRow[]> {
  return list(page, `${homeUrl}r/${subreddit}/new/`, 4000, { ...options, subreddit, limit: 5 });
}

async function list(
  page: Page,
  url: string,
  waitMs: number,
  options: Parameters<typeof scrapeListing>[1],
): Promise<ListingRow[]> {
  try {
    await navigate(page, url, { timeout: LOAD_MS });
  } catch (error) {
    if (page.isClosed() || error instanceof RateLimitError) throw error;
    return [];
  }
  await pause(waitMs);
  return scrapeListing(page, options);
}

/**
 * Whether the results are shown. If a search finds nothing, the page says so; while it is loading, it says
 * nothing.
 */
function isDrawn(dom: Dom): boolean {
  const main = dom.find('main');
  return (
    dom.find('a[href*="/comments/"]', main ?? document) !== null ||
    dom.says(dom.textOf(main), 'reddit.no-results') === 'yes'
  );
}

function readListing(dom: Dom, subreddit?: string): ListingRow[] {
  const links = dom.findAll('a[href*="/comments/"]') as HTMLAnchorElement[];
  return links.flatMap((link) => {
    // The highlights of a subreddit are old announcements.
    if (dom.enclosing('community-highlight-carousel', link)) return [];
    // The post may link to other sites, and to single comments of known posts.
    const isPost = link.host === location.host && /\/comments\/[^/]+(\/[^/]*)?\/?$/.test(link.pathname);
    if (!isPost) return [];
    const url = link.href.split(/[?#]/)[0];
    const title = dom.textOf(link);
    if (!url || title.length < 15 || !/\p{L}/u.test(title)) return [];
    // Search pages also show posts of other subreddits at the side.
    if (subreddit && !url.toLowerCase().includes(`/r/${subreddit.toLowerCase()}/`)) return [];

    const card = dom.enclosing('shreddit-post', link);
    const count = (name: string) => {
      const value = Number.parseInt(card?.getAttribute(name) ?? '', 10);
      return Number.isNaN(value) ? undefined : value;
    };
    const find = (selector: string) => card && dom.find(selector, card);
    const text = find('[slot="text-body"]') ?? find('[data-post-click-location="text-body"]');
    return [
      {
        url,
        title: title.slice(0, 200),
        excerpt: dom.textOf(text).slice(0, 320),
        comments: count('comment-count'),
        score: count('score'),
        created: card?.getAttribute('created-timestamp') ?? undefined,
        author: (card?.getAttribute('author') ?? '').replace(/\s+/g, ' ').trim().toLowerCase(),
        stickied: card?.hasAttribute('stickied') ?? false,
      },
    ];
  });
}

const scrollOn: Action<[], void> = {
  run: () => scrollBy(0, innerHeight * 1.6),
  scrolls: true,
};
