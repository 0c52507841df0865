// Checks a reply below the user's own post again, right before it is answered. Drafts can wait for a long
// time, and the user may have answered by hand, or the reply may have been deleted.

import type { Page } from 'puppeteer-core';
import type { DraftContext } from '../../shared/shared.ts';
import { ownPosts, SendError } from '../../sites/sites.ts';

/** The reason for dropping an answer when the user has already given one. */
export const ANSWERED_BY_HAND = 'manual_owner_reply';

/**
 * Throws when the answer must not be sent. False for texts that do not answer a reply to the user's own post.
 */
export async function isForOwnPost(page: Page, context: DraftContext): Promise<boolean> {
  if (context.sourceType !== 'owned-post-reply') return false;
  const seen = await ownPosts.inspectReply(page, {
    platform: context.ownedPostPlatform ?? 'twitter',
    replyUrl: context.ownedReplyUrl || context.tweetUrl || context.postUrl,
    replyId: context.ownedReplyId,
    postId: context.ownedPostId ?? '',
    ownHandle: context.ownedPostAccount ?? '',
  });
  if (seen.kind === 'unavailable') {
    throw new SendError('That reply is no longer visible on your post.', 'reply_unavailable');
  }
  if (seen.kind !== 'ok') throw new SendError(UNSURE, 'could_not_verify');
  if (seen.ownerReplied)
    throw new SendError('You already replied to this person yourself.', ANSWERED_BY_HAND);
  return true;
}

const UNSURE = 'Could not confirm that reply still answers your post and is unanswered. Try again later.';
