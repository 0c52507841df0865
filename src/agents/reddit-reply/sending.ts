// Sends one reply below the post that the page shows, whether a run wrote it or the user approved it.

import type { PublishResult } from '../../engine/engine.ts';
import type { Ms } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { publishOnce } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { changeState, enterAttempt, type State } from './state.ts';

export interface Reply {
  url: string;
  to: reddit.CommentTargetRef;
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
}

export function sendReply(
  work: Omit<RedditWork, 'chat'>,
  { url, to, text, isReviewed, firstAttemptAt }: Reply,
): Promise<PublishResult> {
  const { page, persona } = work;
  const { redditUsername: ownUsername = '' } = persona;
  return publishOnce<State>(work, {
    ...{ text, isReviewed, firstAttemptAt },
    ...{ platform: 'reddit', account: ownUsername, changeState },
    enter: (state, at) => enterAttempt(state, url, at),
    async send(outgoing) {
      // Whoever watches may have gone elsewhere.
      await reddit.returnToPost(page, url);
      return reddit.executeReply(page, to, outgoing, { ownUsername });
    },
    async find(since) {
      const comment = await reddit.findRecentReply(page, url, ownUsername, text, since);
      return comment && { postedAt: comment.createdAt };
    },
  });
}
