// Comments on recent LinkedIn posts about the user's topics, as the user.

import type { AgentModule } from '../../engine/engine.ts';
import type { LinkedinCommentConfig } from '../../shared/shared.ts';
import { onLinkedIn, withLinkedInLimits } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { createPublisher } from './publisher.ts';
import { createSettings, type LinkedInCommentServices } from './settings.ts';
import { keysOf, loadState, recordEngaged, type State, saveState } from './state.ts';
import { findTargets, lookAt } from './targets.ts';
import { writeComment } from './writing.ts';

export function createLinkedInComment(
  services: LinkedInCommentServices,
): AgentModule<LinkedinCommentConfig, State> {
  const { account } = services;
  // Needs a name because `runCycle` hands the module itself on to the cycle. The arrow function
  // reads it only when a run starts, by which time it is assigned.
  const module: AgentModule<LinkedinCommentConfig, State> = {
    settings: createSettings(services),
    loadState,
    saveState,
    // The services are spread last, so they win over fields of the same name in `work`. The limits
    // enclose the whole run, not each comment.
    runCycle: (work) => withLinkedInLimits(account, () => runCycle({ ...work, ...services }, module)),
    answers: {
      // Searching goes through `onLinkedIn` with the shared account; `look` and `write` are passed
      // on without it.
      find: (work, options) =>
        onLinkedIn(account, work, () => findTargets({ ...work, ...services }, options)),
      look: lookAt,
      write: (work, target) => writeComment({ ...work, ...services }, target),
      remember: (state, context, at) => recordEngaged(state, keysOf(context), at),
    },
    publishers: { reply: createPublisher(services) },
  };
  return module;
}
