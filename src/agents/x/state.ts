// What the agent did today and whom it met, in the file that its runs, drafts, trials and the user share.

import { type Iso, normHandle, todayKey, type XState } from '../../shared/shared.ts';
import { enterTarget as enterMet, type MetTarget, stateFile, youngerThan } from '../common/common.ts';

const DAY = 24 * 60 * 60_000;
const REPLIED_KEPT_MS = 30 * DAY;
/** So long an author is left alone. */
const INTERACTED_KEPT_MS = 7 * DAY;

type Research = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
export type State = Required<Omit<XState, Research>> & Pick<XState, Research>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...stored,
    date,
    tweetCount: today.tweetCount ?? 0,
    twitterReplyCount: today.twitterReplyCount ?? 0,
    lastActionAt: today.lastActionAt ?? null,
    lastGenericPostAt: today.lastGenericPostAt ?? null,
    engagedTwitterPostIds: today.engagedTwitterPostIds ?? [],
    interactedUsers: today.interactedUsers ?? [],
    authorReplyCounts: today.authorReplyCounts ?? {},
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    engagementQueryOffset: stored.engagementQueryOffset ?? 0,
    replySearchOffset: stored.replySearchOffset ?? 0,
    replySourceToggle: stored.replySourceToggle ?? 0,
    repliedPostIds: youngerThan(REPLIED_KEPT_MS, stored.repliedPostIds),
    interactedUsersAt: youngerThan(INTERACTED_KEPT_MS, stored.interactedUsersAt),
    ownedPosts: Array.isArray(stored.ownedPosts) ? stored.ownedPosts : [],
  };
}

export const enterTarget = (state: State, target: MetTarget, at: Iso) =>
  enterMet(state, state.engagedTwitterPostIds, target, at);

/** A reply stands below the post; the day's counter is not touched. */
export function enterReply(state: State, target: MetTarget, at: Iso): void {
  enterTarget(state, target, at);
  const handle = target.author?.replace(/^@/, '');
  if (handle) state.authorReplyCounts[handle] = (state.authorReplyCounts[handle] ?? 0) + 1;
}

/** Handles are stored as the site writes them, and people write them in other ways. */
export function repliesTo(counts: Record<string, number>, author: string): number {
  const found = Object.entries(counts).find(([handle]) => normHandle(handle) === normHandle(author));
  return found?.[1] ?? 0;
}
