// Writes posts and joins conversations on X as the user, from topics, from news about them, or from what the
// user has just shipped.

import type { AgentModule } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { oneOrNone } from '../common/common.ts';
import type { OwnPostGate } from '../own-posts/gate.ts';
import type { ReplyGate } from '../x-dm/reply-gate.ts';
import { runCycle } from './cycle.ts';
import { chooseTarget, claimTarget, draftReply, findTarget } from './drafts.ts';
import { createPublication } from './publication.ts';
import { RUN_OWNER } from './sending.ts';
import { settings, type XServices } from './settings.ts';
import { enterTarget, loadState, type State, saveState } from './state.ts';
import { writePosts } from './writing-posts.ts';

export function createX(
  options: XServices & { mayAnswer: OwnPostGate; preparing: ReplyGate },
): AgentModule<XConfig, State> {
  let isTidy = false;
  const services: XServices = {
    ...options,
    ledger() {
      const ledger = options.ledger();
      // A reply that was being typed when the application ended holds its post and author for nothing.
      if (!isTidy) ledger.releaseInterrupted(RUN_OWNER);
      isTidy = true;
      return ledger;
    },
  };
  return {
    settings,
    loadState,
    saveState,
    runCycle: (work) => runCycle({ ...work, ...services }),
    answers: {
      find: async (work, options) => oneOrNone(await findTarget({ ...work, ...services }, options)),
      choose: (work, targets) => chooseTarget({ ...work, ...services }, targets),
      write: (work, target) => draftReply({ ...work, ...services }, target),
      remember: (state, { tweetUrl = '', author }, at) =>
        enterTarget(state, { id: x.statusId(tweetUrl), author }, at),
      claim: (agent, draft) => claimTarget(services.ledger(), agent, draft),
    },
    posts: {
      write: (work, subject, versions) => writePosts({ ...work, ...services }, subject, versions),
      commits: 'always',
    },
    publication: createPublication(services, options),
  };
}
