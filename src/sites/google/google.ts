// Google's news search, and pages that Google shows instead of the results.

import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import type { Dom } from '../page-functions.ts';

export { type MapsCard, mapsSearchUrl, scrapeMapsCards, scrollMapsList } from './maps.ts';

export interface NewsItem {
  title: string;
  url: string;
  /** All text of the result: publisher, title, first words and age. */
  text: string;
}

/** The address of a news search. `since` limits it to recent articles. */
export function newsSearchUrl(query: string, since?: 'day' | 'week'): string {
  const more: Record<string, string> = since ? { tbs: since === 'day' ? 'qdr:d' : 'qdr:w' } : { num: '10' };
  return `https://www.google.com/search?${new URLSearchParams({ q: query, tbm: 'nws', ...more })}`;
}

/** Throws a `RateLimitError` when Google takes the browser for a robot. */
export function checkForCaptcha(page: Pick<Page, 'url'>): void {
  const url = page.url();
  if (/^https?:\/\/([\w-]+\.)*google\.[\w.]+\/sorry/i.test(url) || /recaptcha/i.test(url)) {
    throw new RateLimitError('google-local', 'Google served a captcha page — backing off');
  }
}

/**
 * Whether Google asks about cookies. In Europe, it shows nothing else until the user answers, once in each
 * browser.
 */
export const asksForConsent = (page: Pick<Page, 'url'>): boolean =>
  /^https:\/\/consent\.google\.[\w.]+\//.test(page.url());

/** The articles on a page of results, in Google's order. */
export function readNews(dom: Dom): NewsItem[] {
  const items = dom.findAll('a[href]').flatMap((link) => {
    const heading = dom.find('[role="heading"], h3', link);
    const shown = URL.parse((link as HTMLAnchorElement).href);
    // Without JavaScript, the links go through a redirect of Google.
    const address = shown?.pathname === '/url' ? shown.searchParams.get('q') : shown?.href;
    if (!heading || !address || !/^https?:\/\/(?!([\w-]+\.)*google\.[\w.]+\/)/.test(address)) return [];
    return [{ title: dom.textOf(heading), url: address, text: dom.textOf(link) }];
  });
  return items.filter(({ url }, index) => items.findIndex((other) => other.url === url) === index);
}
