// One reply at a time, for the user to review.

import type { Target } from '../../engine/engine.ts';
import type { DraftContext, RedditReplyConfig } from '../../shared/shared.ts';
import type { reddit } from '../../sites/sites.ts';
import { say, type Writing } from '../common/common.ts';
import { findPosts } from './search.ts';
import { pickTopPosts } from './selection.ts';
import type { RedditWork } from './settings.ts';
import { postKey, subredditKey } from './state.ts';
import { type Opening, openThread } from './thread.ts';
import { mayMentionIn, writeReply } from './writing.ts';

/**
 * Passed to findPosts as the number of candidates wanted. It is larger than MOST_OPENED so that
 * the model has posts to choose between.
 */
const WANTED = 6;
/**
 * Limits the shortlist, and so the number of threads that one call opens before it gives up.
 */
const MOST_OPENED = 3;

export async function findTarget(work: RedditWork): Promise<Target | undefined> {
  const candidates = await findPosts(work, WANTED);
  if (candidates.length === 0) {
    say(work, 'No candidate posts matched — nothing to draft.');
    return undefined;
  }
  // The prompt asks for the best fit first, and the loop below tries the posts in the order
  // returned here. In a run the list is also empty when the model fails, so the message below
  // covers that case too.
  const shortlist = await pickTopPosts(work, candidates, MOST_OPENED);
  if (shortlist.length === 0) {
    say(work, 'None of the candidates were a good fit.');
    return undefined;
  }
  say(work, `Shortlisted ${shortlist.length} post(s) — opening them.`);
  // The first thread that opens ends the search. The posts after it are neither opened nor
  // recorded here.
  for (const { url, title, subreddit } of shortlist) {
    say(work, `Reading: "${title.slice(0, 80)}" (r/${subreddit ?? '?'})`);
    const thread = await openThread(work, url, { anyAge: true });
    // The two results of openThread are told apart by whether the key `refused` exists, not by its
    // value. Only past this check does `thread` have the fields of an Opening that contextOf
    // needs.
    if (!('refused' in thread)) {
      return {
        id: postKey(url),
        reason: thread.reason,
        context: contextOf({ url, subreddit }, thread),
      };
    }
    const { refused, reason } = thread;
    say(
      work,
      reason
        ? `Passed on this post — ${reason}. Trying the next one.`
        : `Skipped (${refused}) — trying the next one.`,
    );
  }
  say(work, 'Every shortlisted post was skipped — nothing to draft this cycle.');
  return undefined;
}

export async function draftReply(
  work: Writing<RedditReplyConfig>,
  { context, image }: Omit<Target, 'id'>,
): Promise<{ text: string }> {
  // A post without body text is represented by its title; `||` makes an empty string count as
  // missing too. Only the kind 'root' drops the comment text, so a context without a kind still
  // passes on what it holds. The author falls back to the poster in the same way, because
  // contextOf stores '' when no comment was chosen.
  const text = await writeReply(work, {
    post: context.postText || context.title || '',
    comment: context.targetKind === 'root' ? undefined : context.targetCommentText,
    author: context.targetCommentAuthor || context.postAuthor,
    mayMention: mayMentionIn(work, subredditKey({ subreddit: context.subreddit, url: context.postUrl })),
    image: image ? { data: image } : undefined,
  });
  return { text };
}

export function contextOf(
  { url: postUrl, subreddit }: Pick<reddit.ListingRow, 'url' | 'subreddit'>,
  { title, body, author, comment }: Opening,
): DraftContext {
  // A missing comment is what makes this a reply to the post: the kind becomes 'root', the index
  // -1 and the comment's text and author ''. With a comment, its own index is kept, and 0 stays 0
  // because `??` replaces only null and undefined.
  return {
    postUrl,
    subreddit,
    author: subreddit ? `r/${subreddit}` : '',
    title,
    postText: body,
    postAuthor: author,
    targetKind: comment ? 'comment' : 'root',
    targetCommentIndex: comment?.index ?? -1,
    targetCommentText: comment?.text ?? '',
    targetCommentAuthor: comment?.author ?? '',
  };
}
