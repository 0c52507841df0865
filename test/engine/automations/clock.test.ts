/*
 * Tests the scheduler alone, with a replaced queue whose calls show which runs it asked for. Each
 * test sets a date, starts agents and calls tick with later times, as the job that runs every
 * minute would. What matters is the stored next time: it decides when an agent is due, and has to
 * survive restarts, sleep, busy agents, a full disk and a wrong clock. Fixed hours come from
 * rule(), intervals from postFreqHrs.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { dateAndTime } from '../../../src/engine/automations/local-time.ts';
import { createRateLimits } from '../../../src/engine/rate-limit.ts';
import { restoreSchedulers } from '../../../src/engine/restore.ts';
import { type Agent, HOUR, MINUTE, type ScheduledRun } from '../../../src/shared/shared.ts';
import { temporaryOutreach } from '../../outreach/temporary.ts';
import { agent, at, automations, rule } from './setup.ts';

afterEach(() => void vi.useRealTimers());

const hourly = (more: Partial<Agent> = {}) => agent({ postFreqHrs: 1, ...more });
/**
 * The expected log line names both the missed time and the one that replaces it.
 */
const missed = (planned: string, next: string) =>
  `Missed the run of ${dateAndTime(at(planned))}. Next run: ${dateAndTime(at(next))}.`;
/**
 * The answer of the queue for an agent that cannot run now but may be tried again.
 */
const busy = { ok: false, deferred: true, reason: 'running' } as const;

test('an agent runs when it is due, and its next time is stored before that', async () => {
  const { scheduler, tick, enqueueAgentRun, stored, sent } = automations('2027-01-08T10:17:30', [hourly()]);
  // The time is one millisecond short of the full hour, so a look exactly an hour later finds the
  // agent due.
  const nextRunAt = at('2027-01-08T11:17:30') - 1;
  expect(scheduler.start('a')).toEqual({ ok: true, nextRunAt });
  expect(stored()).toMatchObject({ schedulerOn: true, nextRunAt });
  expect(scheduler.live('a')).toEqual({ schedulerOn: true, nextRunAt });
  await tick('2027-01-08T11:17');
  expect(enqueueAgentRun).not.toHaveBeenCalled();

  // When the run is requested, the following time must be in the store already. Otherwise a crash
  // during the run would leave the old time there, and the agent would be due again after a
  // restart.
  enqueueAgentRun.mockImplementation(async () => {
    expect(stored().nextRunAt).toBe(nextRunAt + HOUR);
    // The run takes a while, and time passes.
    return new Promise(() => {});
  });
  await tick('2027-01-08T11:18');
  await tick('2027-01-08T11:19');
  // The run never ends here, yet the next look neither waits for it nor asks for a second one.
  expect(enqueueAgentRun.mock.calls).toEqual([['a']]);
  // The second time is one hour after the first planned time, not after 11:18, when the run was
  // noticed. The schedule does not drift.
  expect(sent('agent-status')).toEqual(
    [nextRunAt, nextRunAt + HOUR].map((next) => ({ agentId: 'a', schedulerOn: true, nextRunAt: next })),
  );
});

test('a stored time in the future is kept at the start, one in the past is logged together with the next', () => {
  const ahead = at('2027-01-08T11:15');
  const passed = at('2027-01-08T08:00');
  const sick = { zeroYieldStreak: 3, healthPausedAt: 1, healthReason: 'No posts' };
  const { scheduler, store, lines } = automations('2027-01-08T10:30', [
    hourly({ nextRunAt: ahead, ...sick }),
    agent({ id: 'b', schedulerOn: true, nextRunAt: passed, automationSchedule: rule(), ...sick }),
    hourly({ id: 'off' }),
  ]);
  // A start after a restart of the application keeps the health values, so a pause because of
  // failures is not lost.
  scheduler.startAll(['a', 'b'], { clearHealth: false });
  expect(store.loadAgents()).toMatchObject([
    { nextRunAt: ahead, schedulerOn: true, ...sick },
    { nextRunAt: at('2027-01-08T11:00'), ...sick },
    { id: 'off' },
  ]);
  expect(scheduler.live('off').schedulerOn).toBe(false);
  // One line, for "b": its 08:00 is over, and the next fixed hour after 10:30 is 11:00. Agent "a"
  // missed nothing.
  expect(lines()).toEqual([missed('2027-01-08T08:00', '2027-01-08T11:00')]);

  // When the user starts the agent, earlier failures are forgotten.
  scheduler.start('a', { anew: true });
  // The stored 11:15 is dropped, and the interval counts anew from 10:30.
  expect(store.loadAgents()[0]).toMatchObject({
    nextRunAt: at('2027-01-08T11:30') - 1,
    zeroYieldStreak: 0,
    healthPausedAt: null,
    healthReason: null,
  });
});

// The damage is in three places: a rule without its fields, a list that contains null, and text in
// place of a list. Agent "a" has one of these itself and must still run.
test('one damaged entry in a file does not stop the schedules', async () => {
  const { scheduler, tick, enqueueAgentRun } = automations(
    '2027-01-08T10:30',
    [
      agent({ automationSchedule: rule() }),
      agent({ id: 'b', automationSchedule: { type: 'recurring' } as never }),
    ],
    { a: [null], b: 'none' } as never,
  );
  scheduler.startAll(['a', 'b']);
  for (const job of scheduler.jobs) job.run();
  await tick('2027-01-08T11:00');
  expect(enqueueAgentRun.mock.calls).toEqual([['a']]);
});

test('agents that cannot run are not scheduled', () => {
  const future = { id: 'b', platform: 'mastodon', schedulerOn: true } as unknown as Agent;
  const { scheduler, store, lines } = automations('2027-01-08T10:30', [hourly(), future]);
  expect(scheduler.start('gone')).toEqual({ ok: false, error: 'Agent not found' });
  expect(scheduler.start('b')).toEqual({ ok: false, error: 'Unsupported platform' });
  // The refusal is stored too, so the agent no longer appears as switched on.
  expect(store.loadAgents()[1]).toMatchObject({ schedulerOn: false, nextRunAt: null });
  expect(lines()).toEqual([`This app version can't run platform "mastodon" — scheduler not started.`]);
});

test.each<[string, Partial<Agent>]>([
  ['is switched off in the file', { schedulerOn: false }],
  ['rests', { rateLimitedUntil: at('2027-01-09T00:00') }],
])('no run starts for an agent that %s', async (_what, settings) => {
  const { scheduler, store, tick, enqueueAgentRun } = automations('2027-01-08T10:00', [hourly()]);
  scheduler.start('a');
  // The change is made in the store after the start, without telling the scheduler. It must read
  // the agent again when a run is due instead of relying on what it knew at the start.
  store.saveAgents([{ ...store.loadAgents()[0], ...settings }]);
  await tick('2027-01-08T12:00');
  expect(enqueueAgentRun).not.toHaveBeenCalled();
});

test('stopping removes the schedule, while a pause of the system leaves the agent switched on', async () => {
  const { scheduler, stored, tick, enqueueAgentRun, sent, sleepBlocker } = automations('2027-01-08T10:00', [
    hourly(),
  ]);
  scheduler.start('a');
  expect(sleepBlocker.start).toHaveBeenCalledOnce();
  // Without persist, the scheduler forgets the agent but the file keeps the switch and the next
  // time, so that the agent can be resumed. The computer may sleep again in either case.
  scheduler.stop('a', { persist: false });
  expect(stored()).toMatchObject({ schedulerOn: true, nextRunAt: at('2027-01-08T11:00') - 1 });
  expect(sleepBlocker.stop).toHaveBeenCalledOnce();
  await tick('2027-01-08T12:00');
  scheduler.stop('a');
  expect(stored()).toMatchObject({ schedulerOn: false, nextRunAt: null });
  expect(sent('agent-status').at(-1)).toEqual({ agentId: 'a', schedulerOn: false });
  expect(enqueueAgentRun).not.toHaveBeenCalled();
});

test('a busy agent is tried again every five minutes, six times, but not beyond its next regular time', async () => {
  const { scheduler, tick, enqueueAgentRun, lines } = automations('2027-01-08T08:30', [
    agent({ automationSchedule: rule() }),
  ]);
  scheduler.start('a');
  enqueueAgentRun.mockResolvedValue(busy);
  const start = at('2027-01-08T09:00');
  // A job that runs every minute is always a little late.
  for (let minute = 0; minute < 60; minute++) await tick(start + minute * MINUTE + 70 - minute);
  // One regular attempt at 09:00 and six retries from 09:05 to 09:30. After that the agent waits
  // for 10:00.
  expect(enqueueAgentRun).toHaveBeenCalledTimes(7);
  expect(lines()).toEqual(Array(6).fill('Agent was busy — retrying in 5 min.'));
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T10:00'));

  // After a successful run, the agent may be busy again.
  enqueueAgentRun.mockResolvedValueOnce({ ok: true });
  await tick('2027-01-08T10:00');
  await tick('2027-01-08T11:00');
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T11:05'));
});

test('the next regular time is used when it is earlier than the retry', async () => {
  const { scheduler, tick, enqueueAgentRun } = automations('2027-01-08T10:00', [
    agent({ postFreqHrs: 0.05 }),
  ]);
  scheduler.start('a');
  enqueueAgentRun.mockResolvedValue(busy);
  await tick('2027-01-08T10:03');
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T10:06') - 1);
});

test('an agent with fixed hours that was asleep continues within its hours, without a late run', async () => {
  const { scheduler, tick, enqueueAgentRun, lines } = automations('2027-01-08T08:30', [
    agent({ automationSchedule: rule() }),
  ]);
  scheduler.start('a');
  // Three minutes late is too late for a fixed hour: the run is logged as missed, not made up for.
  await tick('2027-01-08T09:03');
  expect(enqueueAgentRun).not.toHaveBeenCalled();
  expect(lines()).toEqual([missed('2027-01-08T09:00', '2027-01-08T10:00')]);

  // The computer wakes up just in time for the next run, which then happens only once.
  await tick('2027-01-08T12:00:00.040');
  await tick('2027-01-08T12:01:00.040');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
  expect(lines()).toHaveLength(2);
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T13:00'));
});

test('when the clock is set back an hour, no agent runs twice', async () => {
  const { scheduler, tick, enqueueAgentRun } = automations('2027-01-08T08:30', [
    agent({ automationSchedule: rule() }),
  ]);
  scheduler.start('a');
  await tick('2027-01-08T10:00');
  // Forgets the calls so far, so that only the runs at 11:00 are counted, the real one and the
  // repeated hour.
  enqueueAgentRun.mockClear();
  await tick('2027-01-08T11:00');
  await tick('2027-01-08T10:00');
  await tick('2027-01-08T11:00');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
});

test('after a night of sleep an hourly agent runs once if the user agrees, and again if it was busy', async () => {
  const { scheduler, ask, tick, enqueueAgentRun, stored } = automations('2027-01-08T22:00', [
    hourly(),
    hourly({ id: 'rests', rateLimitedUntil: at('2027-01-10T00:00') }),
    hourly({ id: 'off' }),
  ]);
  scheduler.startAll(['a', 'rests']);
  vi.setSystemTime(at('2027-01-09T07:30'));
  // Marks the runs as missed and waits for an answer, so the look at 07:31 starts nothing.
  scheduler.missedBySleep(['a', 'rests', 'off']);
  await tick('2027-01-09T07:31');
  expect(enqueueAgentRun).not.toHaveBeenCalled();
  enqueueAgentRun.mockResolvedValueOnce(busy);
  // The answer names all three agents, but "rests" is still limited and "off" was never started,
  // so neither of them runs.
  await ask('wake-reset', { agentIds: ['a', 'rests', 'off'] });
  await tick('2027-01-09T07:32');
  // The late run met a busy agent, so it is tried again five minutes after 07:32.
  expect(stored().nextRunAt).toBe(at('2027-01-09T07:37'));
  await tick('2027-01-09T07:37');
  // After the retry the question is settled. A run at 08:00, half an hour after waking, would be a
  // second one.
  await tick('2027-01-09T08:00');
  expect(enqueueAgentRun.mock.calls).toEqual([['a'], ['a']]);
});

// The interval counts anew from waking at 07:30. With two hours the next regular run is at 09:30,
// so the missed one is made up for after half an hour, at 08:00. With 0.3 hours, or 18 minutes,
// the regular run at 07:48 comes first and replaces it.
test.each([
  ['a missed run is made up for once if the user does not answer', 2, '2027-01-09T08:00'],
  [
    'the question is dropped for an agent that runs on schedule before it is answered',
    0.3,
    '2027-01-09T07:48',
  ],
])('after a sleep %s', async (_what, postFreqHrs, firstAt) => {
  const { scheduler, tick, enqueueAgentRun } = automations('2027-01-08T22:00', [agent({ postFreqHrs })]);
  scheduler.start('a');
  vi.setSystemTime(at('2027-01-09T07:30'));
  scheduler.missedBySleep(['a']);
  const times: number[] = [];
  enqueueAgentRun.mockImplementation(async () => {
    times.push(Date.now());
    return { ok: true };
  });
  // Minutes count from 07:00, so this goes from 07:31 to 08:05. That is just before 08:06, when
  // the agent with the short interval would be due again.
  for (let minute = 31; minute < 66; minute++) await tick(at('2027-01-09T07:00') + minute * MINUTE);
  expect(times).toEqual([at(firstAt)]);
});

test('after a sleep an agent runs once, even if the scheduler is the first to notice it', async () => {
  const { scheduler, tick, enqueueAgentRun, stored } = automations('2027-01-08T22:00', [hourly()]);
  scheduler.start('a');
  // The scheduler sees the gap four seconds before the sleep is reported. The two must not lead to
  // one run each.
  await tick('2027-01-09T07:30');
  vi.setSystemTime(at('2027-01-09T07:30:04'));
  scheduler.missedBySleep(['a']);
  await tick('2027-01-09T07:31');
  await tick('2027-01-09T08:01');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
  // The interval counts from the report of the sleep at 07:30:04.
  expect(stored().nextRunAt).toBe(at('2027-01-09T08:30:04'));
});

test('an agent whose times are all inside a long one-time window continues after it', async () => {
  const window = {
    id: 'r',
    runAt: at('2027-01-30T00:00'),
    status: 'scheduled',
    scheduleKind: 'temporary',
    seriesId: 'w',
    seriesStartsAt: at('2027-01-01T00:00'),
    seriesEndsAt: at('2027-01-30T00:00'),
  } as ScheduledRun;
  const { scheduler, tick } = automations('2027-01-08T08:30', [agent({ automationSchedule: rule() })], {
    a: [window],
  });
  // The one-time window covers the days that are searched, so no time is found. The start still
  // succeeds, and the agent stays switched on.
  expect(scheduler.start('a')).toEqual({ ok: true, nextRunAt: null });
  await tick('2027-01-09T00:00');
  expect(scheduler.live('a').nextRunAt).toBeNull();
  // Later looks search again. The window ends on Saturday 30 January, and the first fixed hour
  // after it is on Monday.
  await tick('2027-01-25T00:00');
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-02-01T09:00'));
});

test('a full disk delays runs, but loses none', async () => {
  const { scheduler, store, tick, enqueueAgentRun } = automations('2027-01-08T10:00', [hourly()]);
  scheduler.start('a');
  // Only the first attempt to save fails; later ones reach the real store.
  const full = vi.spyOn(store, 'saveAgents').mockImplementationOnce(() => {
    throw new Error('ENOSPC');
  });
  await expect(tick('2027-01-08T11:00')).rejects.toThrow('ENOSPC');
  // The next time could not be stored, so no run was requested either. The agent therefore stays
  // due, and the look a minute later makes up for it.
  expect(enqueueAgentRun).not.toHaveBeenCalled();
  await tick('2027-01-08T11:01');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
  expect(full).toHaveBeenCalledTimes(2);
});

test('a daily agent runs once a day even if the application is never open at its time', async () => {
  const daily = agent({ postFreqHrs: 24, dailyRunTime: '09:00' });
  const { create, host, ask, enqueueAgentRun } = automations('2027-01-08T10:00', [daily]);
  const { accountBook } = temporaryOutreach();
  // The first of the runs: the user starts the agent on the first day, after its daily time of
  // 09:00.
  await ask('start-automation-now', 'a');
  for (let day = 1; day < 28; day++) {
    // Day numbers beyond 31 continue into February. The application is open from 10:00 until
    // 17:30, so 09:00 is over each time.
    const opened = new Date(2027, 0, 8 + day, 10).getTime();
    vi.setSystemTime(opened);
    // A new scheduler on the same store stands for a restart: what it knows about earlier runs can
    // come only from the file.
    const scheduler = create();
    restoreSchedulers(host, scheduler, createRateLimits(host, scheduler, accountBook))();
    for (let passed = 0; passed < 8 * HOUR; passed += 30 * MINUTE) {
      vi.setSystemTime(opened + passed);
      scheduler.jobs[0].run();
    }
    // One run on the first day and one for each day since, so two after day 1 and 28 at the end.
    expect(enqueueAgentRun).toHaveBeenCalledTimes(day + 1);
  }
});

test.each([
  ['minutes', '2040-01-08T10:01'],
  ['seconds', undefined],
])('a clock that was ahead for %s does not block agents until that day', async (_, look) => {
  const { scheduler, create, tick, store, stored, enqueueAgentRun } = automations('2040-01-08T10:00', [
    hourly(),
  ]);
  scheduler.start('a');
  // In the first case the scheduler also looks once while the clock is wrong, in the second it
  // never does. Both must recover.
  if (look) await tick(look);
  // The stored time is in 2040. The look at the right time has to replace it with one an hour
  // ahead, which is then due at 11:00.
  await tick('2027-01-08T10:00');
  await tick('2027-01-08T11:00');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();

  // The same after a restart: a stored time further ahead than one interval cannot be right and is
  // calculated again, at most until 12:00.
  store.saveAgents([hourly({ schedulerOn: true, nextRunAt: at('2040-01-08T11:00') })]);
  create().start('a');
  expect(stored().nextRunAt).toBeLessThanOrEqual(at('2027-01-08T12:00'));
});

test('a clock that jumps ahead for seconds, as if the computer had slept, does not block agents', async () => {
  const { scheduler, tick, enqueueAgentRun } = automations('2027-01-08T10:00', [hourly()]);
  scheduler.start('a');
  vi.setSystemTime(at('2040-01-08T10:00'));
  // The missed run now waits for an answer under the wrong date. Once the clock is right, neither
  // that wait nor the next time may keep the agent from running.
  scheduler.missedBySleep(['a']);
  await tick('2027-01-08T10:01');
  await tick('2027-01-08T11:01');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
});

test('while an agent is being edited no run starts, but current work and planned texts continue', async () => {
  const { scheduler, tick, stored, stopRun, withdraw, enqueueAgentRun } = automations('2027-01-08T10:30', [
    hourly(),
  ]);
  scheduler.start('a');
  const { nextRunAt } = stored();
  scheduler.holdForEditing('a');
  await tick('2027-01-08T12:00');
  expect(enqueueAgentRun).not.toHaveBeenCalled();
  // What is still waiting is withdrawn, while a run that has begun is not stopped.
  expect(withdraw).toHaveBeenCalledWith('a');
  expect(stopRun).not.toHaveBeenCalled();
  // The next time stays in the store although 12:00 is past it, and pausedAt stays null, since
  // editing is marked by its own field.
  expect(stored()).toMatchObject({
    pausedForEditing: true,
    pausedAt: null,
    nextRunAt,
  });
});

test('an agent that was stopped while it was being edited does not continue afterwards', async () => {
  const { ask, stored } = automations('2027-01-08T10:30', [agent({ pausedForEditing: true })]);
  expect(await ask('stop-scheduler', 'a')).toEqual({ ok: true });
  // The mark has to be removed, because it is what says that the agent should continue after
  // editing.
  expect(stored()).not.toHaveProperty('pausedForEditing');
});
