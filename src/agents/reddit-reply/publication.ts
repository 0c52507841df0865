// Brings out replies that the user approved.

import type { Publication } from '../../engine/engine.ts';
import type { DraftContext, RedditReplyConfig } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { confirmAccount } from '../common/common.ts';
import { sendReply } from './sending.ts';
import { settings } from './settings.ts';
import { enterReply, type State } from './state.ts';
import { mentionsProduct } from './writing.ts';

/**
 * Publishing and recording are separate steps: `publish` works on the page and leaves the counting
 * to `record`, which changes the state and returns the log entry.
 */
export const publication: Publication<RedditReplyConfig, State> = {
  async publish(work, { content: text, context, _firstAttemptAt: firstAttemptAt }) {
    const { page, persona } = work;
    const url = context.postUrl ?? '';
    await reddit.openPost(page, url);
    const redditUsername = await confirmAccount(work, 'reddit', persona.redditUsername);
    // The confirmed name goes into a copy, so the caller's persona stays as it was. sendReply
    // takes the account from this persona, and the later search for the reply uses the same name.
    const own = { ...work, persona: { ...persona, redditUsername } };
    // Only an explicit `true` marks a reply as automatic. A context without the flag counts as
    // reviewed by the user.
    const isReviewed = context.automatic !== true;
    return sendReply(own, { url, to: targetOf(context), text, isReviewed, firstAttemptAt });
  },

  canFind: () => true,

  record(state, agent, { type, content, context }, at) {
    const { author, subreddit, postUrl: url = '' } = context;
    const { persona, config } = settings(agent);
    // Where persona and config share a key, the value of config wins, because it is spread last.
    const product = mentionsProduct(content, { ...persona, ...config });
    enterReply(state, { url, subreddit, mentionsProduct: product }, at);
    return { type, author, reply: content, subreddit, url, repliedToUrl: url, at };
  },
};

function targetOf(context: DraftContext): reddit.CommentTargetRef {
  const { targetKind: kind, targetCommentIndex: index } = context;
  return { kind, index, author: context.targetCommentAuthor, text: context.targetCommentText };
}
