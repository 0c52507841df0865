/*
 * Runs the whole engine against a simulated clock, with its real queue, scheduler and timed jobs,
 * to see which agents run, when and why. Each test sets up agents through running, lets time pass
 * in steps and compares the list of triggers. Besides normal schedules, the tests cover a clock
 * that is far ahead, a night of sleep and a clock that is set back.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { type Agent, HOUR, MINUTE } from '../../../src/shared/shared.ts';
import { afterSleep } from '../../../src/shell/sleep.ts';
import { startTimedJobs } from '../../../src/shell/timed-jobs.ts';
import { findAgent } from '../../../src/store/store.ts';
import { agent, engine } from '../setup.ts';
import { at, rule } from './setup.ts';

/** The engine with its real queue and scheduler, shortly after 10:00 on a Friday. */
function running(agents: Agent[]) {
  // The clock must be replaced before the engine and its timed jobs start, or they would use the
  // real time. The other timers stay real.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: at('2027-01-08T10:00:01') });
  const service = engine({ agents });
  onTestFinished(startTimedJobs(service.engine.jobs).stop);
  onTestFinished(() => void vi.useRealTimers());
  service.engine.startSchedulersAfterInit();
  return {
    ...service,
    /** Lets time pass minute by minute, so that agents that are due have run before the clock advances. */
    async pass(ms: number) {
      // Time moves in whole minutes, so 90 seconds would become two minutes.
      for (let passed = 0; passed < ms; passed += MINUTE) {
        await vi.advanceTimersByTimeAsync(MINUTE);
        await vi.waitUntil(service.engine.isIdle);
      }
    },
    triggers: () => service.runs.map(({ agentId, triggerType }) => `${agentId} ${triggerType}`),
  };
}

test('agents run on schedule, and the state of each run is reported', async () => {
  const {
    pass,
    triggers,
    sent,
    runs,
    engine: service,
    host,
  } = running([
    agent('a', { schedulerOn: true, postFreqHrs: 1 }),
    agent('b', { schedulerOn: true, automationSchedule: rule({ id: 'recurring-b' }) }),
    agent('c'),
  ]);
  await service.handlers['schedule-agent-run']?.(
    { agentId: 'c', runAt: at('2027-01-08T10:30') },
    { via: 'app' },
  );
  // It is now 10:59:01. Only the run planned for 10:30 was due, and the two regular ones follow at
  // 11:00.
  await pass(59 * MINUTE);
  expect(triggers()).toEqual(['c calendar_schedule']);
  await pass(2 * MINUTE);
  // Both agents are due in the same minute, so their order is not part of the check.
  expect(triggers().slice(1).sort()).toEqual(['a scheduled', 'b scheduled']);
  expect(runs.map(({ outcome }) => outcome)).toEqual(Array(3).fill('no_action'));
  const ofB = (sent('agent-status') as { agentId: string }[]).filter(({ agentId }) => agentId === 'b');
  // The time after next, 12:00, is reported before the run is even queued. An agent that stopped
  // during its run would therefore still have a next time.
  expect(ofB).toEqual(
    [
      { schedulerOn: true, nextRunAt: at('2027-01-08T11:00') },
      { schedulerOn: true, nextRunAt: at('2027-01-08T12:00') },
      { queued: true, waitingForUser: false },
      { queued: false },
      { running: true },
      { running: false, stopping: false, idleReason: expect.stringContaining('without a result') },
    ].map((status) => ({ agentId: 'b', ...status })),
  );
  // The reason is stored, so the agent's card still shows it after a restart.
  expect(findAgent(host.store, 'b')?.idleReason).toContain('without a result');
});

test('while the clock is decades ahead, what is planned for later keeps its time', async () => {
  const { pass, triggers, engine: service } = running([agent('a')]);
  await service.handlers['schedule-agent-run']?.(
    { agentId: 'a', runAt: at('2027-01-08T10:30') },
    { via: 'app' },
  );
  vi.setSystemTime(at('2099-01-01T00:00:10'));
  await pass(2 * MINUTE);
  // The browser would delete the logins of the sites that it opens now.
  void service.enqueueAgentRun('a', { force: true });
  // Advances the timers without waiting for an idle engine, because the forced run is still being
  // held back.
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(triggers()).toEqual([]);
  vi.setSystemTime(at('2027-01-08T10:03'));
  // With the right time restored, the waiting manual run starts. The clock reaches 10:29, so the
  // planned run is not due until the next step.
  await pass(26 * MINUTE);
  expect(triggers()).toEqual(['a manual']);
  await pass(2 * MINUTE);
  expect(triggers()).toEqual(['a manual', 'a calendar_schedule']);
});

test('after a night of sleep each agent runs at most once, and not at all when the clock is set back', async () => {
  const {
    pass,
    triggers,
    sent,
    lines,
    engine: service,
    host,
    browser,
  } = running([
    agent('a', { schedulerOn: true, postFreqHrs: 1 }),
    agent('b', { schedulerOn: true, automationSchedule: rule({ id: 'recurring-b', daysOfWeek: [5, 6] }) }),
  ]);
  // From Friday morning to Saturday 06:00. The rule of "b" includes both days, so its next time is
  // Saturday 09:00.
  vi.setSystemTime(at('2027-01-09T06:00'));
  await afterSleep(host, service, { ...browser, forgetConnection: async () => {} });
  await pass(10 * MINUTE);
  expect(sent('system-resume')).toMatchObject([{ pastDue: [{ id: 'a' }, { id: 'b' }] }]);
  // Ten minutes pass without a run, because the question to the user has not been answered yet.
  expect(triggers()).toEqual([]);
  await service.handlers['wake-reset']?.({ agentIds: ['a', 'b'] }, { via: 'app' });
  await pass(MINUTE);
  // Both agents were confirmed, but one with fixed hours does not make up for a missed run; it is
  // logged instead.
  expect(triggers()).toEqual(['a scheduled']);
  expect(lines().filter((line) => line.startsWith('Missed'))).toHaveLength(1);
  expect(service.live('b').nextRunAt).toBe(at('2027-01-09T09:00'));

  // It is now 07:00. The hourly rhythm of "a" counts from waking at 06:00, not from the late run,
  // so its regular run has followed.
  await pass(49 * MINUTE);
  expect(triggers()).toHaveLength(2);
  // The clock goes from 07:00 back to 06:00. The hour that passes now has been used already and
  // must not bring a second run at 07:00.
  vi.setSystemTime(Date.now() - HOUR);
  await pass(HOUR);
  expect(triggers()).toHaveLength(2);
  // The scheduler still runs every minute.
  service.startAgentScheduler('b', { runImmediately: true });
  await pass(2 * HOUR + MINUTE);
  // From 07:00 to 09:01, "b" runs at once on request, "a" at 08:00 and 09:00, and "b" at its fixed
  // hour, 09:00.
  expect(triggers().slice(2)).toEqual(['b manual', 'a scheduled', 'a scheduled', 'b scheduled']);
});
