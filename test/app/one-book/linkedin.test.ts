/*
 * Runs the shared test for one account on the LinkedIn double, where only a POST to the comments
 * path counts as a text and drafts carry an activity key.
 */
import { createLinkedIn } from '../../doubles/linkedin/linkedin.ts';
import { tryOnOneAccount } from './one-account.ts';

tryOnOneAccount({
  site: 'LinkedIn',
  platform: 'linkedin-comment',
  host: 'linkedin.com',
  create: (conversations) => createLinkedIn({ conversations, people: '', thinks: 20 }),
  isWriting: ({ url, method }) => method === 'POST' && url.pathname === '/voyager/comments',
  type: 'comment',
  contextOf: ({ id, author, text: postText }) => ({
    author,
    authorSlug: author,
    postUrl: `https://www.linkedin.com/feed/update/urn:li:activity:${id}/`,
    postKey: `act:${id}`,
    postText,
  }),
});
