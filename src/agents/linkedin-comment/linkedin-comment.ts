// Comments on recent LinkedIn posts about the user's topics, as the user.

import type { AgentModule } from '../../engine/engine.ts';
import type { LinkedinCommentConfig } from '../../shared/shared.ts';
import { heedLinkedIn, oneOrNone } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { findTarget, keysOf, writeFor } from './drafts.ts';
import { createPublication } from './publication.ts';
import { createSettings, type LinkedInCommentServices } from './settings.ts';
import { engage, loadState, type State, saveState } from './state.ts';

export function createLinkedInComment(
  services: LinkedInCommentServices,
): AgentModule<LinkedinCommentConfig, State> {
  const { account } = services;
  return {
    settings: createSettings(services),
    loadState,
    saveState,
    runCycle: (work) => heedLinkedIn(account, () => runCycle({ ...work, ...services })),
    answers: {
      find: async (work, options) =>
        oneOrNone(await heedLinkedIn(account, () => findTarget({ ...work, ...services }, options))),
      write: (work, target) => writeFor({ ...work, ...services }, target),
      remember: (state, context, at) => engage(state, keysOf(context), at),
    },
    publication: createPublication(account),
  };
}
