// A stand-in of Threads for a real browser. It behaves like the site: what people write is stored and shows up
// later, lists grow while one scrolls, and editors take their input themselves. Tests and the sandbox can
// change everything on it and tell it what goes wrong.

import { readFileSync } from 'node:fs';
import { cookie, createFeed, type Feed } from '../feed/feed.ts';
import type { Site } from '../sites.ts';
import { serve } from './serve.ts';

export type { Post } from '../feed/feed.ts';

export interface ThreadsDouble extends Feed {
  /** For `serveSites({ 'threads.com': threads.site, 'threads.net': threads.site })`. */
  site: Site;
  /** How long the site thinks about a post that was sent, in milliseconds. */
  thinks: number;
  /** To be changed at any time. */
  trouble: Trouble;
}

export interface Trouble {
  /** Every page is refused with status 429. */
  tooManyRequests?: boolean;
  /** So many pages of posts show only that something went wrong. */
  broken?: number;
  /** In place of a post that is gone its page shows another one. */
  replaces?: boolean;
  /** What the site says at the top of each page. */
  notice?: string;
  /** What gets lost when a post is sent: the click, or the post although the editor lets go of it. */
  loses?: 'click' | 'post';
  /** Editors take only so many characters of a text that arrives at once. */
  takesAtOnce?: number;
}

/** Without `conversations` it holds people who have been talking for a while. */
export function createThreads({ conversations = townTalk(), thinks = 400 } = {}): ThreadsDouble {
  let posts = 0;
  const feed = createFeed({
    conversations,
    newId: () => `DT${(77_000_000 + 7919 * posts++).toString(36)}_x`,
    cookies: (_name, session) => [{ ...cookie('sessionid', session, '.threads.com'), httpOnly: true }],
  });
  const threads: ThreadsDouble = { ...feed, site: (request) => serve(threads, request), thinks, trouble: {} };
  return threads;
}

const townTalk = () => readFileSync(new URL('posts.txt', import.meta.url), 'utf8');
