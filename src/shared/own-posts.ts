// Which agents answer replies to the user's own posts on X and Threads.

import { normHandle } from './handle.ts';
import type { Agent, OwnedPostRecord } from './records/records.ts';

type Site = OwnedPostRecord['platform'];

const WATCHED_SITES: Partial<Record<string, Site>> = {
  'twitter-reply': 'twitter',
  twitter: 'twitter',
  'threads-reply': 'threads',
};

/** The site where an agent answers replies to the user's posts; undefined for agents that never do this. */
export function watchedSite({ platform }: Pick<Agent, 'platform'>): Site | undefined {
  return WATCHED_SITES[platform];
}

/** The agent's account on a site; empty when it has none. */
export function accountOn(site: Site, agent: Pick<Agent, 'threadsHandle' | 'twitterHandle'>): string {
  return normHandle(site === 'threads' ? agent.threadsHandle : agent.twitterHandle);
}

export function isWatchingOwnPosts(agent: Pick<Agent, 'platform' | 'watchOwnPostReplies'>): boolean {
  return watchedSite(agent) !== undefined && agent.watchOwnPostReplies === true;
}

/** Why the replies to a post are no longer watched. */
const STOPPED: Record<string, string> = {
  age_72h: 'the post is more than 72 hours old',
  inactive_72h: '72 hours without a new reply',
  post_unavailable: 'the post is deleted or unavailable',
  replies_disabled: 'replies are turned off or limited',
  linked_agent_unavailable: 'the linked reply agent was deleted or unlinked',
  account_mismatch: "the agent's account changed",
  disabled: 'replies on your posts were turned off',
  evicted: 'more than 20 posts are being watched',
  manual: 'you stopped it',
};

/** State files of other versions can contain other reasons. */
export const stopText = (reason: string): string => STOPPED[reason] ?? reason;
