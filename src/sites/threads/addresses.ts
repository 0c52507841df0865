// Addresses of the site.

import { todayKey } from '../../shared/shared.ts';

const siteUrl = 'https://www.threads.com/';
export const homeUrl = siteUrl;

/** A search for posts since yesterday: the newest ones first, or the most popular ones. */
export function searchUrl(term: string, order: 'recent' | 'top'): string {
  const query = new URLSearchParams({ after_date: yesterday(), q: term, serp_type: 'default' });
  if (order === 'recent') query.set('filter', 'recent');
  return `${siteUrl}search?${query}`;
}

/** Yesterday's date in local time. */
function yesterday(): string {
  const date = new Date();
  date.setDate(date.getDate() - 1);
  return todayKey(date.getTime());
}

/** The id in a post's address; undefined for any other address. */
export function postId(url: string | undefined): string | undefined {
  return /\/post\/([\w-]+)/.exec(url ?? '')?.[1];
}

/** Whether two addresses lead to the same page, ignoring their parameters. */
export function isSamePage(one: string, other: string): boolean {
  const plain = (url: string) => url.replace(/[?#].*$/, '').replace(/\/+$/, '');
  return plain(one) === plain(other);
}
