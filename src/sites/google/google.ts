// Google: its search for news.

import type { Dom } from '../page-functions.ts';

export interface NewsItem {
  title: string;
  url: string;
  /** What the result shows: publisher, title, first words and age. */
  text: string;
}

export function newsSearchUrl(query: string, since: 'day' | 'week'): string {
  const period = since === 'day' ? 'qdr:d' : 'qdr:w';
  return `https://www.google.com/search?${new URLSearchParams({ q: query, tbm: 'nws', tbs: period })}`;
}

/** The articles on a page of results, best first. */
export function readNews(dom: Dom): NewsItem[] {
  const items = dom.findAll('a[href]').flatMap((link) => {
    const heading = dom.find('[role="heading"], h3', link);
    const shown = URL.parse((link as HTMLAnchorElement).href);
    // Without scripts the links lead through Google.
    const address = shown?.pathname === '/url' ? shown.searchParams.get('q') : shown?.href;
    if (!heading || !address || !/^https?:\/\/(?!([\w-]+\.)*google\.[\w.]+\/)/.test(address)) return [];
    return [{ title: dom.textOf(heading), url: address, text: dom.textOf(link) }];
  });
  return items.filter(({ url }, index) => items.findIndex((other) => other.url === url) === index);
}
