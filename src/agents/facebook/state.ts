// What the agent did today and on which posts it commented, in the file that its runs, drafts, trials and the
// user share.

import { DAY, type DraftContext, type FacebookState, type Iso, todayKey } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { stateFile, youngerThan } from '../common/common.ts';

const REPLIED_RETENTION_DAYS = 30;

export type State = Required<FacebookState>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    ...today,
    date,
    commentCount: today.commentCount ?? 0,
    engagedPostKeys: today.engagedPostKeys ?? [],
    quietUntil: today.quietUntil ?? 0,
    log: today.log ?? [],

    searchOffset: stored.searchOffset ?? 0,
    groupOffset: stored.groupOffset ?? 0,
    lastActionAt: stored.lastActionAt ?? null,
    repliedPostKeys: youngerThan(REPLIED_RETENTION_DAYS * DAY, stored.repliedPostKeys),
  };
}

/** The post's key. For a post that the user turned down, only the address is known. */
export const keyOf = ({ postKey, postUrl }: Pick<DraftContext, 'postKey' | 'postUrl'>) =>
  postKey || (postUrl && facebook.postKey({ permalink: postUrl })) || '';

/** Records a post, so that it is not offered again. */
export function recordTarget(state: State, post: DraftContext, at: Iso): void {
  const key = keyOf(post);
  if (!key) return;
  recordToday(state, key);
  state.repliedPostKeys[key] = at;
}

export function recordToday(state: State, ...keys: string[]): void {
  state.engagedPostKeys.push(...keys.filter((key) => !state.engagedPostKeys.includes(key)));
}
