/*
 * Pairs a Reddit double with a site opened for it on reddit.com, and returns both as one object.
 */
import { createReddit, type RedditDouble } from '../doubles/reddit/reddit.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  reddit: RedditDouble;
}

export async function openReddit(threads = ''): Promise<Setup> {
  const reddit = createReddit({ threads, thinks: 20 });
  return { reddit, ...(await openSite(reddit, 'reddit.com')) };
}
