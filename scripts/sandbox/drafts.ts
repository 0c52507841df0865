// What waits for review when the sandbox opens: an agent that asks first has been at work.

import type { PendingDraft } from '../../src/shared/shared.ts';
import type { Store } from '../../src/store/store.ts';
import { postUrl } from '../../test/doubles/reddit/content.ts';
import type { Post } from '../../test/doubles/reddit/reddit.ts';
import { replyTo } from './model.ts';

const AGENT = 'agent-careful';
const COUNT = 5;
const APART = 17 * 60_000;

export function addDrafts(store: Store, posts: Post[]): void {
  const threads = posts.filter(({ comments, marks }) => comments.length > 2 && marks.length === 0);
  const drafts = threads.slice(0, COUNT).map((post, index): PendingDraft => {
    const { title, text, author, subreddit, comments } = post;
    const [comment] = comments;
    return {
      id: `sandbox-${index}`,
      type: 'reply',
      status: 'pending',
      model: '✦ Tarvo AI',
      generatedAt: Date.now() - (index + 1) * APART,
      content: replyTo(`${title} ${text}`),
      context: {
        title,
        postText: text,
        postAuthor: author,
        author: `r/${subreddit}`,
        subreddit,
        postUrl: `https://www.reddit.com${postUrl(post)}`,
        targetKind: 'comment',
        targetCommentIndex: 0,
        targetCommentText: comment.text,
        targetCommentAuthor: comment.author,
      },
    };
  });
  store.savePendingBacklog({ ...store.loadPendingBacklog(), [AGENT]: drafts });
}
