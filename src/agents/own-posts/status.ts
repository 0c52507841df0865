// Requests that show and change which of the user's own posts are watched.

import type { AgentTools } from '../../engine/engine.ts';
import {
  type Agent,
  type Handlers,
  isWatchingOwnPosts,
  messageOf,
  type OwnedPostCounts,
  type OwnPostsStatus,
  stopText,
} from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { type WatchingModules, watchedPosts } from './watched-posts.ts';
import { watchProblem } from './watching.ts';

/**
 * Cuts the post text only in the answer to a status request; the stored record keeps all of it.
 */
const LONGEST_TEXT = 280;
const NO_AGENT = { ok: false, error: 'Agent not found' } as const;

/**
 * Each request calls `watchedBy` anew, and `posts` and `change` load the state file each time, so
 * an answer reflects what runs have written in the meantime.
 */
export function createStatusRequests({ host }: AgentTools, modules: WatchingModules): Handlers {
  const { store } = host;
  const watchedBy = (agent: Agent) => watchedPosts(store, modules, agent);

  /** Returns the reason as an answer instead of throwing an error. */
  function withAgent<T extends object>(agentId: string, answer: (agent: Agent) => T) {
    // The lookup of the agent is inside the `try` as well. The answers are synchronous, so
    // whatever they throw is caught here too; an async `answer` would escape it.
    try {
      const agent = findAgent(store, agentId);
      return agent ? answer(agent) : NO_AGENT;
    } catch (error) {
      return { ok: false as const, error: messageOf(error) };
    }
  }

  return {
    'stop-owned-post': ({ agentId, postId }) =>
      withAgent(agentId, (agent) => {
        // `stop` counts only records that were still active, so a post that was stopped earlier
        // gives 0 and is answered like an unknown one.
        const stopped = watchedBy(agent).stop('manual', (record) => record.postId === String(postId));
        if (stopped === 0) return { ok: false as const, error: 'That post is not being watched.' };
        host.trackEvent('owned_post_monitor_stopped', { reason: 'manual', count: 1 });
        return { ok: true as const };
      }),

    'dismiss-owned-post-needs-you': ({ agentId, replyId }) =>
      withAgent(agentId, (agent) => {
        let isFound = false;
        watchedBy(agent).change(({ ownedPosts }) => {
          for (const record of ownedPosts) {
            const left = record.needsYou.filter(({ id }) => id !== String(replyId));
            // Once true, it stays true: a later record without this reply must not reset it.
            isFound ||= left.length < record.needsYou.length;
            record.needsYou = left;
          }
          // False keeps `change` from writing the file when no entry was removed.
          return isFound;
        });
        return isFound ? { ok: true as const } : { ok: false as const };
      }),

    'get-owned-post-nurture-status': ({ agentId }) =>
      withAgent(agentId, (agent) => ({ ok: true as const, ...statusOf(agent) })),
  };

  function statusOf(agent: Agent): OwnPostsStatus {
    const records = watchedBy(agent).posts();
    // `filter` returns a new array, so sorting it leaves the order of `records` alone.
    const active = records
      .filter(({ status }) => status === 'active')
      .sort((one, other) => other.publishedAt - one.publishedAt);
    // A missing `nextCheckAt` becomes an empty array, which `flatMap` drops: times of 500, null
    // and 300 give [500, 300], and the earliest check is 300. A null left in would count as 0 in
    // `Math.min`.
    const due = active.flatMap(({ nextCheckAt }) => nextCheckAt ?? []);
    const stopped = records
      .filter(({ status }) => status === 'stopped')
      .sort((one, other) => (other.stoppedAt ?? 0) - (one.stoppedAt ?? 0));
    // The newest stop comes first, and records without `stoppedAt` come last. Undefined if no post
    // was stopped, which ends up as null in the answer.
    const reason = stopped[0]?.stopReason;
    // Adds up stopped posts too, so the totals can exceed the sum of the counts in `posts`, which
    // lists active ones only.
    const sum = (name: keyof OwnedPostCounts) => records.reduce((all, { counts }) => all + counts[name], 0);
    return {
      watching: isWatchingOwnPosts(agent),
      problem: watchProblem(agent),
      posts: active.map(({ postId, postUrl, postText, publishedAt, lastCheckedAt, nextCheckAt, counts }) => ({
        postId,
        postUrl,
        postText: postText.slice(0, LONGEST_TEXT),
        publishedAt,
        lastCheckedAt,
        nextCheckAt,
        counts,
      })),
      active: active.length,
      nextCheckAt: due.length > 0 ? Math.min(...due) : null,
      answered: sum('answered'),
      drafted: sum('drafted'),
      skippedManual: sum('skippedManual'),
      skippedSpam: sum('skippedSpam'),
      skippedExcluded: sum('skippedExcluded'),
      needsYou: records.flatMap(({ needsYou }) => needsYou).sort((one, other) => other.at - one.at),
      lastStopReason: reason ? stopText(reason) : null,
    };
  }
}
