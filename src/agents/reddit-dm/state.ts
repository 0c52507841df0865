// What the agent remembers from run to run.

import { type RedditDmState, todayKey } from '../../shared/shared.ts';
import { stateFile } from '../common/common.ts';

export type State = RedditDmState;

export const { loadState, saveState, changeState } = stateFile<State>((stored) => ({
  ...stored,
  date: todayKey(),
  log: stored.log ?? [],
}));
