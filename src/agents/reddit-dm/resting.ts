// Rests when Reddit limits the account, and after the second time until tomorrow. A limit is no ban, and the
// schedule stays as it is.

import { type Ms, todayKey } from '../../shared/shared.ts';
import { recordSiteLimit, siteRestsUntil } from '../common/common.ts';
import { pauseNow } from '../prospecting/prospecting.ts';
import type { RedditDmWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';

const LIMITS_A_DAY = 2;

export function restAfterLimit(work: Pick<RedditDmWork, 'stateFile' | 'book' | 'ownAccount'>): void {
  recordSiteLimit(work, 'reddit');
  changeState(work.stateFile, (state) => {
    state.softLimitsToday++;
  });
}

/** Why the agent does nothing for now, as a line for the user; undefined when it may begin. */
export function whyNotNow(work: RedditDmWork): string | undefined {
  const { stateFile, config } = work;
  const state = loadState(stateFile);
  if (isOverForToday(state)) {
    return 'Reddit rate-limited this agent twice today — resting until tomorrow.';
  }
  const force = config.force || state.batch?.status === 'researching';
  return pauseNow(state, { force }, siteRestsUntil(work, 'reddit'));
}

export const isOverForToday = ({ softLimitsToday }: State) => softLimitsToday >= LIMITS_A_DAY;

/** The next midnight, when the daily counts start again. */
export function tomorrow(): Ms {
  const midnight = new Date(`${todayKey()}T00:00:00`);
  return midnight.setDate(midnight.getDate() + 1);
}
