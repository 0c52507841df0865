// What the agent did today and whom it has answered, in the file that its runs, drafts, trials and the user
// share.

import { type Iso, todayKey, type XState } from '../../shared/shared.ts';
import {
  type AnsweredTarget,
  feedState,
  recordTarget as recordFeedTarget,
  stateFile,
} from '../common/common.ts';

type Research = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
export type State = Required<Omit<XState, Research>> & Pick<XState, Research>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...stored,
    ...feedState(stored, today),
    date,
    tweetCount: today.tweetCount ?? 0,
    twitterReplyCount: today.twitterReplyCount ?? 0,
    engagedTwitterPostIds: today.engagedTwitterPostIds ?? [],
    securityThreats: today.securityThreats ?? [],

    engagementQueryOffset: stored.engagementQueryOffset ?? 0,
    replySourceToggle: stored.replySourceToggle ?? 0,
  };
}

export const recordTarget = (state: State, target: AnsweredTarget, at: Iso) =>
  recordFeedTarget(state, state.engagedTwitterPostIds, target, at);

/** Records a post, so that it is not offered again today. */
export function recordToday({ engagedTwitterPostIds: engaged }: State, id: string): void {
  if (!engaged.includes(id)) engaged.push(id);
}
