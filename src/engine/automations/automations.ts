// When agents run without being asked: by a rule, at a steady cadence, in one-time windows and at single
// moments; and everything that people and proposals can change about it.

import type { Store } from '../../store/store.ts';
import type { CreateScheduler } from '../scheduler.ts';
import { readCatalog } from './catalog.ts';
import { createClock } from './clock.ts';
import { nextRunOf } from './next-run.ts';
import { createOneOffRuns } from './one-off-runs.ts';
import { type ReadCatalog, validateOperations } from './proposals.ts';
import { scheduleRequests } from './requests.ts';
import { runsOf } from './runs-file.ts';
import { createSchedules } from './schedules.ts';
import { isPending } from './windows.ts';

export const createAutomations: CreateScheduler = (host, { sleepBlocker, ...services }) => {
  const { store } = host;
  let isKeptAwake = false;

  /** The computer stays awake while an agent is under the clock or a one-time window has runs to come. */
  function refreshPowerBlocker(): void {
    const isNeeded = clock.isWatched() || hasRunsAhead(store);
    if (isNeeded === isKeptAwake) return;
    isKeptAwake = isNeeded;
    try {
      if (isNeeded) sleepBlocker?.start();
      else sleepBlocker?.stop();
    } catch {
      // Then the computer sleeps when it likes.
    }
  }

  const getCatalog: ReadCatalog = (agentId) => readCatalog(store, agentId);
  const clock = createClock(host, { ...services, onJobsChanged: refreshPowerBlocker });
  const schedules = createSchedules(host, { clock, onRunsChanged: refreshPowerBlocker });
  const oneOffRuns = createOneOffRuns(host, services);

  return {
    start: clock.start,
    startAll: clock.startAll,
    stop: clock.stop,
    catchUp: clock.catchUp,
    live: clock.live,
    nextForAgent: (agent, after = Date.now()) => nextRunOf(agent, after, runsOf(store, agent.id)),
    getCatalog,
    validateOperations: (operations) => validateOperations(operations, getCatalog),
    jobs: [
      { name: 'automation', at: '* * * * *', run: clock.tick },
      {
        name: 'planned runs',
        at: '*/30 * * * * *',
        run() {
          oneOffRuns.fireDueRuns();
          refreshPowerBlocker();
        },
      },
    ],
    handlers: {
      ...scheduleRequests(host, { clock, schedules, getCatalog, withdraw: services.withdraw }),
      ...oneOffRuns.handlers,
    },
  };
};

function hasRunsAhead(store: Pick<Store, 'loadScheduledRuns'>): boolean {
  return Object.values(store.loadScheduledRuns())
    .flat()
    .some((run) => run.scheduleKind === 'temporary' && isPending(run) && run.runAt >= Date.now());
}
