/*
 * Runs the shared one-account tests against the double of Threads, where a path starting with
 * `/api/` counts as writing and the post supplies the context.
 */
import { createThreads } from '../../doubles/threads/threads.ts';
import { tryOnOneAccount } from './one-account.ts';

tryOnOneAccount({
  site: 'Threads',
  platform: 'threads-reply',
  host: 'threads.com',
  create: (conversations) => createThreads({ conversations, thinks: 20 }),
  isWriting: ({ url }) => url.pathname.startsWith('/api/'),
  type: 'reply',
  contextOf: ({ id, author, text: postText }) => ({
    author,
    postUrl: `https://www.threads.com/@${author}/post/${id}`,
    postText,
  }),
});
