// Writes posts and joins conversations on Threads as the user, from topics, from news about them, or from
// what the user has just shipped.

import type { AgentModule } from '../../engine/engine.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { assertLanguage, threads } from '../../sites/sites.ts';
import { reportBlocked, textOf, whySiteRests } from '../common/common.ts';
import { belowOwnPost } from '../own-posts/prompt.ts';
import { lookAt } from './answering.ts';
import { runCycle } from './cycle.ts';
import { findPosts } from './discovery.ts';
import { publishers } from './publishers.ts';
import { settings, type ThreadsServices } from './settings.ts';
import { loadState, recordTarget, type State, saveState } from './state.ts';
import { writePosts } from './writing-posts.ts';
import { writeReply } from './writing-replies.ts';

export function createThreads(services: ThreadsServices): AgentModule<ThreadsConfig, State> {
  const module: AgentModule<ThreadsConfig, State> = {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, ...services }, module),
    answers: {
      async find(work, options) {
        const rest = whySiteRests(work);
        if (rest) {
          reportBlocked(work, rest);
          return [];
        }
        await threads.openHome(work.page);
        await assertLanguage(work.page, work.platform, 'threads');
        const posts = await findPosts({ ...work, ...services }, options);
        return posts.map(({ id, url: postUrl, author, text: postText }) => ({
          id,
          context: { author, postUrl, postText },
        }));
      },
      look: lookAt,
      write(work, target) {
        const { context, image, engagement } = target;
        const text = textOf(target);
        const seen = { image: image ? { data: image } : null, engagement };
        const config = belowOwnPost(work.config, context);
        return writeReply({ ...work, ...services, config }, { ...seen, author: context.author ?? '', text });
      },
      // Only the post is recorded, since its author has got no reply yet. While the draft waits, the account
      // book prevents other agents from answering them.
      remember: (state, { postUrl }, at) => recordTarget(state, { id: threads.postId(postUrl) }, at),
    },
    posts: {
      write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
    },
    publishers,
  };
  return module;
}
