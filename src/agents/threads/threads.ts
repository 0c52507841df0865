// Writes posts and joins conversations on Threads as the user, from topics, from news about them, or from what
// the user has just shipped.

import type { AgentModule, Target } from '../../engine/engine.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import { oneOrNone } from '../common/common.ts';
import type { OwnPostGate } from '../own-posts/gate.ts';
import { contextOf } from './answering.ts';
import { runCycle } from './cycle.ts';
import { findPost } from './discovery.ts';
import { createPublication } from './publication.ts';
import { settings, type ThreadsServices, type ThreadsWork } from './settings.ts';
import { enterTarget, loadState, type State, saveState } from './state.ts';
import { writePosts } from './writing-posts.ts';
import { writeReply } from './writing-replies.ts';

export function createThreads(
  services: ThreadsServices & { mayAnswer: OwnPostGate },
): AgentModule<ThreadsConfig, State> {
  return {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, ...services }),
    answers: {
      find: async (work, options) => oneOrNone(await findTarget({ ...work, ...services }, options)),
      write(work, { context, image }) {
        const text = context.tweetText || context.postText || '';
        const occasion = { author: context.author ?? '', text, image: image ? { data: image } : null };
        return writeReply({ ...work, ...services }, occasion);
      },
      remember: (state, { postUrl, author }, at) =>
        enterTarget(state, { id: threads.postId(postUrl), author }, at),
    },
    posts: {
      write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
    },
    publication: createPublication(services.mayAnswer),
  };
}

async function findTarget(work: ThreadsWork, options: { mustPick: boolean }): Promise<Target | undefined> {
  await threads.openHome(work.page);
  const post = await findPost(work, options);
  if (!post) return undefined;
  return { id: post.id, context: contextOf(post) };
}
