// Brings out posts and replies that the user approved.

import type { Publication } from '../../engine/engine.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import type { OwnPostGate } from '../own-posts/gate.ts';
import { sendPost, sendReply } from './sending.ts';
import { enterTarget, type State } from './state.ts';

/**
 * Hands an approved item to sendPost or sendReply, and afterwards turns the same item into an
 * entry for the history. For replies, record also enters the answered post and its author in the
 * state.
 */
export const createPublication = (mayAnswer: OwnPostGate): Publication<ThreadsConfig, State> => ({
  async publish(work, item) {
    const { type, content: text, context, _firstAttemptAt: firstAttemptAt } = item;
    const { postUrl: url = '', author, commitSha: commit } = context;
    // Only an explicit true makes an item automatic; without the flag it counts as reviewed.
    const isReviewed = context.automatic !== true;
    if (type === 'post') return sendPost(work, { text, isReviewed, commit, firstAttemptAt });
    // Replies alone pass this gate. A refusal becomes the result, and nothing is sent.
    const refusal = await mayAnswer(work.page, item);
    return refusal ?? sendReply(work, { url, author, text, isReviewed, firstAttemptAt });
  },

  canFind: () => true,

  record(state, _agent, { type, content, context }, at) {
    const { topic, author, postUrl: url } = context;
    if (type === 'post') return { type, topic, post: content, url, at };
    enterTarget(state, { id: threads.postId(url), author }, at);
    return { type, author, reply: content, url, repliedToUrl: url, at };
  },
});
