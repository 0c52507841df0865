// Publishes answers that the user does not review, one job each. Each answer is checked again when its job
// starts, and right before it is sent.

import type { AgentTools, PublishResult } from '../../engine/engine.ts';
import { ALREADY_ANSWERED } from '../../engine/engine.ts';
import {
  accountOn,
  messageOf,
  normHandle,
  type OwnedPostRecord,
  runMode,
  stopText,
  watchedSite,
} from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import type { Answer } from './answering.ts';
import { ANSWERED_BY_HAND } from './last-look.ts';
import { isSamePost, markSeen } from './records.ts';
import { addNeedsYou } from './screening.ts';
import { type PostKey, type WatchingModules, watchedPosts } from './watched-posts.ts';
import { watchProblem } from './watching.ts';

/** What is stored for a reply whose answer will never be sent, by the reason. */
const SETTLED: Record<string, string> = {
  [ANSWERED_BY_HAND]: ANSWERED_BY_HAND,
  [ALREADY_ANSWERED]: 'not_queued',
};

/** Reasons why a page that loaded did not accept the answer. Replies may be closed there. */
const NOT_TAKEN = new Set(['refused', 'no-composer', 'not-inserted', 'not-submitted']);
const MAX_TRIES = 3;

/** The returned function does not wait for the answers to be sent. */
export function createAnswerPublishing(
  tools: AgentTools,
  modules: WatchingModules,
): (agentId: string, answers: Answer[]) => void {
  const { host, drafts } = tools;
  /** How often the site refused an answer, by the id of the reply. */
  const tries = new Map<string, number>();

  /**
   * Why an answer must not be sent; undefined when it may. Not allowed either when the agent's data cannot be
   * read.
   */
  function blocker(agentId: string, post: PostKey): string | undefined {
    try {
      const agent = findAgent(host.store, agentId);
      if (!agent) return 'agent_deleted';
      const problem = watchProblem(agent);
      if (problem) return problem;
      if (runMode(agent) === 'review') return 'not_automatic';
      const record = watchedPosts(host.store, modules, agent)
        .posts()
        .find((known) => isSamePost(known, post));
      if (record?.status !== 'active') return 'not_watching';
      return record.account === accountOn(watchedSite(agent) ?? 'twitter', agent)
        ? undefined
        : 'account_mismatch';
    } catch {
      return 'could_not_verify';
    }
  }

  function update(agentId: string, { post }: Answer, change: (record: OwnedPostRecord) => void): void {
    const agent = findAgent(host.store, agentId);
    if (agent) watchedPosts(host.store, modules, agent).update(post, change);
  }

  /** Deletes the record that a reply was answered, so that the next check looks at it again. */
  function unsettle(agentId: string, answer: Answer): void {
    update(agentId, answer, (record) => {
      delete record.seenReplyIds[answer.reply.id];
      delete record.answeredAuthors[normHandle(answer.reply.author)];
    });
  }

  /**
   * True when an answer has failed too often: each try costs pages and a call of the model, and delays other
   * answers.
   */
  function isGivenUp(replyId: string, reason = ''): boolean {
    if (!NOT_TAKEN.has(reason)) return false;
    const count = (tries.get(replyId) ?? 0) + 1;
    tries.set(replyId, count);
    return count >= MAX_TRIES;
  }

  async function publish(agentId: string, answer: Answer): Promise<PublishResult> {
    const { post, reply, item } = answer;
    const agent = findAgent(host.store, agentId);
    if (!agent) return { ok: false, error: 'Agent not found' };
    let stopped = blocker(agentId, post);
    const forbids = () => {
      stopped = blocker(agentId, post);
      return stopped && saying(answer, stopped);
    };
    const result: PublishResult = stopped
      ? { ok: false, error: saying(answer, stopped) }
      : await drafts
          .publishNow(agent, item, { forbids })
          .catch((error) => ({ ok: false, error: messageOf(error) }));
    const { platform } = post;
    if (result.ok) {
      update(agentId, answer, (record) => {
        markSeen(record, reply.id, 'published');
        record.counts.answered++;
      });
      host.trackEvent('owned_post_reply_published', { platform });
      return result;
    }
    const isLeft = isGivenUp(reply.id, result.reason);
    if (isLeft) {
      const msg = `Left @${reply.author}'s reply unanswered: ${result.error}`;
      host.sendLog({ level: 'warn', msg, agentId });
    }
    // An answer that may have been sent is not written again.
    const settled = result.mayBeOut ? 'unconfirmed' : isLeft ? 'not_queued' : SETTLED[result.reason ?? ''];
    if (settled) {
      update(agentId, answer, (record) => {
        markSeen(record, reply.id, settled);
        if (isLeft) addNeedsYou(record, reply, 'unclear');
      });
    } else unsettle(agentId, answer);
    if (stopped) {
      host.sendLog({ level: 'info', msg: saying(answer, stopped), agentId });
      host.trackEvent('owned_post_reply_blocked', { platform, reason: stopped });
    }
    return result;
  }

  return (agentId, answers) => {
    for (const answer of answers) {
      tools
        .enqueueBrowserJob<PublishResult>(agentId, () => publish(agentId, answer))
        .then((result) => {
          // The job was dropped before it started, so the answer was not sent.
          if ('deferred' in result && result.deferred) unsettle(agentId, answer);
        })
        .catch((error) => console.error(`[owned-post] ${messageOf(error)}`));
    }
  };
}

const saying = ({ reply }: Answer, stopped: string) =>
  `Did not send the automatic reply to @${reply.author}: reply monitoring stopped (${stopText(stopped)}).`;
