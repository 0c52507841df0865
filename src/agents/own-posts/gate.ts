// The last look before somebody below the user's own post is answered. Drafts wait for a long time: meanwhile the
// user may have answered by hand, the reply may be gone, or the user may have called the agent off.

import type { Page } from 'puppeteer-core';
import type { PublishItem, PublishResult } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';
import { ownPosts } from '../../sites/sites.ts';

/** A refusal, or nothing when the text may go out. Texts of any other kind pass. */
export type OwnPostGate = (page: Page, item: PublishItem) => Promise<Refusal | undefined>;

export type Refusal = Extract<PublishResult, { ok: false }>;

/** Why an answer is of no use any more, in a word: the user gave it, or the account answers this person already. */
export const ANSWERED_BY_HAND = 'manual_owner_reply';
export const ALREADY_ANSWERED = 'already-answered';

/** `blockerOf` says why an answer without the user's review must not go out any more. */
export function createGate(blockerOf: (context: DraftContext) => string | null): OwnPostGate {
  return async (page, { context }) => {
    if (context.sourceType !== 'owned-post-reply') return undefined;
    if (context.automatic && blockerOf(context)) {
      return refuse(
        'nurture_stopped',
        'Reply monitoring for this post was stopped, so the automatic reply was not sent.',
      );
    }
    const seen = await ownPosts.inspectReply(page, {
      platform: context.ownedPostPlatform ?? 'twitter',
      replyUrl: context.ownedReplyUrl || context.tweetUrl || context.postUrl,
      replyId: context.ownedReplyId,
      postId: context.ownedPostId ?? '',
      ownHandle: context.ownedPostAccount ?? '',
    });
    if (seen.kind === 'unavailable') {
      return refuse('reply_unavailable', 'That reply is no longer visible on your post.');
    }
    if (seen.kind !== 'ok') {
      return refuse(
        'could_not_verify',
        'Could not confirm that reply still answers your post and is unanswered. Try again later.',
      );
    }
    return seen.ownerReplied
      ? refuse(ANSWERED_BY_HAND, 'You already replied to this person yourself.')
      : undefined;
  };
}

function refuse(reason: string, error: string): Refusal {
  return { ok: false, reason, error };
}
