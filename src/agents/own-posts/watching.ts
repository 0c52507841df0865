// Which agents answer below the user's own posts.

import { type Agent, normHandle } from '../../shared/shared.ts';
import type { ownPosts } from '../../sites/sites.ts';

const WATCHED_SITES: Partial<Record<string, ownPosts.OwnPostSite>> = {
  'twitter-reply': 'twitter',
  twitter: 'twitter',
  'threads-reply': 'threads',
};

/** Undefined for agents that never do. */
export function watchedSite({ platform }: Pick<Agent, 'platform'>): ownPosts.OwnPostSite | undefined {
  return WATCHED_SITES[platform];
}

/** The account that an agent has on a site; empty for none. */
export function accountOn(site: ownPosts.OwnPostSite, agent: Agent): string {
  return normHandle(site === 'threads' ? agent.threadsHandle : agent.twitterHandle);
}

export type WatchProblem = 'disabled' | 'not_set_up' | 'no_handle' | 'paused';

export function isWatching(agent: Agent): boolean {
  return watchedSite(agent) !== undefined && agent.watchOwnPostReplies === true;
}

/** Why an agent does not watch now; null when it does. */
export function watchProblem(agent: Agent): WatchProblem | null {
  const site = watchedSite(agent);
  if (!site || !isWatching(agent)) return 'disabled';
  if (!agent.onboardingComplete || agent.isDraft) return 'not_set_up';
  if (!accountOn(site, agent)) return 'no_handle';
  return agent.schedulerOn ? null : 'paused';
}
