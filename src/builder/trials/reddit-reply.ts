// A Reddit reply agent answers its first thread while the user watches.

import type { DraftContext, Handlers, RedditTarget, TrialRedditThread } from '../../shared/shared.ts';
import type { TrialDesk } from './trial-desk.ts';

export function redditReplyTrial(trial: TrialDesk): Handlers {
  return {
    async 'find-trial-reddit-post'(ob) {
      const found = await trial.find('reddit-reply', ob, {
        searching: 'Searching Reddit for a post to reply to...',
        nothing: 'No suitable post found. Try adding more subreddits or keywords.',
        skipped: { excludeIds: ob.trialSkipRedditIds ?? [] },
      });
      // With a target, the chosen thread is reshaped for the page; any other answer passes through
      // unchanged.
      return 'target' in found
        ? { ok: true, post: threadOf(found.target.context, found.target.reason) }
        : found;
    },

    async 'generate-trial-reddit-reply'({ ob, postContext, targetCommentText }) {
      // The comment's text alone decides the kind: a missing or empty one means a reply to the
      // post itself.
      const { text } = await trial.write('reddit-reply', ob, {
        postText: postContext,
        targetKind: targetCommentText ? 'comment' : 'root',
        targetCommentText,
      });
      return { reply: text };
    },

    'execute-trial-reddit-reply'({ postUrl, replyText, agentId, subreddit = '', target, commentIndex }) {
      // A payload without `target` can name the comment by number: `commentIndex` 2 gives
      // `targetCommentIndex` 2 with an empty author and text.
      const context = {
        postUrl,
        subreddit,
        ...contextOf(target ?? { index: commentIndex ?? 0, author: '', text: '' }),
      };
      const posting = 'Posting your Reddit reply...';
      return trial.publish('reddit-reply', agentId, { type: 'reply', content: replyText, context, posting });
    },
  };
}

/**
 * Flattens the context for the page. `contextOf` builds the target fields again when the reply is
 * published, so the two must agree on names and on the index.
 */
function threadOf(context: DraftContext, targetReason = ''): TrialRedditThread {
  const { postUrl = '', subreddit = '', title = '', postText = '', postAuthor = '' } = context;
  const {
    targetKind = 'root',
    targetCommentIndex = -1,
    targetCommentAuthor = '',
    targetCommentText = '',
  } = context;
  // Only the targeted comment is passed on, so `comments` has one entry or none. Its place in that
  // list is not its index: a comment with index 5 is still entry 0, which is why
  // `targetCommentIndex` goes along separately.
  const comment = { index: targetCommentIndex, author: targetCommentAuthor, text: targetCommentText };
  return {
    url: postUrl,
    subreddit,
    title,
    body: postText,
    author: postAuthor,
    comments: targetKind === 'comment' ? [comment] : [],
    targetKind,
    targetCommentIndex,
    targetReason,
  };
}

function contextOf(target: RedditTarget): DraftContext {
  // The index -1 stands for the post itself, the same value that `threadOf` assumes when none is
  // given. A target without a `kind` is treated as a comment.
  if (target.kind === 'root') return { targetKind: 'root', targetCommentIndex: -1 };
  const { index, author, text } = target;
  return {
    targetKind: 'comment',
    targetCommentIndex: index,
    targetCommentAuthor: author,
    targetCommentText: text,
  };
}
