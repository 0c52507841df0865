// Links to searches and posts as the user pastes them, each in its one form.

import { POST_URN, siteUrl } from './addresses.ts';

/** Undefined for anything but a search for people; who is looked for stays as the user set it. */
export function normalizePeopleSearchUrl(pasted: string): string | undefined {
  const url = onSite(pasted, siteUrl);
  if (!url || !/^\/search\/results\/people\/?$/i.test(url.pathname)) return undefined;
  for (const place of ['page', 'start']) url.searchParams.delete(place);
  if (!url.searchParams.get('origin')) url.searchParams.set('origin', 'FACETED_SEARCH');
  return `${siteUrl}search/results/people/?${url.searchParams}`;
}

export interface PeopleSearch {
  /** A job title, say. */
  query: string;
  /** How far from the user: "F", "S" and "O" for the first, the second and all further degrees. */
  network: string[];
  verified: boolean;
  /** Empty for people of every language. */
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

/** Undefined for anything but a post. */
export function canonicalPostUrl(pasted: string): string | undefined {
  // Notifications lead to encoded names.
  const path = onSite(pasted)?.pathname.replace(/%3A/gi, ':');
  return path && POST.test(path) ? `${siteUrl}${path.slice(1).replace(/\/+$/, '')}/` : undefined;
}

function onSite(pasted: string, base?: string): URL | undefined {
  // The fields for them show links without their beginning, and browsers copy some that way.
  const link = pasted.trim().replace(/^(?=([\w-]+\.)*linkedin\.com\/)/i, 'https://');
  const url = URL.parse(link, base);
  return url && /^https?:$/.test(url.protocol) && /(^|\.)linkedin\.com$/.test(url.hostname) ? url : undefined;
}
