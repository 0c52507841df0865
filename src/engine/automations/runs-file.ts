// The one-off runs of an agent in `scheduled-runs.json`. They stay there when they are done.

import type { ScheduledRun } from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';

type RunsStore = Pick<Store, 'loadScheduledRuns' | 'saveScheduledRuns'>;

export function runsOf(store: Pick<RunsStore, 'loadScheduledRuns'>, agentId: string): ScheduledRun[] {
  return readRuns(store)(agentId);
}

/** For whoever needs the runs of many agents. */
export function readRuns(store: Pick<RunsStore, 'loadScheduledRuns'>): (agentId: string) => ScheduledRun[] {
  const all = store.loadScheduledRuns();
  return (agentId) => (Array.isArray(all[agentId]) ? all[agentId] : []);
}

export function changeRuns(
  store: RunsStore,
  agentId: string,
  change: (runs: ScheduledRun[]) => ScheduledRun[],
): void {
  const runs = change(runsOf(store, agentId));
  store.saveScheduledRuns({ ...store.loadScheduledRuns(), [agentId]: runs });
}

/** Gives the changed run; undefined when it is gone. A setting changed to undefined is removed. */
export function changeRun(
  store: RunsStore,
  agentId: string,
  runId: string,
  settings: Partial<ScheduledRun>,
): ScheduledRun | undefined {
  const run = runsOf(store, agentId).find(({ id }) => id === runId);
  if (!run) return undefined;
  const changed = { ...run, ...settings };
  changeRuns(store, agentId, (runs) => runs.map((other) => (other.id === runId ? changed : other)));
  return changed;
}
