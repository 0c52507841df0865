// Brings out comments that the user approved.

import type { Publication } from '../../engine/engine.ts';
import { type FacebookConfig, withoutEmpty } from '../../shared/shared.ts';
import { sendComment } from './sending.ts';
import { enterTarget, keyOf, type State } from './state.ts';

export const publication: Publication<FacebookConfig, State> = {
  // Only an explicit `automatic: true` makes the comment count as unreviewed; a context without
  // that field counts as approved by the user.
  publish: (work, { content: text, context, _firstAttemptAt: firstAttemptAt }) =>
    sendComment(work, { post: context, text, isReviewed: context.automatic !== true, firstAttemptAt }),

  canFind: () => true,

  record(state, agent, { type, content: comment, context }, at) {
    const { author, postUrl, source } = context;
    enterTarget(state, context, at);
    // The next search goes on behind the keyword that led here.
    const keywords = withoutEmpty(agent.keywords);
    // The offset indexes the same filtered list that the search uses. With three keywords and
    // offset 2, a match moves it to 0. Without the check on `source`, a missing source would equal
    // the missing entry of an empty list, and the remainder by 0 would store NaN.
    if (source && keywords[state.searchOffset] === source) {
      state.searchOffset = (state.searchOffset + 1) % keywords.length;
    }
    return { type, author, comment, postUrl, postKey: keyOf(context), source, at };
  },
};
