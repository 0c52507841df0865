// The one-off runs of all agents in `scheduled-runs.json`. Finished runs stay in the file.

import type { ScheduledRun } from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';

type RunsReader = Pick<Store, 'loadScheduledRuns'>;
type RunsStore = RunsReader & Pick<Store, 'saveScheduledRuns'>;

/** The runs of each agent. Invalid entries are skipped, so that the others can still be read. */
export function loadRuns(store: RunsReader): Record<string, ScheduledRun[]> {
  const lists = Object.entries(store.loadScheduledRuns()).filter(([, runs]) => Array.isArray(runs));
  return Object.fromEntries(lists.map(([agentId, runs]) => [agentId, runs.filter((run) => run?.id)]));
}

export function runsOf(store: RunsReader, agentId: string): ScheduledRun[] {
  return readRuns(store)(agentId);
}

/** Reads the file once, for callers that need the runs of many agents. */
export function readRuns(store: RunsReader): (agentId: string) => ScheduledRun[] {
  const all = new Map(Object.entries(loadRuns(store)));
  return (agentId) => all.get(agentId) ?? [];
}

export function changeRuns(
  store: RunsStore,
  agentId: string,
  change: (runs: ScheduledRun[]) => ScheduledRun[],
): void {
  store.saveScheduledRuns({ ...loadRuns(store), [agentId]: change(runsOf(store, agentId)) });
}

export function forgetRuns(store: RunsStore, agentId: string): void {
  const { [agentId]: _gone, ...others } = store.loadScheduledRuns();
  store.saveScheduledRuns(others);
}

/**
 * Returns the changed run; undefined when it does not exist any more. Fields that become undefined are
 * removed.
 */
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
