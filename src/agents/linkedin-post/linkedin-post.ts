// Writes posts on LinkedIn as the user, from topics, from news about them, or from what the user has just shipped;
// with a picture where the user wants one.

import type { AgentModule } from '../../engine/engine.ts';
import { heedLinkedIn } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { sendPost } from './sending.ts';
import { type LinkedInPostServices, type PostConfig, settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';
import { writePosts } from './writing.ts';

export const createLinkedInPost = (services: LinkedInPostServices): AgentModule<PostConfig, State> => ({
  settings,
  loadState,
  saveState,
  runCycle: (work) => heedLinkedIn(services.account, () => runCycle({ ...work, ...services })),
  posts: {
    write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
    commits: 'always',
  },
  publication: {
    publish(work, { content: text, context, _firstAttemptAt: firstAttemptAt }) {
      const isReviewed = context.automatic !== true;
      const post = { text, isReviewed, commit: context.commitSha, firstAttemptAt };
      return heedLinkedIn(services.account, () => sendPost(work, post));
    },
    // The feed shows the user's own posts when it likes.
    canFind: () => false,
    record: (_state, _agent, { type, content, context }, at) => ({
      type,
      topic: context.topic,
      post: content,
      url: context.postUrl,
      at,
    }),
  },
});
