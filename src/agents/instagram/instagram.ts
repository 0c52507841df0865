// Comments on fresh posts of people who fit the user's business. It finds them through hashtags, has the model
// judge them, and keeps an eye on those who are worth it.

import type { AgentModule } from '../../engine/engine.ts';
import type { InstagramConfig } from '../../shared/shared.ts';
import { oneOrNone } from '../common/common.ts';
import { runCycle } from './cycle.ts';
import { findTarget } from './drafts.ts';
import { createPublication } from './publication.ts';
import { type InstagramServices, settings } from './settings.ts';
import { enterTarget, loadState, type State, saveState } from './state.ts';
import { createWatchlistRequests } from './watchlist-requests.ts';
import { writeComment } from './writing.ts';

export function createInstagram(services: InstagramServices): AgentModule<InstagramConfig, State> {
  /** Nobody looks before the application has begun. */
  let watchlistChanged = (_agentId: string) => {};
  const thenTell = async <T>(agentId: string, search: Promise<T>): Promise<T> => {
    const result = await search;
    watchlistChanged(agentId);
    return result;
  };
  return {
    settings: (agent, options) => settings(services.store, agent, options),
    loadState,
    saveState,
    runCycle: (work) => thenTell(work.agentId, runCycle({ ...work, ...services })),
    answers: {
      find: async (work) => oneOrNone(await thenTell(work.agentId, findTarget({ ...work, ...services }))),
      async write(work, { context, image }) {
        const { author = '', postText: caption = '', hashtag = '' } = context;
        const occasion = { author, caption, hashtag, image: image ? { data: image } : null };
        return { text: await writeComment({ ...work, ...services }, occasion) };
      },
      remember: enterTarget,
    },
    publication: createPublication(services),
    services({ host, recordFeedback }) {
      const requests = createWatchlistRequests(host, recordFeedback);
      watchlistChanged = requests.changed;
      return { handlers: requests.handlers };
    },
  };
}
