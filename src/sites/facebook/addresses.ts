// Addresses of the site, and the keys that identify posts.

import { createHash } from 'node:crypto';

const siteUrl = 'https://www.facebook.com/';

export const homeUrl = siteUrl;
export const reelsUrl = `${siteUrl}reels/`;
/** Searches only for posts. The general results also contain pages and people. */
export const searchUrl = (keyword: string) => `${siteUrl}search/posts/?q=${encodeURIComponent(keyword)}`;
/** The address of a group with its newest posts first. */
export const groupFeedUrl = (group: string) => `${group}?sorting_setting=CHRONOLOGICAL`;

const ID = '([a-z0-9._-]+)';
const IN_PATH = new RegExp(`/(?:posts|permalink|reel|videos|stories)/${ID}`, 'i');
const IN_QUERY = new RegExp(`[?&](?:story_)?fbid=${ID}`, 'i');

/** A key for a post, which is the same wherever the post is found. */
export function postKey({
  permalink = '',
  author = '',
  text = '',
}: {
  permalink?: string;
  author?: string;
  text?: string;
}): string {
  if (permalink) {
    const id = IN_PATH.exec(permalink)?.[1] ?? IN_QUERY.exec(permalink)?.[1];
    return `fb:${id ?? permalink.replace(/^https?:\/\/(www\.)?(facebook\.com)?/i, '')}`;
  }
  const digest = createHash('sha1').update(`${author}|${text.slice(0, 120)}`);
  return `fbh:${digest.digest('hex').slice(0, 16)}`;
}

/** Addresses of posts that can be commented on. Stories cannot. */
const COMMENTABLE = [
  /\/photo\/?\?(.*&)?fbid=/i,
  /[?&](story_)?fbid=/i,
  /\/permalink\.php\?/i,
  /\/[^/?]+\/posts\/[a-z0-9]/i,
  /\/groups\/[^/?]+\/(permalink|posts)\/\d/i,
  /\/reel\/\d/i,
  /\/videos\/\d/i,
  /\/share\/[pv]\//i,
];
const TELLING = ['fbid', 'story_fbid', 'set', 'id', 'v'];

/** A post's address without tracking parameters; undefined for other addresses. */
export function permalinkOf(address: string): string | undefined {
  const url = URL.parse(address);
  if (!url || !/(^|\.)facebook\.com$/.test(url.hostname)) return undefined;
  const isElsewhere = /\/(search|stories)\//.test(url.pathname);
  if (isElsewhere || !COMMENTABLE.some((form) => form.test(url.pathname + url.search))) return undefined;
  for (const name of [...url.searchParams.keys()]) {
    if (!TELLING.includes(name)) url.searchParams.delete(name);
  }
  return url.origin + url.pathname + url.search;
}

/** Whether an address leads to a person or a Page, inside a group or outside. */
export function isPerson(address: string): boolean {
  const url = URL.parse(address);
  if (!url || !/(^|\.)facebook\.com$/.test(url.hostname)) return false;
  const { pathname } = url;
  return (
    (/^\/[^/]+$/.test(pathname) || /^\/groups\/[^/]+\/user\//.test(pathname)) &&
    !/\/(posts|permalink|reel|videos|photo|stories|watch|events|marketplace)/.test(pathname)
  );
}
