/*
 * Runs the shared test for one account on the Instagram double, which also needs a profile for
 * each author.
 */
import { createInstagram } from '../../doubles/instagram/instagram.ts';
import { ANIMALS, tryOnOneAccount } from './one-account.ts';

tryOnOneAccount({
  site: 'Instagram',
  platform: 'instagram',
  host: 'instagram.com',
  create(conversations) {
    // The shared test later writes posts under the `_two` names, so they get profiles too.
    const handles = ANIMALS.flatMap((animal) => [animal, `${animal}_two`]);
    const people = handles.map((handle) => `${handle}, 300 followers: Sends invoices.`).join('\n');
    return createInstagram({ conversations, people, thinks: 20 });
  },
  isWriting: ({ url, method }) => method === 'POST' && url.pathname === '/api/comments',
  type: 'comment',
  contextOf: ({ id, author, text: postText }) => ({
    author,
    postUrl: `https://www.instagram.com/${author}/p/${id}/`,
    hashtag: 'invoices',
    postText,
  }),
});
