// Tells why an agent does not answer replies to the user's own posts now.

import { type Agent, accountOn, isWatchingOwnPosts, watchedSite } from '../../shared/shared.ts';

export type WatchProblem = 'disabled' | 'not_set_up' | 'no_handle' | 'paused';

/** Null when the agent may answer now. */
export function reasonToWait(agent: Agent): WatchProblem | 'resting' | null {
  return watchProblem(agent) ?? ((agent.rateLimitedUntil ?? 0) > Date.now() ? 'resting' : null);
}

/** Only the reasons that do not disappear by themselves. */
export function watchProblem(agent: Agent): WatchProblem | null {
  const site = watchedSite(agent);
  if (!site || !isWatchingOwnPosts(agent)) return 'disabled';
  if (!agent.onboardingComplete || agent.isDraft) return 'not_set_up';
  if (!accountOn(site, agent)) return 'no_handle';
  return agent.schedulerOn ? null : 'paused';
}
