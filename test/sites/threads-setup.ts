/*
 * Opens a Threads double under both threads.com and threads.net, and hands back the double
 * together with the opened site.
 */
import { createThreads, type ThreadsDouble } from '../doubles/threads/threads.ts';
import { type OpenSite, openSite } from './open-site.ts';

export interface Setup extends OpenSite {
  threads: ThreadsDouble;
}

export async function openThreads(conversations = ''): Promise<Setup> {
  const threads = createThreads({ conversations, thinks: 20 });
  return { threads, ...(await openSite(threads, 'threads.com', 'threads.net')) };
}
