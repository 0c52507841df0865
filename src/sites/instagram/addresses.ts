// Addresses of the site.

const siteUrl = 'https://www.instagram.com/';

export const tagUrl = (tag: string) => `${siteUrl}explore/tags/${encodeURIComponent(tag)}/`;
export const profileUrl = (handle: string) => `${siteUrl}${encodeURIComponent(handle)}/`;

/** Undefined for anything but the address of a post. */
export function postId(url: string | undefined): string | undefined {
  return /\/(?:p|reel|tv)\/([^/?#]+)/.exec(url ?? '')?.[1];
}
