// What the agent did today, whom it has answered and whom it watches, in the file that its runs, drafts,
// trials and the user share.

import { DAY, type InstagramState, type Iso, instagramHandle, todayKey } from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { stateFile, youngerThan } from '../common/common.ts';
import { afterUpdate } from './watchlist.ts';

const KEPT_MS = 30 * DAY;

export type State = Required<InstagramState>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  const rejectedHandles = youngerThan(KEPT_MS, stored.rejectedHandles);
  const { navigations, curationNavigations } = { ...(stored.pageStats?.date === date && stored.pageStats) };
  return {
    ...stored,
    date,
    commentCount: today.commentCount ?? 0,
    engagedPostIds: Array.isArray(today.engagedPostIds) ? today.engagedPostIds : [],
    log: today.log ?? [],
    pageStats: {
      date,
      navigations: Number(navigations) || 0,
      curationNavigations: Number(curationNavigations) || 0,
    },

    lastActionAt: stored.lastActionAt ?? null,
    quietUntil: stored.quietUntil ?? 0,
    hashtagOffset: stored.hashtagOffset ?? 0,
    repliedPostIds: youngerThan(KEPT_MS, stored.repliedPostIds),
    evaluatedPostIds: youngerThan(KEPT_MS, stored.evaluatedPostIds),
    interactedUsersAt: youngerThan(KEPT_MS, stored.interactedUsersAt),
    rejectedHandles,
    // People whom the user removed. Only the user brings them back.
    removedHandles: stored.removedHandles ?? {},
    profileWatchlist: afterUpdate(stored.profileWatchlist, rejectedHandles),
  };
}

/** Records a post, so that it is not offered again, and its author is left alone for a while. */
export function recordTarget(
  state: State,
  { postUrl, author }: { postUrl?: string; author?: string },
  at: Iso,
): void {
  const id = instagram.postId(postUrl);
  if (id) {
    recordToday(state, id);
    state.repliedPostIds[id] = at;
  }
  const handle = instagramHandle(author);
  if (handle) state.interactedUsersAt[handle] = at;
}

export function recordToday(state: State, id: string): void {
  if (!state.engagedPostIds.includes(id)) state.engagedPostIds.push(id);
}
