// The places where agents look for people: searches, lists, hashtags. One that showed nobody new rests for a
// day, so that the others get its pages.

import { DAY } from '../../shared/shared.ts';
import { leftOf, type ReadingOn, readOn } from '../common/common.ts';
import type { Prospecting } from './work.ts';

const REST_MS = DAY;

type Searching = Pick<Prospecting, 'stateFile'> & {
  kind: Pick<Prospecting['kind'], 'loadState' | 'changeState'>;
  config: { force?: boolean; shouldStop?(): boolean };
};

/**
 * True while the source rests. A run that the user asked for skips no source: what the agent looks for may
 * have changed.
 */
export function rests({ kind, stateFile, config }: Searching, source: string): boolean {
  const since = kind.loadState(stateFile).restingSources?.[source];
  return !config.force && leftOf(REST_MS, since) > 0;
}

export function letRest({ kind, stateFile, config }: Searching, source: string): void {
  // A search that the user stopped does not show that the source is used up.
  if (config.shouldStop?.()) return;
  kind.changeState(stateFile, (state) => {
    state.restingSources = { ...state.restingSources, [source]: new Date().toISOString() };
  });
}

/** Reads a source on and gives the new people; `rows` are those already loaded. */
export async function readSource<Row, New>(
  work: Searching,
  source: string,
  rows: Row[],
  reading: ReadingOn<Row, New>,
): Promise<New[]> {
  const mayGoOn = () => !work.config.shouldStop?.() && reading.mayGoOn();
  const { found, isSpent } = await readOn(rows, { ...reading, mayGoOn });
  if (isSpent) letRest(work, source);
  return found;
}
