// Addresses and names on Reddit.

import { redditUserName as userName } from '../../shared/shared.ts';

export { subredditName } from '../../shared/shared.ts';
export { userName };

export const homeUrl = 'https://www.reddit.com/';

export function subredditUrl(subreddit: string): string {
  return `${homeUrl}r/${encodeURIComponent(subreddit)}/`;
}

/** The community in an address, as it is written there. */
export function subredditOf(url: string): string | undefined {
  return /\/r\/([^/?#]+)/.exec(url)?.[1];
}

/** The post's id, which all its addresses share. */
export function postIdOf(url = ''): string | undefined {
  return /\/comments\/([^/?#]+)/.exec(url)?.[1];
}

export function isSamePost(one: string, other: string): boolean {
  const id = postIdOf(one);
  return id !== undefined && id === postIdOf(other);
}

const SITE = /(^|\.)reddit\.com$/;
const SHORT_LINKS = /(^|\.)redd\.it$/;

/** The one form of an address on Reddit; undefined for any other. */
export function normalizeRedditUrl(address: string): string | undefined {
  const text = address.trim();
  const url = text ? URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text}`) : null;
  if (!url) return undefined;
  // This host serves only pictures and videos.
  const isShort = /^(www\.)?redd\.it$/.test(url.hostname);
  if (!isShort && !SITE.test(url.hostname)) return undefined;
  // A short link holds only the post's id.
  const isNumber = isShort && /^\/\w+\/?$/.test(url.pathname);
  const path = isNumber ? `/comments${url.pathname}` : url.pathname;
  return `${homeUrl.slice(0, -1)}${path.replace(/\/$/, '')}`;
}

export function isOnReddit(url: string): boolean {
  const host = URL.parse(url)?.hostname ?? '';
  return SITE.test(host) || SHORT_LINKS.test(host);
}

/** The user to whose profile, or a part of it, an address leads. */
export function userOf(url: string): string | undefined {
  return /\/user\/([^/?#]+)/.exec(url)?.[1];
}

/** Whether two names mean the same user. A missing name equals no other. */
export function sameUser(one: string | null | undefined, other: string | null | undefined): boolean {
  const name = userName(one).toLowerCase();
  return name !== '' && name === userName(other).toLowerCase();
}
