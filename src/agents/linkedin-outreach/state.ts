// The agent's state: where its searches for people continue, and what it did today.

import { DAY, type LinkedinOutreachState, todayKey } from '../../shared/shared.ts';
import { stateFile, youngerThan } from '../common/common.ts';
import type { ProspectingKind } from '../prospecting/prospecting.ts';

/**
 * Turns whatever was stored, with any field missing, into a complete state, so that readers need
 * no checks; only `lastTopicMinedAt` may stay absent. `asOfToday` does this and also handles the
 * change of day: counts and log start over, while the offsets carry on. `stateFile` takes it as
 * its argument, and `kind` joins the resulting functions to the platform name for the shared
 * prospecting code.
 */
export type State = Required<Omit<LinkedinOutreachState, 'lastTopicMinedAt'>> &
  Pick<LinkedinOutreachState, 'lastTopicMinedAt'>;

/**
 * `asOfToday` is declared further down and works here only because function declarations are
 * hoisted; as a `const` arrow it would throw while the module loads.
 */
const file = stateFile<State>(asOfToday);
export const { loadState, saveState, changeState } = file;

export const kind: ProspectingKind<State> = {
  ...file,
  platform: 'linkedin-outreach',
  nameOf: (handle) => handle,
};

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  // Only `draftedToday` and `log` are read from this. With a stored date of yesterday it is empty,
  // so they become 0 and an empty list.
  const today: Partial<State> = stored.date === date ? stored : {};
  const { sourceOffset = 0, outcomes, ...search } = stored.peopleSearch ?? {};
  const isNewDay = stored.date !== date;
  return {
    ...stored,
    date,
    draftedToday: today.draftedToday ?? 0,
    lastActionAt: stored.lastActionAt ?? null,
    log: today.log ?? [],
    sourceOffset: stored.sourceOffset ?? 0,
    keywordOffset: stored.keywordOffset ?? 0,
    postOffset: stored.postOffset ?? 0,
    connectionOffset: stored.connectionOffset ?? 0,
    restingSources: youngerThan(DAY, stored.restingSources),
    peopleSearch: {
      ...search,
      sourceOffset,
      outcomes: isNewDay ? withFreshSearches(outcomes) : (outcomes ?? {}),
      ...(isNewDay && { lastQueried: null }),
    },
  };
}

/** Gives searches without results another chance, from the page where they left off. */
export function withFreshSearches(
  outcomes: State['peopleSearch']['outcomes'] = {},
): State['peopleSearch']['outcomes'] {
  // Builds new objects and leaves the stored ones alone. An outcome with 3 strikes that is weak
  // and exhausted comes back with 0 strikes and both flags false; its other fields are kept.
  return Object.fromEntries(
    Object.entries(outcomes).map(([base, outcome]) => [
      base,
      { ...outcome, strikes: 0, weak: false, exhausted: false },
    ]),
  );
}
