// When agents run without being asked: by a rule, at a steady cadence, in one-time windows and at single
// moments; and everything that people and proposals can change about it.

import {
  type AutomationOperation,
  type Handlers,
  type IpcResult,
  type Ms,
  quietly,
  type ScheduleCatalog,
} from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host, type Store } from '../../store/store.ts';
import { readCatalog } from './catalog.ts';
import { createClock, type StartOptions } from './clock.ts';
import { createOneOffRuns, type OneOffServices } from './one-off-runs.ts';
import { type ReadCatalog, validateOperations } from './proposals.ts';
import { scheduleRequests } from './requests.ts';
import { forgetRuns, loadRuns } from './runs-file.ts';
import { createSchedules } from './schedules.ts';
import { isPending } from './windows.ts';

export { cadenceHours, recurringRule, runsOfDay } from './next-run.ts';
export { withFrequency } from './rules.ts';
export { runsOf } from './runs-file.ts';

export interface Automations {
  /**
   * Switches the agent's automation on, or takes it up again after a change. A stored next time that lies
   * ahead stays.
   */
  start(agentId: string, options?: StartOptions): IpcResult<{ nextRunAt: Ms | null }>;
  /**
   * Starts many agents with one write; those that cannot run say so in the log. With `runLate`, the returned
   * function runs the agents that are late.
   */
  startAll(agentIds: string[], options?: StartOptions): () => void;
  /** Switches it off; with `persist: false` only until the next `start`, and the agent still counts as on. */
  stop(agentId: string, options?: { persist?: boolean }): void;
  /** The user's own stop: what the agent is doing ends too, and nothing more is published. */
  pause(agentId: string): void;
  /** Begins no run while the user changes the agent. A run under way goes on, and so does what is planned. */
  holdForEditing(agentId: string): void;
  /**
   * Plans the next run anew, from now, for agents whose time passed while the computer slept. The missed run
   * waits for the user's answer, `wake-reset`, for half an hour at most, and is one run, however many were
   * missed.
   */
  missedBySleep(agentIds: string[]): void;
  /** The agent is gone, and so are the runs that were planned for it. */
  forgetAgent(agentId: string): void;
  /** What this process knows: an agent is on only while its clock is really watched. */
  live(agentId: string): { schedulerOn: boolean; nextRunAt: Ms | null };

  /**
   * Keeps a planned run from beginning while a text is written that shall take its place. Returns a function
   * that releases the run; undefined when the run has begun.
   */
  holdPlannedRun(agentId: string, runId: string): (() => void) | undefined;

  /** Every agent's schedules, or those of one. */
  getCatalog: ReadCatalog;
  /** Checks proposals and changes nothing; throws what is wrong, as a sentence for the user. */
  validateOperations(operations: AutomationOperation[]): ScheduleCatalog;

  jobs: ClockJob[];
  handlers: Handlers;
}

/** Looks at the clock and returns at once. */
export interface ClockJob {
  name: string;
  /** As for cron, in local time. */
  at: string;
  run(): void;
}

export interface AutomationServices extends OneOffServices {
  /** Takes the agent's waiting runs out of the queue. */
  withdraw(agentId: string): void;
  /** Ends the agent's run as well, at its next safe step. */
  stopRun(agentId: string): unknown;
  /** Keeps the computer awake while an agent is to run. */
  sleepBlocker?: { start(): void; stop(): void };
}

export function createAutomations(
  host: Host,
  { sleepBlocker, ...services }: AutomationServices,
): Automations {
  const { store } = host;
  let isKeptAwake = false;

  /** The computer stays awake while an agent is under the clock or a one-time window has runs to come. */
  function refreshPowerBlocker(): void {
    const isNeeded = clock.isWatched() || hasRunsAhead(store);
    if (isNeeded === isKeptAwake) return;
    isKeptAwake = isNeeded;
    quietly('staying awake', () => (isNeeded ? sleepBlocker?.start() : sleepBlocker?.stop()));
  }

  const getCatalog: ReadCatalog = (agentId) => readCatalog(store, agentId);
  const clock = createClock(host, { ...services, onJobsChanged: refreshPowerBlocker });
  function pause(agentId: string): void {
    changeAgent(store, agentId, ({ schedulerOn, pausedForEditing }) => ({
      // An agent that only works when the user says so is not paused.
      ...(schedulerOn && { pausedAt: Date.now() }),
      // A paused agent does not start again when the user leaves its editor.
      ...(pausedForEditing && { pausedForEditing: undefined }),
    }));
    clock.stop(agentId);
    services.stopRun(agentId);
  }
  const schedules = createSchedules(host, {
    start: clock.start,
    pause,
    stopRun: services.stopRun,
    isPaused: services.isPaused,
    onRunsChanged: refreshPowerBlocker,
  });
  const oneOffRuns = createOneOffRuns(host, services);
  const { start, startAll, stop, missedBySleep, live } = clock;

  return {
    start,
    startAll,
    stop,
    pause,
    holdForEditing(agentId) {
      // The next run is kept, in case the user only looks and changes nothing.
      const nextRunAt = findAgent(store, agentId)?.nextRunAt;
      clock.stop(agentId);
      services.withdraw(agentId);
      changeAgent(store, agentId, () => ({ pausedForEditing: true, nextRunAt }));
    },
    missedBySleep,
    live,
    holdPlannedRun: oneOffRuns.hold,
    forgetAgent(agentId) {
      forgetRuns(store, agentId);
      refreshPowerBlocker();
    },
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
      ...scheduleRequests(host, { clock, pause, schedules, getCatalog, ...services }),
      ...oneOffRuns.handlers,
    },
  };
}

function hasRunsAhead(store: Pick<Store, 'loadScheduledRuns'>): boolean {
  return Object.values(loadRuns(store))
    .flat()
    .some((run) => run.scheduleKind === 'temporary' && isPending(run) && run.runAt >= Date.now());
}
