// What the agent did today, in the file that its runs, drafts, trials and the user share.

import { type LinkedinPostState, todayKey } from '../../shared/shared.ts';
import { stateFile } from '../common/common.ts';

type Optional = 'postedCommitShas' | 'recentResearchUrls' | 'recentResearchTitles';
export type State = Required<Omit<LinkedinPostState, Optional | 'lastGenericPostAt'>> &
  Pick<LinkedinPostState, Optional> & { lastGenericPostAt: string | null };

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...today,
    date,
    postCount: today.postCount ?? 0,
    lastPostAt: today.lastPostAt ?? null,
    lastActionAt: today.lastActionAt ?? null,
    lastGenericPostAt: today.lastGenericPostAt ?? null,
    log: today.log ?? [],

    postedCommitShas: stored.postedCommitShas,
    recentResearchUrls: stored.recentResearchUrls,
    recentResearchTitles: stored.recentResearchTitles,
    // Kept from day to day. With only one or two posts a day, the later topics would otherwise never get
    // their turn.
    topicOffset: stored.topicOffset ?? 0,
  };
}
