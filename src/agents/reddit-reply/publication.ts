// Brings out replies that the user approved.

import type { Page } from 'puppeteer-core';
import type { Publication, PublishItem } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { settings } from './settings.ts';
import { enterReply, type State } from './state.ts';
import { mentionsProduct } from './writing.ts';

export const publication: Publication<State> = {
  async publish(page: Page, { redditUsername }, { content, context, _firstAttemptAt }: PublishItem) {
    const result = await reddit.executeReply(page, context.postUrl ?? '', targetOf(context), content, {
      ownUsername: redditUsername,
      alreadyPostedSince: _firstAttemptAt,
    });
    return 'alreadyPosted' in result
      ? { ok: true, alreadyPosted: true, postedAt: result.comment.createdAt }
      : { ok: true };
  },

  record(state, agent, { type, content, context }, at) {
    const { author, subreddit, postUrl: url = '' } = context;
    const { persona, config } = settings(agent);
    const product = mentionsProduct(content, { ...persona, ...config });
    enterReply(state, { url, subreddit, mentionsProduct: product }, at);
    return { type, author, reply: content, subreddit, url, repliedToUrl: url, at };
  },
};

function targetOf(context: DraftContext): reddit.CommentTargetRef {
  const { targetKind: kind, targetCommentIndex: index } = context;
  return { kind, index, author: context.targetCommentAuthor, text: context.targetCommentText };
}
