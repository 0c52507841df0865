// Addresses and names on Reddit.

import { redditUserName as userName } from '../../shared/shared.ts';

export { subredditName } from '../../shared/shared.ts';
export { userName };

export const homeUrl = 'https://www.reddit.com/';

export function subredditUrl(subreddit: string): string {
  return `${homeUrl}r/${encodeURIComponent(subreddit)}/`;
}

/** The subreddit in an address, in its original upper and lower case. */
export function subredditOf(url: string): string | undefined {
  return /\/r\/([^/?#]+)/.exec(url)?.[1];
}

/** The post's id, which is the same in all of its addresses. */
export function postIdOf(url = ''): string | undefined {
  return /\/comments\/([^/?#]+)/.exec(url)?.[1];
}

export function isSamePost(one: string, other: string): boolean {
  const id = postIdOf(one);
  return id !== undefined && id === postIdOf(other);
}

const SITE = /(^|\.)reddit\.com$/;
const SHORT_LINKS = /(^|\.)redd\.it$/;

/** The canonical form of an address on Reddit; undefined for any other address. */
export function normalizeRedditUrl(address: string): string | undefined {
  const text = address.trim();
  const url = text ? URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`) : null;
  if (!url) return undefined;
  // This host serves only pictures and videos.
  const isShort = /^(www\.)?redd\.it$/.test(url.hostname);
  if (!isShort && !SITE.test(url.hostname)) return undefined;
  // A short link contains only the post's id.
  const isNumber = isShort && /^\/\w+\/?$/.test(url.pathname);
  const path = isNumber ? `/comments${url.pathname}` : url.pathname;
  return `${homeUrl.slice(0, -1)}${path.replace(/\/$/, '')}`;
}

export function isOnReddit(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? '';
  return SITE.test(host) || SHORT_LINKS.test(host);
}

/** The user to whose profile, or part of a profile, an address leads. */
export function userOf(url: string): string | undefined {
  return /\/user\/([^/?#]+)/.exec(url)?.[1];
}

/** Whether two names mean the same user. False when a name is missing. */
export function sameUser(one: string | null | undefined, other: string | null | undefined): boolean {
  const name = userName(one).toLowerCase();
  return name !== '' && name === userName(other).toLowerCase();
}
