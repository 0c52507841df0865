// The agent's state: where its searches continue, and what it did today.

import { DAY, type InstagramDmState, todayKey } from '../../shared/shared.ts';
import { stateFile, youngerThan } from '../common/common.ts';
import type { ProspectingKind } from '../prospecting/prospecting.ts';

export type State = Required<InstagramDmState>;

/** How long read posts are remembered: popular ones stay on top of a hashtag for weeks. */
const POSTS_KEPT_MS = 60 * DAY;

const file = stateFile<State>(asOfToday);
export const { loadState, saveState, changeState } = file;

export const kind: ProspectingKind<State> = {
  ...file,
  platform: 'instagram-dm',
  nameOf: (handle) => `@${handle}`,
};

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    date,
    lastActionAt: today.lastActionAt ?? null,
    log: today.log ?? [],
    securityThreats: today.securityThreats ?? [],

    found: stored.found ?? [],
    engagedOffset: stored.engagedOffset ?? 0,
    watchlistOffset: stored.watchlistOffset ?? 0,
    topicOffset: stored.topicOffset ?? 0,
    restingSources: youngerThan(DAY, stored.restingSources),
    readPosts: youngerThan(POSTS_KEPT_MS, stored.readPosts),
  };
}
