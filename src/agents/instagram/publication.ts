// Brings out comments that the user approved.

import { RateLimitError } from '../../browser/browser.ts';
import type { Publication } from '../../engine/engine.ts';
import { type InstagramConfig, toInstagramHashtags } from '../../shared/shared.ts';
import { beginRest, cycleCooldown, explainCooldown } from './cooldown.ts';
import { openPages } from './pages.ts';
import { LATER, sendComment } from './sending.ts';
import type { InstagramServices } from './settings.ts';
import { enterTarget, loadState, type State } from './state.ts';

/**
 * A comment counts as reviewed by the user unless its context says `automatic: true`, so a missing
 * flag means reviewed.
 */
export const createPublication = (services: InstagramServices): Publication<InstagramConfig, State> => ({
  async publish(work, { content: text, context, _firstAttemptAt: firstAttemptAt }) {
    // Checked before `sendComment` takes a page, so a resting account spends none of its budget
    // here.
    const cooldown = cycleCooldown(loadState(work.stateFile), { force: true });
    if (cooldown) return { ok: false, error: explainCooldown(cooldown), reason: LATER };
    const { postUrl: url = '', author, automatic } = context;
    const own = { ...work, ...services };
    try {
      // The `await` is needed: without it, a rejected promise would leave this function past the
      // catch below.
      return await sendComment(own, openPages(own), {
        url,
        author,
        text,
        isReviewed: automatic !== true,
        firstAttemptAt,
      });
    } catch (error) {
      // Only a rate limit becomes a result that can be retried. Every other error goes on to the
      // caller.
      if (!(error instanceof RateLimitError)) throw error;
      beginRest(work.stateFile);
      return { ok: false, error: 'Instagram limited or challenged browsing.', reason: LATER };
    }
  },

  canFind: () => true,

  record(state, agent, { type, content: comment, context }, at) {
    const { author, postUrl, hashtag } = context;
    enterTarget(state, context, at);
    // The next search goes on behind the hashtag that led here.
    const tags = toInstagramHashtags(agent.hashtags ?? []);
    // The offset moves only if it still points at this hashtag, so a second comment from the same
    // hashtag does not skip one. With three tags, offset 2 goes back to 0. With no tags nothing
    // matches, so the modulo by zero is never reached.
    if (hashtag && tags[state.hashtagOffset] === hashtag) {
      state.hashtagOffset = (state.hashtagOffset + 1) % tags.length;
    }
    return { type, author, comment, postUrl, hashtag, at };
  },
});
