// The places where agents look for people: searches, lists, hashtags. A source that showed nobody new is
// skipped for a day, so that the pages are used for the others.

import { DAY } from '../../shared/shared.ts';
import { leftOf, readScrollingList, type ScrollingList } from '../common/common.ts';
import type { Prospecting } from './work.ts';

const REST_MS = DAY;

type Searching = Pick<Prospecting, 'stateFile'> & {
  kind: Pick<Prospecting['kind'], 'loadState' | 'changeState'>;
  config: { force?: boolean; shouldStop?(): boolean };
};

/**
 * True while the source is skipped. If the user started the run, no source is skipped, since the user may
 * have changed what the agent searches for.
 */
export function rests({ kind, stateFile, config }: Searching, source: string): boolean {
  const since = kind.loadState(stateFile).restingSources?.[source];
  return !config.force && leftOf(REST_MS, since) > 0;
}

export function skipSourceForNow({ kind, stateFile, config }: Searching, source: string): void {
  // A search that the user stopped does not show that the source is used up.
  if (config.shouldStop?.()) return;
  kind.changeState(stateFile, (state) => {
    state.restingSources = { ...state.restingSources, [source]: new Date().toISOString() };
  });
}

/** Continues reading a source and returns the new people. `rows` are already loaded. */
export async function readSource<Row, New>(
  work: Searching,
  source: string,
  rows: Row[],
  reading: ScrollingList<Row, New>,
): Promise<New[]> {
  const mayGoOn = () => !work.config.shouldStop?.() && reading.mayGoOn();
  const { found, isSpent } = await readScrollingList(rows, { ...reading, mayGoOn });
  if (isSpent) skipSourceForNow(work, source);
  return found;
}
