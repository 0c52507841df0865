// Answers people who reply to the user's own posts on X and Threads, whether the user or an agent wrote the
// post. Every twenty minutes, each agent that writes replies checks its account's posts of the last three
// days.

import type { AgentServices, AgentTools } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import { suppressedXHandles } from '../../outreach/outreach.ts';
import {
  type Agent,
  friendlyPageError,
  MINUTE,
  messageOf,
  stopText,
  watchedSite,
} from '../../shared/shared.ts';
import { createCheck } from './check.ts';
import { createAnswerPublishing } from './publishing.ts';
import { createStatusRequests } from './status.ts';
import { count, LEFT_OUT } from './texts.ts';
import { type WatchingModules, watchedPosts } from './watched-posts.ts';
import { reasonToWait } from './watching.ts';

/** Enough for a profile, five posts and their answers. */
const LONGEST_CHECK_MS = 12 * MINUTE;

/** `chat` sorts what people write below the posts. */
export function watchOwnPosts(tools: AgentTools, modules: WatchingModules, chat: LlmChat): AgentServices {
  const { store } = tools.host;
  // Without this list, nobody is answered. The next check tries again.
  const doNotContact = () => suppressedXHandles(store.loadDefaults().xSuppression);
  const check = createCheck(tools, { modules, chat, doNotContact });
  const publishAll = createAnswerPublishing(tools, modules);
  const runOnce = createRound(tools, modules, async (agentId) => {
    const { answers } = await check(agentId);
    publishAll(agentId, answers);
  });
  return {
    jobs: [{ name: 'owned-post', at: '*/20 * * * *', firstAfter: 120_000, run: runOnce }],
    handlers: createStatusRequests(tools, modules),
  };
}

function createRound(
  tools: AgentTools,
  modules: WatchingModules,
  lookAndAnswer: (agentId: string) => Promise<void>,
): () => Promise<void> {
  const { host, isPaused } = tools;
  const { store } = host;
  /** Why agents could not check their posts, so that a lasting reason is told only once. */
  const leftOut = new Map<string, string>();

  return async () => {
    if (isPaused()) return;
    for (const agent of store.loadAgents()) {
      const site = watchedSite(agent);
      if (!site) continue;
      const problem = reasonToWait(agent);
      if (problem && problem !== 'disabled') {
        if (leftOut.get(agent.id) !== problem) {
          say(agent, `Not checking replies on your posts: ${LEFT_OUT[problem]}.`);
          host.trackEvent('owned_post_watch_skipped', { platform: site, reason: problem });
        }
        leftOut.set(agent.id, problem);
        continue;
      }
      try {
        if (problem) stopAll(agent);
        else await checkInTurn(agent.id);
        leftOut.delete(agent.id);
      } catch (error) {
        const reason = friendlyPageError(messageOf(error));
        if (leftOut.get(agent.id) !== reason) {
          say(agent, `Checking replies on your posts failed: ${reason}`, 'warn');
        }
        leftOut.set(agent.id, reason);
        host.trackEvent('owned_post_monitor_failed', { platform: site, reason: reason.slice(0, 80) });
      }
    }
  };

  async function checkInTurn(agentId: string): Promise<void> {
    const result = await tools.enqueueBrowserJob<{ ok: true }>(
      agentId,
      async () => {
        await lookAndAnswer(agentId);
        return { ok: true as const };
      },
      { capMs: LONGEST_CHECK_MS },
    );
    // The next round tries again. A check that was dropped before it started has not failed.
    if (!result.ok && !result.deferred && result.error) throw new Error(result.error);
  }

  /** Stops watching all posts, because the user switched it off. */
  function stopAll(agent: Agent): void {
    const stopped = watchedPosts(store, modules, agent).stop('disabled');
    if (stopped === 0) return;
    say(agent, `Stopped watching ${count(stopped, 'post')} for replies: ${stopText('disabled')}.`);
    host.trackEvent('owned_post_monitor_stopped', { reason: 'disabled', count: stopped });
  }

  function say(agent: Agent, msg: string, level: 'info' | 'warn' = 'info'): void {
    host.sendLog({ level, msg, agentId: agent.id });
  }
}
