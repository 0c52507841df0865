// Decides when agents run automatically: by a rule, at a steady pace, in one-time windows, or at single
// moments. Also handles all changes to these schedules by users and proposals.

import {
  type AutomationOperation,
  type Handlers,
  type IpcResult,
  type Ms,
  type ScheduleCatalog,
  tryOrLog,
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
   * Switches the agent's automation on, or restarts it after a change. A stored next run in the future is
   * kept.
   */
  start(agentId: string, options?: StartOptions): IpcResult<{ nextRunAt: Ms | null }>;
  /**
   * Starts many agents but writes the file only once. Agents that cannot run write the reason to their log.
   * With `runLate`, the returned function runs the overdue agents.
   */
  startAll(agentIds: string[], options?: StartOptions): () => void;
  /**
   * Switches the agent's automation off. With `persist: false`, only until the next `start`: the agent is
   * still stored as switched on.
   */
  stop(agentId: string, options?: { persist?: boolean }): void;
  /** The user has stopped the agent: its current work ends too, and nothing more is published. */
  pause(agentId: string): void;
  /** Starts no new run while the user edits the agent. A current run and planned texts continue. */
  holdForEditing(agentId: string): void;
  /**
   * For agents whose run was missed while the computer slept: plans the next one from now on. The user is
   * asked whether to make up for the missed run (`wake-reset`). Without an answer, it starts after half an
   * hour. Several missed runs count as one.
   */
  missedBySleep(agentIds: string[]): void;
  /** Runs the agent once if it is on. One with fixed hours goes on at its next time. */
  runLate(agentId: string): void;
  /** Deletes the planned runs of a deleted agent. */
  forgetAgent(agentId: string): void;
  /**
   * The current state in this process: an agent only counts as on while its schedule is really being watched.
   */
  live(agentId: string): { schedulerOn: boolean; nextRunAt: Ms | null };

  /**
   * Prevents a planned run from starting while its text is being written in advance. The returned function
   * ends that. Undefined when the run has already started.
   */
  holdPlannedRun(agentId: string, runId: string): (() => void) | undefined;

  /** The schedules of one agent, or of all. */
  getCatalog: ReadCatalog;
  /** Checks proposals without applying them. Throws a message about what is wrong. */
  validateOperations(operations: AutomationOperation[]): ScheduleCatalog;

  jobs: ClockJob[];
  handlers: Handlers;
}

/** Checks the time and returns at once. */
export interface ClockJob {
  name: string;
  /** A cron pattern in local time. */
  at: string;
  run(): void;
}

export interface AutomationServices extends OneOffServices {
  /** Removes the agent's waiting runs from the queue. */
  withdraw(agentId: string): void;
  /** Also stops the agent's current run, at its next safe point. */
  stopRun(agentId: string): unknown;
  /** Keeps the computer awake while runs are planned. */
  sleepBlocker?: { start(): void; stop(): void };
}

export function createAutomations(
  host: Host,
  { sleepBlocker, ...services }: AutomationServices,
): Automations {
  const { store } = host;
  let isKeptAwake = false;

  /** The computer stays awake while an agent has a schedule or a one-time window has runs left. */
  function refreshPowerBlocker(): void {
    const isNeeded = clock.isWatched() || hasRunsAhead(store);
    if (isNeeded === isKeptAwake) return;
    isKeptAwake = isNeeded;
    tryOrLog('staying awake', () => (isNeeded ? sleepBlocker?.start() : sleepBlocker?.stop()));
  }

  const getCatalog: ReadCatalog = (agentId) => readCatalog(store, agentId);
  const clock = createClock(host, { ...services, onJobsChanged: refreshPowerBlocker });
  function pause(agentId: string): void {
    changeAgent(store, agentId, ({ schedulerOn, pausedForEditing }) => ({
      // An agent without a schedule only works on request, so it cannot be paused.
      ...(schedulerOn && { pausedAt: Date.now() }),
      // Until the agent works again, the user need not do anything.
      wayOut: undefined,
      // Otherwise the paused agent would start again when the user leaves its editor.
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
  const { start, startAll, stop, missedBySleep, runLate, live } = clock;

  return {
    start,
    startAll,
    stop,
    pause,
    holdForEditing(agentId) {
      // Keeps the next run, in case the user only looks and changes nothing.
      const nextRunAt = findAgent(store, agentId)?.nextRunAt;
      clock.stop(agentId);
      services.withdraw(agentId);
      changeAgent(store, agentId, () => ({ pausedForEditing: true, nextRunAt }));
    },
    missedBySleep,
    runLate,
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
