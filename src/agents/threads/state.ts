// What the agent did today and whom it has answered, in the file that its runs, drafts, trials and the user
// share.

import { type Iso, type ThreadsState, todayKey } from '../../shared/shared.ts';
import {
  type AnsweredTarget,
  feedState,
  recordTarget as recordFeedTarget,
  stateFile,
} from '../common/common.ts';

type Research = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
export type State = Required<Omit<ThreadsState, Research>> & Pick<ThreadsState, Research>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...stored,
    ...feedState(stored, today),
    date,
    threadPostCount: today.threadPostCount ?? 0,
    threadReplyCount: today.threadReplyCount ?? 0,
    engagedThreadPostIds: today.engagedThreadPostIds ?? [],
    securityThreats: today.securityThreats ?? [],
  };
}

/** Used for replies that may not have arrived, too. */
export const recordTarget = (state: State, target: AnsweredTarget, at: Iso) =>
  recordFeedTarget(state, state.engagedThreadPostIds, target, at);

/** Records a post, so that it is not offered again today. */
export function recordToday({ engagedThreadPostIds: engaged }: State, id: string): void {
  if (!engaged.includes(id)) engaged.push(id);
}
