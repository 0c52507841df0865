// Writes posts on LinkedIn as the user, from topics, from news about them, or from what the user has just
// shipped; with a picture where the user wants one.

import type { AgentModule } from '../../engine/engine.ts';
import { withLinkedInLimits } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { createPublisher } from './publisher.ts';
import { type LinkedInPostServices, type PostConfig, settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';
import { writePosts } from './writing.ts';

export function createLinkedInPost(services: LinkedInPostServices): AgentModule<PostConfig, State> {
  const { account } = services;
  const module: AgentModule<PostConfig, State> = {
    settings,
    loadState,
    saveState,
    runCycle: (work) => withLinkedInLimits(account, () => runCycle({ ...work, ...services }, module)),
    posts: {
      write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
      commits: 'batches',
    },
    publishers: { post: createPublisher(account) },
  };
  return module;
}
