// A stand-in for Threads, to be used with a real browser. It behaves like the site: what people write is
// stored and appears later, lists grow while scrolling, and editors handle their input themselves. Tests and
// the sandbox can change everything on it, and choose what goes wrong.

import { readFileSync } from 'node:fs';
import { accountId, cookie, createFeed, type Feed } from '../feed/feed.ts';
import type { Site } from '../sites.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';

export interface ThreadsDouble extends Feed {
  /** For `serveSites({ 'threads.com': threads.site, 'threads.net': threads.site })`. */
  site: Site;
  /** How long the site takes to process a post, in milliseconds. */
  thinks: number;
  /** What goes wrong. Can be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** This many pages of posts show only an error. */
  broken?: number;
  /** The page of a post that no longer exists shows another one. */
  replaces?: boolean;
  /** A notice at the top of each page. */
  notice?: string;
  /** What gets lost when a post is sent: the click; or the post, although the editor becomes empty. */
  loses?: 'click' | 'post';
  /** Editors accept only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
}

/** Without `conversations`, the site contains people who have been talking for a while. */
export function createThreads({ conversations = townTalk(), thinks = 400 } = {}): ThreadsDouble {
  let posts = 0;
  const feed = createFeed({
    conversations,
    newId: () => `DT${(77_000_000 + 7919 * posts++).toString(36)}_x`,
    cookies: (name, session) => [
      { ...cookie('sessionid', session, '.threads.com'), httpOnly: true },
      cookie('ds_user_id', accountId(name), '.threads.com'),
    ],
  });
  const threads: ThreadsDouble = { ...feed, site: (request) => serve(threads, request), thinks, trouble: {} };
  return threads;
}

const townTalk = () => readFileSync(new URL('posts.txt', import.meta.url), 'utf8');
