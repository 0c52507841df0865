// One comment at a time, for the user to review.

import type { Target, Work } from '../../engine/engine.ts';
import type { DraftContext, LinkedinCommentConfig } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { type Found, findPost } from './finding.ts';
import type { CommentWork } from './settings.ts';
import type { PostNames } from './state.ts';
import { writeComment } from './writing.ts';

export async function findTarget(
  work: CommentWork,
  options: { mustPick: boolean },
): Promise<Target | undefined> {
  // The spread comes first, so a search from here is for review whatever the options say.
  const { post, pool, reason } = await findPost(work, { ...options, isForReview: true });
  if (!post) {
    // With an empty pool the supervisor had nothing to turn down, so this message would be untrue.
    if (pool > 0) say(work, `Supervisor found nothing worth replying to${reason && `: ${reason}`}`);
    return undefined;
  }
  return { id: post.contentKey, context: contextOf(post), reason: post.reason };
}

/**
 * Renames the fields to those of a stored draft. `keysOf` later reads `postUrl` and `postKey` back
 * to recognise the post, so both have to be carried over.
 */
export function contextOf(post: Found): DraftContext {
  const { author, authorSlug, url: postUrl, text: postText, contentKey: postKey, keyword } = post;
  return { author, authorSlug, postUrl, postText, postKey, keyword };
}

export function writeFor(
  work: Work<LinkedinCommentConfig> & Pick<CommentWork, 'chat'>,
  { context, image }: Omit<Target, 'id'>,
): Promise<{ text: string; reason: string }> {
  // A context may lack either field; the writer then gets an empty text instead of undefined.
  const { author = '', postText: text = '' } = context;
  return writeComment(work, { author, text, image: image ? { data: image } : null });
}

/** Of a post that the user turned down, or that a trial found, only the address is known. */
export const keysOf = ({ postUrl, postKey }: DraftContext): PostNames => ({
  url: postUrl,
  contentKey: postKey,
});
