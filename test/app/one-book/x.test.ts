/*
 * Runs the shared one-account tests against the double of X, where a request whose path ends in
 * `/CreateTweet` counts as writing.
 */
import { createX } from '../../doubles/x/x.ts';
import { tryOnOneAccount } from './one-account.ts';

tryOnOneAccount({
  site: 'X',
  platform: 'twitter-reply',
  host: 'x.com',
  create: (conversations) => createX({ conversations, thinks: 20 }),
  isWriting: ({ url }) => url.pathname.endsWith('/CreateTweet'),
  type: 'reply',
  contextOf: ({ id, author, text: postText }) => ({
    author,
    tweetUrl: `https://x.com/${author}/status/${id}`,
    postText,
  }),
});
