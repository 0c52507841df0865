// Brings out comments that the user approved.

import type { Publication } from '../../engine/engine.ts';
import type { InstagramConfig } from '../../shared/shared.ts';
import { openPages } from './pages.ts';
import { sendComment } from './sending.ts';
import type { InstagramServices } from './settings.ts';
import { enterTarget, type State } from './state.ts';

export const createPublication = (services: InstagramServices): Publication<InstagramConfig, State> => ({
  publish(work, { content: text, context, _firstAttemptAt: firstAttemptAt }) {
    const { postUrl: url = '', author, automatic } = context;
    const own = { ...work, ...services };
    return sendComment(own, openPages(own), {
      ...{ url, author, text, isReviewed: automatic !== true, firstAttemptAt },
    });
  },

  canFind: () => true,

  record(state, _agent, { type, content: comment, context }, at) {
    const { author, postUrl, hashtag } = context;
    enterTarget(state, context, at);
    return { type, author, comment, postUrl, hashtag, at };
  },
});
