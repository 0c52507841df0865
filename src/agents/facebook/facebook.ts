// Comments on posts that fit the user's business: in their groups, in search results, in the home feed and
// below reels.

import type { AgentModule } from '../../engine/engine.ts';
import { type FacebookConfig, readSettings } from '../../shared/shared.ts';
import { runCycle } from './cycle.ts';
import { publisher } from './publisher.ts';
import type { FacebookServices } from './settings.ts';
import { loadState, recordTarget, type State, saveState } from './state.ts';
import { findTargets, lookAt } from './targets.ts';
import { writeComment } from './writing.ts';

export function createFacebook(services: FacebookServices): AgentModule<FacebookConfig, State> {
  // Held in a constant because `runCycle` needs the finished module. The arrow function reads
  // `module` only when it is called, which is after this assignment.
  const module: AgentModule<FacebookConfig, State> = {
    settings: (agent) => readSettings('facebook', agent),
    loadState,
    saveState,
    // `services` adds `chat`, which the functions behind this call expect in their work. It is
    // spread last, so it wins over a field of the same name.
    runCycle: (work) => runCycle({ ...work, ...services }, module),
    answers: {
      find: (work, options) => findTargets({ ...work, ...services }, options),
      picksForBatches: true,
      look: lookAt,
      async write(work, target) {
        const text = await writeComment({ ...work, ...services }, target);
        // An empty text is marked `isUnusable`, so the caller can tell it from a comment that may
        // be published.
        return text ? { text } : { text, isUnusable: true };
      },
      remember: recordTarget,
    },
    publishers: { reply: publisher },
  };
  return module;
}
