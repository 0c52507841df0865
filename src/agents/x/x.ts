// Writes posts and joins conversations on X as the user, from topics, from news about them, or from what the
// user has just shipped.

import type { AgentModule } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { textOf } from '../common/common.ts';
import { belowOwnPost } from '../own-posts/prompt.ts';
import { runCycle } from './cycle.ts';
import { findCandidates } from './discovery.ts';
import { createPublishers, type Gates } from './publishers.ts';
import { settings, type XServices } from './settings.ts';
import { loadState, recordTarget, type State, saveState } from './state.ts';
import { asTarget, chooseTarget, lookAt } from './targets.ts';
import { writePosts } from './writing-posts.ts';
import { writeReply } from './writing-replies.ts';

export function createX(options: XServices & Gates): AgentModule<XConfig, State> {
  const { chat, research } = options;
  const services: XServices = { chat, research };
  const module: AgentModule<XConfig, State> = {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, ...services }, module),
    answers: {
      find: async (work, options) => (await findCandidates({ ...work, ...services }, options)).map(asTarget),
      look: lookAt,
      choose: (work, targets) => chooseTarget({ ...work, ...services }, targets),
      write(work, target) {
        const { image, engagement, context } = target;
        const seen = { image: image ? { data: image } : null, engagement };
        const occasion = { ...seen, author: context.author ?? '', text: textOf(target) };
        const config = context.relationship
          ? { ...work.config, relationshipSelection: true }
          : belowOwnPost(work.config, context);
        return writeReply({ ...work, ...services, config }, occasion);
      },
      // Only the post is recorded, since its author has got no reply yet. While the draft waits, the account
      // book prevents other agents from answering them.
      remember: (state, { tweetUrl = '' }, at) => recordTarget(state, { id: x.statusId(tweetUrl) }, at),
    },
    posts: {
      write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
      commits: 'always',
    },
    publishers: createPublishers(options),
  };
  return module;
}
