// The agent's state: where its searches continue, what it did today, and the thread that it is working on.

import { DAY, type RedditDmState, todayKey } from '../../shared/shared.ts';
import { stateFile, youngerThan } from '../common/common.ts';
import type { ProspectingKind } from '../prospecting/prospecting.ts';

export type State = Required<RedditDmState>;

const THREADS_KEPT_MS = 45 * DAY;

const file = stateFile<State>(asOfToday);
export const { loadState, saveState, changeState } = file;

export const kind: ProspectingKind<State> = {
  ...file,
  platform: 'reddit-dm',
  nameOf: (handle) => `u/${handle}`,
};

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const isToday = stored.date === date;
  const today: Partial<State> = isToday ? stored : {};
  const { batch = null, minedThreadUrls = {} } = stored;
  return {
    date,
    lastActionAt: today.lastActionAt ?? null,
    // Every new day begins with the first keyword.
    globalKeywordOffset: today.globalKeywordOffset ?? 0,
    softLimitsToday: today.softLimitsToday ?? 0,
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    sourceOffset: stored.sourceOffset ?? 0,
    subredditOffset: stored.subredditOffset ?? 0,
    restingSources: youngerThan(DAY, stored.restingSources),
    keywordOffset: stored.keywordOffset ?? 0,
    firstSendAt: stored.firstSendAt ?? null,
    accountCheck: stored.accountCheck ?? null,
    minedThreadUrls: isToday ? minedThreadUrls : youngerThan(THREADS_KEPT_MS, minedThreadUrls),
    // An unfinished thread is kept overnight, since the user asked for it.
    batch: isToday || batch?.status !== 'done' ? batch : null,
  };
}
