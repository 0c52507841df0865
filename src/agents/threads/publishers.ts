// Publishes posts and replies on Threads. The site does not confirm either, so they are looked for on its
// pages.

import type { AgentModule } from '../../engine/engine.ts';
import type { DraftContext, ThreadsConfig } from '../../shared/shared.ts';
import { ownPosts, threads } from '../../sites/sites.ts';
import { aboutPost, aboutReply, personRestFor, postMemory } from '../common/common.ts';
import { isForOwnPost } from '../own-posts/last-look.ts';
import { recordTarget, type State } from './state.ts';

/** Each post gets one reply, and each stranger one a week. */
export const ANSWERS = {
  site: 'threads',
  // The post is identified by its id, not its address, the same key that recordSent stores.
  answers: (context: DraftContext) => ({
    target: threads.postId(context.postUrl),
    person: context.author,
    personRest: personRestFor(context),
  }),
} as const;

export const publishers: Required<NonNullable<AgentModule<ThreadsConfig, State>['publishers']>> = {
  reply: {
    ...ANSWERS,
    async send({ page, gate }, item, outgoing, handle) {
      const { postUrl = '' } = item.context;
      // When this is true, the callback below returns at once, and no search for an earlier reply
      // by this handle takes place.
      const hasLooked = await isForOwnPost(page, item.context);
      await threads.executeReply(page, postUrl, outgoing, async () => {
        if (hasLooked) return;
        const asked = { platform: 'threads', postUrl, handle } as const;
        // Certainty is demanded only when a run triggered the sending; any other trigger passes
        // false.
        await ownPosts.assertNoReply(page, asked, { mustBeSure: gate.trigger === 'run' });
      });
      return undefined;
    },
    find: ({ page }, { context }, { account: handle, text, since }) =>
      ownPosts.findOwnReply(page, context.postUrl ?? '', { platform: 'threads', handle, text, since }),

    // Stores the post together with its author, because earlier later supplies both as the targets
    // and the people already answered.
    recordSent: (state, { context: { postUrl, author } }, at) =>
      recordTarget(state, { id: threads.postId(postUrl), author }, at),
    // Renames two fields of the state to the names used for the answers above: post ids become
    // targets, and the times of contact by user become people.
    earlier: ({ repliedPostIds: targets, interactedUsersAt: people }) => ({ targets, people }),
    entry: aboutReply,
  },

  post: {
    ...postMemory,
    site: 'threads',
    async send({ page }, _item, outgoing) {
      // The home page has to be open first, since executePost gets no address to go to.
      await threads.openHome(page);
      await threads.executePost(page, outgoing);
      return undefined;
    },
    find: ({ page }, _item, { account: handle, text, since }) =>
      ownPosts.findOwnPost(page, { platform: 'threads', handle, text, since }),
    // The address comes from the result of the publishing, since a new post has none in its item.
    entry: (item, { postUrl }) => ({ ...aboutPost(item), post: item.content, url: postUrl }),
  },
};
