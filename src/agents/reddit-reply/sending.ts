// Sends one reply below the post that the page shows, whether a run wrote it or the user approved it.

import type { PageWork, PublishResult } from '../../engine/engine.ts';
import type { AgentState, Iso, Ms } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { type Publishing, publishOnce } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { changeState, enterAttempt, type State } from './state.ts';

export interface Reply {
  url: string;
  to: reddit.CommentTargetRef;
  text: string;
  /** By the user. */
  isReviewed: boolean;
  firstAttemptAt?: Ms;
  /** Leaves people alone whom the user answered by hand. */
  skipIfOwnerReplied?: true;
}

export function sendReply(work: Omit<RedditWork, 'chat'>, reply: Reply): Promise<PublishResult> {
  const { redditUsername: account } = work.persona;
  const enter = (state: State, at: Iso) => enterAttempt(state, reply.url, at);
  return bringOutReply<State>(work, reply, { account, changeState, enter });
}

/** The same for agents with other books. */
export function bringOutReply<Books extends AgentState>(
  work: PageWork,
  { url, to, text, isReviewed, firstAttemptAt, skipIfOwnerReplied }: Reply,
  { account: ownUsername = '', ...books }: Pick<Publishing<Books>, 'account' | 'changeState' | 'enter'>,
): Promise<PublishResult> {
  const { page } = work;
  return publishOnce<Books>(work, {
    ...books,
    text,
    isReviewed,
    firstAttemptAt,
    platform: 'reddit',
    account: ownUsername,
    async send(outgoing) {
      // Whoever watches may have gone elsewhere.
      await reddit.returnToPost(page, url);
      return reddit.executeReply(page, to, outgoing, { ownUsername, skipIfOwnerReplied });
    },
    async find(since) {
      const comment = await reddit.findRecentReply(page, url, ownUsername, text, since);
      return comment && { postedAt: comment.createdAt };
    },
  });
}
