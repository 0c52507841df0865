// What the agent did today and whom it met, in the file that its runs, drafts, trials and the user share.

import { type Iso, type ThreadsState, todayKey } from '../../shared/shared.ts';
import { enterTarget as enterMet, type MetTarget, stateFile, youngerThan } from '../common/common.ts';

const DAY = 24 * 60 * 60_000;
const REPLIED_KEPT_MS = 30 * DAY;
/** So long an author is left alone. */
const INTERACTED_KEPT_MS = 7 * DAY;

type Research = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
export type State = Required<Omit<ThreadsState, Research>> & Pick<ThreadsState, Research>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...stored,
    date,
    threadPostCount: today.threadPostCount ?? 0,
    threadReplyCount: today.threadReplyCount ?? 0,
    lastActionAt: today.lastActionAt ?? null,
    lastGenericPostAt: today.lastGenericPostAt ?? null,
    engagedThreadPostIds: today.engagedThreadPostIds ?? [],
    interactedUsers: today.interactedUsers ?? [],
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    replySearchOffset: stored.replySearchOffset ?? 0,
    repliedPostIds: youngerThan(REPLIED_KEPT_MS, stored.repliedPostIds),
    interactedUsersAt: youngerThan(INTERACTED_KEPT_MS, stored.interactedUsersAt),
    ownedPosts: Array.isArray(stored.ownedPosts) ? stored.ownedPosts : [],
  };
}

/** Also when nobody can tell whether a reply stands there. */
export const enterTarget = (state: State, target: MetTarget, at: Iso) =>
  enterMet(state, state.engagedThreadPostIds, target, at);
