// Normalises links to searches and posts that the user pastes.

import { POST_URN, siteUrl } from './addresses.ts';

/** The address of a people search, with the user's filters; undefined for any other link. */
export function normalizePeopleSearchUrl(pasted: string): string | undefined {
  const url = onSite(pasted, siteUrl);
  if (!url || !/^\/search\/results\/people\/?$/i.test(url.pathname)) return undefined;
  for (const place of ['page', 'start']) url.searchParams.delete(place);
  if (!url.searchParams.get('origin')) url.searchParams.set('origin', 'FACETED_SEARCH');
  return `${siteUrl}search/results/people/?${url.searchParams}`;
}

export interface PeopleSearch {
  /** The search words, such as a job title. */
  query: string;
  /** Degrees of connection to the user: "F" for the first, "S" for the second, "O" for all others. */
  network: string[];
  verified: boolean;
  /** Empty for people of any language. */
  profileLang: string;
}

export function buildPeopleSearchUrl({ query, network, verified, profileLang }: PeopleSearch): string {
  const search = new URLSearchParams({ keywords: query, origin: 'FACETED_SEARCH' });
  if (network.length > 0) search.set('network', JSON.stringify(network));
  if (verified) search.set('isVerified', JSON.stringify(['true']));
  if (profileLang) search.set('profileLanguage', JSON.stringify([profileLang]));
  return `${siteUrl}search/results/people/?${search}`;
}

export const peopleUrlWithPage = (base: string, page: number): string =>
  page > 1 ? `${base}${base.includes('?') ? '&' : '?'}page=${page}` : base;

const POST = new RegExp(`^/(posts/|feed/update/${POST_URN})`, 'i');

/** The canonical address of a post; undefined for any other link. */
export function canonicalPostUrl(pasted: string): string | undefined {
  // Links in notifications contain URL-encoded ids.
  const path = onSite(pasted)?.pathname.replace(/%3A/gi, ':');
  return path && POST.test(path) ? `${siteUrl}${path.slice(1).replace(/\/+$/, '')}/` : undefined;
}

function onSite(pasted: string, base?: string): URL | undefined {
  // Links may lack "https://", since input fields and some browsers hide it.
  const link = pasted.trim().replace(/^(?=([\w-]+\.)*linkedin\.com\/)/i, 'https://');
  const url = URL.parse(link, base);
  return url && /^https?:$/.test(url.protocol) && /(^|\.)linkedin\.com$/.test(url.hostname) ? url : undefined;
}
