// Starts a search for people now.

import { answerTo, type LiveAgent } from '../../../shared/shared.ts';
import { isLinkedInPost, isLinkedInSearch, isRedditPost } from './links.ts';
import type { Mode } from './texts.ts';

/** There are not many people around a single post. */
const MAX_FROM_POST = 20;

export interface Search {
  mode: Mode;
  link: string;
  /** The user's notes on how the messages should begin. */
  angle: string;
  count: number;
}

export function maxFor({ platform }: Pick<LiveAgent, 'platform'>, { mode, link }: Omit<Search, 'count'>) {
  const isPost = platform === 'linkedin-outreach' && mode === 'url' && isLinkedInPost(link);
  return isPost ? MAX_FROM_POST : undefined;
}

/** Why the link cannot be used; empty when it can. */
export function linkError({ platform }: Pick<LiveAgent, 'platform'>, link: string): string {
  const onLinkedIn = platform === 'linkedin-outreach';
  if (!link) return `Paste a ${onLinkedIn ? 'LinkedIn' : 'Reddit'} post link first.`;
  if (onLinkedIn) {
    const isKnown = isLinkedInSearch(link) || isLinkedInPost(link);
    return isKnown ? '' : 'Paste a LinkedIn people-search URL or a post URL.';
  }
  return isRedditPost(link)
    ? ''
    : "That doesn't look like a Reddit post link. Paste a post URL or a share link.";
}

/** Returns why the search did not start; undefined when it is in the queue. */
export async function search(agent: LiveAgent, { mode, link: url, angle, count }: Search) {
  const agentId = agent.id;
  const answer = await answerTo(
    mode === 'topic'
      ? tarvo.findProspectsNow({ agentId, count })
      : agent.platform === 'reddit-dm'
        ? tarvo.findProspectsFromThread({ agentId, url, count, note: angle })
        : isLinkedInSearch(url)
          ? tarvo.findProspectsFromLinkedInPeople({ agentId, url, count })
          : tarvo.findProspectsFromLinkedInPost({ agentId, url, count }),
  );
  if (answer.ok) return undefined;
  const fallback = mode === 'url' ? 'Could not source from that thread.' : 'Could not start the search.';
  return answer.error || fallback;
}
