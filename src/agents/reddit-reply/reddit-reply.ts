// Joins conversations on Reddit as the user: finds posts on the agent's topics, decides whether to answer
// the poster or somebody who commented, and writes a short reply.

import type { AgentModule } from '../../engine/engine.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import { runCycle } from './cycle.ts';
import { publisher } from './publisher.ts';
import { type RedditReplyServices, settings } from './settings.ts';
import { loadState, recordPost, type State, saveState } from './state.ts';
import { findTargets } from './targets.ts';
import { writeFor } from './writing.ts';

export { replying } from './publisher.ts';
export { writeReply } from './writing.ts';

export function createRedditReply(services: RedditReplyServices): AgentModule<RedditReplyConfig, State> {
  const module: AgentModule<RedditReplyConfig, State> = {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, ...services }, module),
    answers: {
      find: (work, options) => findTargets({ ...work, ...services }, options),
      write: (work, target) => writeFor({ ...work, ...services }, target),
      remember: (state, { postUrl }, at) => recordPost(state, postUrl, at),
    },
    publishers: { reply: publisher },
  };
  return module;
}
