// Web search without a browser. The whole application shares one queue: after too many searches at once, the
// service takes it for a robot and refuses for a while.

import { setTimeout as pause } from 'node:timers/promises';
import { MINUTE } from '../../shared/shared.ts';
import { attributesOf, plain, readMarkup } from '../company/company.ts';
import { exchange } from '../http.ts';

export interface SearchResult {
  title: string;
  snippet: string;
  url: string;
}

export interface WebSearch {
  /** Searches when its turn comes. Empty when nothing was found or the service refuses. Never throws. */
  search(query: string, max?: number): Promise<SearchResult[]>;
  /**
   * Like `search`, but undefined when the service did not answer, or was not asked because `isOver` became
   * true.
   */
  ask(query: string, max?: number, isOver?: () => boolean): Promise<SearchResult[] | undefined>;
  /** Whether the service takes us for a robot. An empty result then means nothing. */
  isRefused(): boolean;
}

const ADDRESS = 'https://html.duckduckgo.com/html/';
const MIN_GAP_MS = 2_500;
const MORE_GAP_MS = 1_500;
const BLOCKED_MS = 15 * MINUTE;
const TIMEOUT_MS = 15_000;
const LONGEST = 500_000;

const CHALLENGE = /bots use DuckDuckGo too|anomaly-modal|challenge to confirm/i;

export function createWebSearch(options: {
  /** The browser's user agent. The service only sends its plain page to ordinary browsers. */
  userAgent(): string;
  address?: string;
}): WebSearch {
  const { userAgent, address = ADDRESS } = options;
  let lastQueryAt = 0;
  let blockedUntil = 0;

  const isRefused = () => Date.now() < blockedUntil;

  async function takeTurn(): Promise<void> {
    const now = Date.now();
    const gap = MIN_GAP_MS + Math.random() * MORE_GAP_MS;
    lastQueryAt = Math.max(now, lastQueryAt + gap);
    await pause(lastQueryAt - now);
  }

  const search: WebSearch = {
    isRefused,
    search: async (query, max) => (await search.ask(query, max)) ?? [],
    async ask(query, max = 5, isOver = () => false) {
      if (isRefused() || isOver()) return undefined;
      await takeTurn();
      if (isRefused() || isOver()) return undefined;
      try {
        const { status, text } = await exchange(`${address}?q=${encodeURIComponent(query)}`, {
          headers: { 'user-agent': userAgent() },
          timeoutMs: TIMEOUT_MS,
          redirect: 'follow',
          longest: LONGEST,
        });
        if (CHALLENGE.test(text)) {
          blockedUntil = Date.now() + BLOCKED_MS;
          return undefined;
        }
        return status < 400 ? readResults(text, max) : undefined;
      } catch {
        return undefined;
      }
    },
  };
  return search;
}

/** Advertisements look like results, but their links have this address. */
const ADVERT = /^https:\/\/duckduckgo\.com\/y\.js\b/;

/** Reads a page of results. */
export function readResults(html: string, max: number): SearchResult[] {
  const results: SearchResult[] = [];
  let field: 'title' | 'snippet' | undefined;
  for (const { text, tag, isEnd, markup } of readMarkup(html)) {
    const latest = results.at(-1);
    if (latest && field) latest[field] += text;
    if (isEnd) {
      if (tag === 'a') field = undefined;
    } else if (/result__(a|snippet)/.test(markup)) {
      const { class: names = '', href = '' } = attributesOf(markup);
      if (/\bresult__snippet\b/.test(names)) field = latest?.snippet === '' ? 'snippet' : undefined;
      else if (tag === 'a' && /\bresult__a\b/.test(names)) {
        results.push({ title: '', snippet: '', url: addressOf(href) });
        field = 'title';
      }
    }
  }
  return results
    .map(({ title, snippet, url }) => ({ title: plain(title), snippet: plain(snippet), url }))
    .filter(({ title, snippet, url }) => (title || snippet) && !ADVERT.test(url))
    .slice(0, max);
}

/** The real address of a result. Its link leads through the search service. */
function addressOf(href: string): string {
  const link = href.replaceAll('&amp;', '&');
  const full = link.startsWith('//') ? `https:${link}` : link;
  return (URL.canParse(full) && new URL(full).searchParams.get('uddg')) || full;
}
