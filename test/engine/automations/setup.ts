import { join } from 'node:path';
import { vi } from 'vitest';
import type { RunSummary } from '../../../src/engine/at-work.ts';
import { createAutomations } from '../../../src/engine/automations/automations.ts';
import type { RunAnswer } from '../../../src/engine/engine.ts';
import type {
  Agent,
  AutomationSchedule,
  Channel,
  PayloadOf,
  ScheduledRun,
} from '../../../src/shared/shared.ts';
import { writeJson } from '../../../src/store/store.ts';
import { testHost } from '../../shell/host.ts';

/** Local time, as a clock on the wall shows it. 2027-01-08 is a Friday. */
export const at = (local: string): number => new Date(local).getTime();

export function rule(more: Partial<AutomationSchedule> = {}): AutomationSchedule {
  return {
    id: 'recurring-a',
    type: 'recurring',
    enabled: true,
    frequencyMinutes: 60,
    daysOfWeek: [1, 2, 3, 4, 5],
    startTime: '09:00',
    endTime: '17:00',
    revision: 1,
    updatedAt: 0,
    ...more,
  };
}

export const agent = (more: Partial<Agent> = {}): Agent => ({
  id: 'a',
  platform: 'threads-reply',
  personaName: 'Ada',
  ...more,
});

/** Automations with a fake run queue, whose answers the test defines. The clock starts at `now`. */
export function automations(now: string, agents: Agent[], runs: Record<string, ScheduledRun[]> = {}) {
  vi.useFakeTimers({ toFake: ['Date'], now: at(now) });
  const { host, store, events } = testHost();
  store.saveAgents(agents);
  // The file from an earlier start, possibly damaged.
  writeJson(join(store.dataDir, 'scheduled-runs.json'), runs);
  const enqueueAgentRun = vi.fn(async (): Promise<RunAnswer> => ({ ok: true }));
  const lastRuns = new Map<string, RunSummary>();
  const pause = { paused: false };
  const withdraw = vi.fn();
  const stopRun = vi.fn();
  const sleepBlocker = { start: vi.fn(), stop: vi.fn() };
  const create = () =>
    createAutomations(host, {
      enqueueAgentRun,
      withdraw,
      stopRun,
      lastRun: (id) => lastRuns.get(id),
      isPaused: () => pause.paused,
      sleepBlocker,
    });
  const scheduler = create();
  const [minute, halfMinute] = scheduler.jobs;
  /** Runs the timed job at this time, and waits for what follows immediately. */
  const look = (job: typeof minute) => async (time: string | number) => {
    vi.setSystemTime(typeof time === 'string' ? at(time) : time);
    job.run();
    await new Promise(setImmediate);
    await new Promise(setImmediate);
  };
  return {
    scheduler,
    create,
    host,
    store,
    enqueueAgentRun,
    withdraw,
    stopRun,
    sleepBlocker,
    lastRuns,
    pause,
    tick: look(minute),
    fireRuns: look(halfMinute),
    ask: <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
      scheduler.handlers[channel]?.(payload, { via: 'app' }),
    stored: () => store.loadAgents()[0],
    runs: () => store.loadScheduledRuns().a ?? [],
    lines: () => vi.mocked(host.sendLog).mock.calls.map(([{ msg }]) => msg),
    sent: (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload),
  };
}
