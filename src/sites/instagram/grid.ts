// The grid of pictures of a hashtag or a profile. Each picture links to a post.

import type { Dom } from '../page-functions.ts';

export interface GridPost {
  id: string;
  url: string;
  /** The person has pinned the post to the top of their profile, so it may be old. */
  pinned: boolean;
}

/** The posts in the order of the page, without duplicates. */
export function readGrid(dom: Dom): GridPost[] {
  const posts = new Map<string, GridPost>();
  for (const link of dom.findAll('a[href*="/p/"], a[href*="/reel/"]') as HTMLAnchorElement[]) {
    const id = /\/(?:p|reel)\/([^/?#]+)/.exec(link.pathname)?.[1];
    if (!id || posts.has(id)) continue;
    const around = link.closest('div')?.getAttribute('aria-label') ?? '';
    const marks = [around, ...dom.findAll('[aria-label]', link)];
    const pinned = marks.some((mark) => dom.says(mark, 'instagram.pinned') === 'yes');
    posts.set(id, { id, url: link.origin + link.pathname, pinned });
  }
  return [...posts.values()];
}
