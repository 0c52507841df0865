// Comments on new posts of people who fit the user's business. The agent finds them through hashtags, has the
// model judge them, and watches those who are worth it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import type { InstagramConfig } from '../../shared/shared.ts';
import { runCycle } from './cycle.ts';
import { openPages } from './pages.ts';
import { createPublisher } from './publisher.ts';
import { type InstagramServices, type InstagramWork, settings } from './settings.ts';
import { loadState, recordTarget, type State, saveState } from './state.ts';
import { findTargets, lookAt } from './targets.ts';
import { createWatchlistRequests } from './watchlist-requests.ts';
import { writeComment } from './writing.ts';

export function createInstagram(services: InstagramServices): AgentModule<InstagramConfig, State> {
  /** A placeholder until `services` is called. */
  let watchlistChanged = (_agentId: string) => {};
  const thenTell = async <T>(agentId: string, search: Promise<T>): Promise<T> => {
    const result = await search;
    watchlistChanged(agentId);
    return result;
  };
  /** Steps of one run or search share their pages. */
  const withPages = (work: PageWork<InstagramConfig> & Partial<InstagramWork>): InstagramWork => {
    const own = { ...work, ...services };
    return { ...own, pages: work.pages ?? openPages(own) };
  };
  const module: AgentModule<InstagramConfig, State> = {
    settings: (agent, options) => settings(services.store, agent, options),
    loadState,
    saveState,
    runCycle: (work) => thenTell(work.agentId, runCycle(withPages(work), module)),
    answers: {
      find: (work) => thenTell(work.agentId, findTargets(withPages(work))),
      look: (work, target) => lookAt(withPages(work), target),
      async write(work, { context, image }) {
        const { author = '', postText: caption = '', hashtag = '' } = context;
        const occasion = { author, caption, hashtag, image: image ? { data: image } : null };
        const text = await writeComment({ ...work, ...services }, occasion);
        return text ? { text } : { text, isUnusable: true };
      },
      // Only the post is recorded, not its author: they got no comment, and agents that write messages would
      // refer to one.
      remember: (state, { postUrl }, at) => recordTarget(state, { postUrl }, at),
    },
    publishers: { reply: createPublisher(withPages) },
    services({ host, recordFeedback }) {
      const requests = createWatchlistRequests(host, recordFeedback);
      watchlistChanged = requests.changed;
      return { handlers: requests.handlers };
    },
  };
  return module;
}
