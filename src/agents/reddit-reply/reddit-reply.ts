// Joins conversations on Reddit as the user: finds posts on the agent's topics, decides whether to answer
// the poster or somebody who commented, and writes a short reply.

import type { AgentModule } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import { oneOrNone } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { draftReply, findTarget } from './drafts.ts';
import { publication } from './publication.ts';
import { settings } from './settings.ts';
import { enterPost, loadState, type State, saveState } from './state.ts';

export { bringOutReply } from './sending.ts';
export { writeReply } from './writing.ts';

export function createRedditReply({ chat }: { chat: LlmChat }): AgentModule<RedditReplyConfig, State> {
  return {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, chat }),
    answers: {
      find: async (work) => oneOrNone(await findTarget({ ...work, chat })),
      write: (work, target) => draftReply({ ...work, chat }, target),
      remember: (state, { postUrl }, at) => enterPost(state, postUrl, at),
    },
    publication,
  };
}
