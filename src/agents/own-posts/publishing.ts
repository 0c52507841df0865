// Publishes answers that the user does not review, one job each. Whether they may still go out is asked before the
// job waits, when its turn comes, and right before the text is sent.

import type { AgentTools, PublishResult } from '../../engine/engine.ts';
import {
  accountOn,
  type DraftContext,
  messageOf,
  normHandle,
  type OwnedPostRecord,
  watchedSite,
} from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import type { Answer } from './answering.ts';
import { bookOf, type PostKey, type WatchingModules } from './books.ts';
import { ALREADY_ANSWERED, ANSWERED_BY_HAND } from './gate.ts';
import { isSamePost, markSeen } from './records.ts';
import { stopText } from './texts.ts';
import { watchProblem } from './watching.ts';

export function createAnswerPublishing(tools: AgentTools, modules: WatchingModules) {
  const { host } = tools;

  /** Why an answer may not go out; null when it may. What cannot be read is a reason, too. */
  function blocker(agentId: string, post: PostKey): string | null {
    try {
      const agent = findAgent(host.store, agentId);
      if (!agent) return 'agent_deleted';
      const problem = watchProblem(agent);
      if (problem) return problem;
      if (agent.approvalMode === 'manual') return 'not_automatic';
      const record = bookOf(host.store, modules, agent)
        .posts()
        .find((known) => isSamePost(known, post));
      if (record?.status !== 'active') return 'not_watching';
      const site = watchedSite(agent) ?? 'twitter';
      return record.account === accountOn(site, agent) ? null : 'account_mismatch';
    } catch {
      return 'could_not_verify';
    }
  }

  function update(agentId: string, { post }: Answer, change: (record: OwnedPostRecord) => void): void {
    const agent = findAgent(host.store, agentId);
    if (agent) bookOf(host.store, modules, agent).update(post, change);
  }

  /** The reply is looked at again, and nobody was answered. */
  function unsettle(agentId: string, answer: Answer): void {
    update(agentId, answer, (record) => {
      delete record.seenReplyIds[answer.reply.id];
      delete record.answeredAuthors[normHandle(answer.reply.author)];
    });
  }

  function block(agentId: string, answer: Answer, reason: string): PublishResult {
    unsettle(agentId, answer);
    const msg = `Did not send the automatic reply to @${answer.reply.author}: reply monitoring stopped (${stopText(reason)}).`;
    host.sendLog({ level: 'info', msg, agentId });
    host.trackEvent('owned_post_reply_blocked', { platform: answer.post.platform, reason });
    return { ok: false, reason: 'nurture_stopped', error: msg };
  }

  async function publish(agentId: string, answer: Answer): Promise<PublishResult> {
    const reason = blocker(agentId, answer.post);
    const agent = findAgent(host.store, agentId);
    if (reason || !agent) return block(agentId, answer, reason ?? 'agent_deleted');
    const { id } = answer.reply;
    const result = await tools.drafts
      .publishNow(agent, answer.item)
      .catch((error): PublishResult => ({ ok: false, error: messageOf(error) }));
    if (result.ok) {
      update(agentId, answer, (record) => {
        markSeen(record, id, 'published');
        record.counts.answered++;
      });
      host.trackEvent('owned_post_reply_published', { platform: answer.post.platform });
    } else if (result.reason === ANSWERED_BY_HAND) {
      update(agentId, answer, (record) => markSeen(record, id, ANSWERED_BY_HAND));
    } else if (result.reason === ALREADY_ANSWERED) {
      update(agentId, answer, (record) => markSeen(record, id, 'not_queued'));
    } else unsettle(agentId, answer);
    return result;
  }

  return {
    blockerOf({ linkedReplyAgentId, ownedPostAgentId, ownedPostPlatform, ownedPostId }: DraftContext) {
      const post = { platform: ownedPostPlatform ?? 'twitter', postId: ownedPostId ?? '' };
      return blocker(linkedReplyAgentId || ownedPostAgentId || '', post);
    },

    /** Does not wait for them. */
    publishAll(agentId: string, answers: Answer[]): void {
      for (const answer of answers) {
        const reason = blocker(agentId, answer.post);
        if (reason) {
          block(agentId, answer, reason);
          continue;
        }
        tools
          .enqueueBrowserJob<PublishResult>(agentId, () => publish(agentId, answer))
          .then((result) => {
            // Its turn never comes.
            if ('deferred' in result && result.deferred) unsettle(agentId, answer);
          })
          .catch((error) => console.error(`[owned-post] ${messageOf(error)}`));
      }
    },
  };
}
