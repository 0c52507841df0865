// The agent's state: where its searches continue, and what it did today.

import { DAY, todayKey, type XDmState } from '../../shared/shared.ts';
import { stateFile, youngerThan } from '../common/common.ts';
import type { ProspectingKind } from '../prospecting/prospecting.ts';

export type State = Required<XDmState>;

/**
 * `asOfToday` can be passed here, above its own text, because function declarations are hoisted;
 * as a `const` arrow it would not be initialised yet.
 */
const file = stateFile<State>(asOfToday);
export const { loadState, saveState, changeState } = file;

export const kind: ProspectingKind<State> = {
  ...file,
  platform: 'twitter-dm',
  nameOf: (handle) => `@${handle}`,
};

/**
 * Completes a stored state that may lack fields or come from another day. With yesterday's date, a
 * `searchOffset` of 12 stays 12, while a log of three entries comes back empty.
 */
function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  // A state without a date counts as another day's too.
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    date,
    lastActionAt: today.lastActionAt ?? null,
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    searchOffset: stored.searchOffset ?? 0,
    peopleOffset: stored.peopleOffset ?? 0,
    sourceOffset: stored.sourceOffset ?? 0,
    engagedOffset: stored.engagedOffset ?? 0,
    followersOffset: stored.followersOffset ?? 0,
    followersEmptyRuns: stored.followersEmptyRuns ?? 0,
    followersAccount: stored.followersAccount ?? null,
    restingSources: youngerThan(DAY, stored.restingSources),
  };
}
