// Comments on posts that fit the user's business: in their groups, in search results, in the home feed and below
// reels.

import type { AgentModule } from '../../engine/engine.ts';
import { type FacebookConfig, readSettings } from '../../shared/shared.ts';
import { runCycle } from './cycle.ts';
import { findTarget } from './drafts.ts';
import { publication } from './publication.ts';
import type { FacebookServices } from './settings.ts';
import { enterTarget, loadState, type State, saveState } from './state.ts';
import { writeComment } from './writing.ts';

export const createFacebook = (services: FacebookServices): AgentModule<FacebookConfig, State> => ({
  settings: (agent) => readSettings('facebook', agent),
  loadState,
  saveState,
  runCycle: (work) => runCycle({ ...work, ...services }),
  answers: {
    find: (work, options) => findTarget({ ...work, ...services }, options),
    async write(work, { context }) {
      const { author = '', postText: text = '', source = '' } = context;
      return { text: await writeComment({ ...work, ...services }, { author, text, source }) };
    },
    remember: enterTarget,
  },
  publication,
});
