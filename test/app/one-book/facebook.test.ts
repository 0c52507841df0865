/*
 * Runs the shared test for one account on the Facebook double, with the posts placed in the group
 * `groups/77`, to which the links of the planned texts also lead.
 */
import { createFacebook } from '../../doubles/facebook/facebook.ts';
import { tryOnOneAccount } from './one-account.ts';

tryOnOneAccount({
  site: 'Facebook',
  platform: 'facebook',
  host: 'facebook.com',
  create: (conversations) =>
    createFacebook({ conversations: `## Founders (groups/77)\n${conversations}`, thinks: 20 }),
  isWriting: ({ url }) => url.pathname.startsWith('/api/'),
  type: 'comment',
  contextOf({ id, author, text: postText }) {
    const postUrl = `https://www.facebook.com/groups/77/posts/${id}/`;
    return { author, postUrl, postKey: `fb:${id}`, postText, source: 'group' };
  },
});
