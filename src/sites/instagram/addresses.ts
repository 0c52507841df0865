// Addresses of the site.

import { instagramHandle } from '../../shared/shared.ts';

const siteUrl = 'https://www.instagram.com/';

/** Words that can be in an address at the position of a user name. */
const PLACES = new Set(
  'accounts direct explore reels stories p reel about developer legal privacy web'.split(' '),
);

export const homeUrl = siteUrl;
export const tagUrl = (tag: string) => `${siteUrl}explore/tags/${encodeURIComponent(tag)}/`;
export const profileUrl = (handle: string) => `${siteUrl}${encodeURIComponent(handle)}/`;

/** The id in a post's address; undefined for any other address. */
export function postId(url: string | undefined): string | undefined {
  return /\/(?:p|reel|tv)\/([^/?#]+)/.exec(url ?? '')?.[1];
}

/** The handle of the person to whose profile a link leads; empty for other links. */
export function personAt(address: string): string {
  const path = URL.parse(address, siteUrl)?.pathname ?? '';
  const handle = instagramHandle(/^\/([^/]+)\/?$/.exec(path)?.[1]);
  return PLACES.has(handle) ? '' : handle;
}
