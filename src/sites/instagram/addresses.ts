// Addresses of the site.

import { instagramHandle } from '../../shared/shared.ts';

const siteUrl = 'https://www.instagram.com/';

/** What stands where people have their name. */
const PLACES = new Set(
  'accounts direct explore reels stories p reel about developer legal privacy web'.split(' '),
);

export const homeUrl = siteUrl;
export const tagUrl = (tag: string) => `${siteUrl}explore/tags/${encodeURIComponent(tag)}/`;
export const profileUrl = (handle: string) => `${siteUrl}${encodeURIComponent(handle)}/`;

/** Undefined for anything but the address of a post. */
export function postId(url: string | undefined): string | undefined {
  return /\/(?:p|reel|tv)\/([^/?#]+)/.exec(url ?? '')?.[1];
}

/** Whose profile a link leads to; empty for every other one. */
export function personAt(address: string): string {
  const path = URL.parse(address, siteUrl)?.pathname ?? '';
  const handle = instagramHandle(/^\/([^/]+)\/?$/.exec(path)?.[1]);
  return PLACES.has(handle) ? '' : handle;
}
