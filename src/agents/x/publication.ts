// Brings out posts and replies that the user approved.

import type { Publication } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import type { OwnPostGate } from '../own-posts/gate.ts';
import type { ReplyGate } from '../x-dm/reply-gate.ts';
import { sendPost, sendReply } from './sending.ts';
import type { XServices } from './settings.ts';
import { enterReply, type State } from './state.ts';

/**
 * Both gates concern replies only. `mayAnswer` is asked about each reply, `preparing` only about
 * those that belong to a relationship.
 */
export function createPublication(
  services: Pick<XServices, 'ledger'>,
  { mayAnswer, preparing }: { mayAnswer: OwnPostGate; preparing: ReplyGate },
): Publication<XConfig, State> {
  return {
    async publish(work, item) {
      const own = { ...work, ...services };
      const { id, type, content: text, context, _firstAttemptAt: firstAttemptAt } = item;
      // Only an explicit `true` marks an item as automatic; a missing flag means that it was
      // reviewed.
      const isReviewed = context.automatic !== true;
      if (type === 'post') {
        return sendPost(own, { text, isReviewed, commit: context.commitSha, firstAttemptAt });
      }
      // A refusal is already a complete result of `publish`, so it is returned as it is.
      const refusal = await mayAnswer(work.page, item);
      if (refusal) return refusal;
      const { tweetUrl: url = '', author, relationship } = context;
      const reply = { url, text, isReviewed, author, owner: id };
      if (!relationship) return sendReply(own, reply);
      // Asked once here, before any sending starts, and handed on below as a function, so that
      // `sendReply` can ask again: the answer may change in the meantime.
      const late = preparing.refusal(work.agentId, item);
      if (late) return { ok: false, error: late, reason: 'withheld' };
      const sent = await sendReply(own, {
        ...reply,
        preparing: {
          budget: preparing.budgetFor(relationship.account),
          refusal: () => preparing.refusal(work.agentId, item),
        },
      });
      // Entered only after success, because a failed reply has prepared nobody for a message.
      if (sent.ok) preparing.enter(item, sent.postUrl);
      return sent;
    },

    // The account's own book refuses a second reply.
    canFind: () => true,

    // Returns the log entry for a published item. A reply also changes `state`, so that its post
    // and author count as answered; a post leaves `state` alone.
    record(state, _agent, { type, content, context }, at) {
      const { topic, author, tweetUrl: url } = context;
      // For a post, `url` is its own address; for a reply below, it is the address of the post
      // that was answered.
      if (type === 'post') return { type, topic, post: content, url: context.postUrl, at };
      enterReply(state, { id: x.statusId(url ?? ''), author }, at);
      return { type, author, reply: content, url, repliedToUrl: url, at };
    },
  };
}
