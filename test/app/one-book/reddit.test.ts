/*
 * Runs the shared one-account tests against the Reddit feed, defining which request counts as
 * writing and what context a reply to a post carries.
 */
import { tryOnOneAccount } from './one-account.ts';
import { createRedditFeed } from './reddit-feed.ts';

tryOnOneAccount({
  site: 'Reddit',
  platform: 'reddit-reply',
  host: 'reddit.com',
  create: createRedditFeed,
  isWriting: ({ url }) => url.pathname === '/svc/comment',
  type: 'reply',
  contextOf: ({ id, author: postAuthor, text: postText }) => ({
    postUrl: `https://www.reddit.com/r/SaaS/comments/${id}/`,
    subreddit: 'SaaS',
    postAuthor,
    postText,
    targetKind: 'root',
  }),
});
