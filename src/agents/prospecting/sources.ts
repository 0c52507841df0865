// Where agents look for people: searches, lists, hashtags. One that showed nobody new rests for a day, and its pages go
// to the others.

import { DAY } from '../../shared/shared.ts';
import { leftOf, type ReadingOn, readOn } from '../common/common.ts';
import type { Prospecting } from './work.ts';

const REST_MS = DAY;

type Searching = Pick<Prospecting, 'stateFile'> & {
  kind: Pick<Prospecting['kind'], 'loadState' | 'changeState'>;
  config: { force?: boolean; shouldStop?(): boolean };
};

/** Whoever asks for people now may have changed what the agent looks for. */
export function rests({ kind, stateFile, config }: Searching, source: string): boolean {
  const since = kind.loadState(stateFile).restingSources?.[source];
  return !config.force && leftOf(REST_MS, since) > 0;
}

export function letRest({ kind, stateFile, config }: Searching, source: string): void {
  // A search that the user ended has not found out anything.
  if (config.shouldStop?.()) return;
  kind.changeState(stateFile, (state) => {
    state.restingSources = { ...state.restingSources, [source]: new Date().toISOString() };
  });
}

/** The new ones of a source, of which `rows` are loaded already. */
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
