/*
 * Tests the requests that create, change, pause and remove the automation of an agent, be it a
 * recurring schedule, a one-time window made of planned runs, or a constant interval. A request is
 * checked, stored and takes effect on the next run at once, so the tests compare the answer, the
 * stored data and the live state. A revision counts the changes of a schedule, and a request that
 * expects another number is refused as stale. An enabled window holds back the recurring runs
 * while it lasts, which is why a change to the one also moves the other.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  HOUR,
  MINUTE,
  type RecurringInput,
  type ScheduledRun,
  type TemporaryInput,
} from '../../../src/shared/shared.ts';
import { agent, at, automations, rule } from './setup.ts';

afterEach(() => void vi.useRealTimers());

const CHANGED = 'This schedule changed since it was proposed. Refresh and try again.';
const FREQUENCY = 'Frequency must be between 1 minute and 24 hours';
const REDDIT =
  'Reddit Post supports daily or weekly automation only. Use Run now for an extra research and draft cycle.';
const NOW = '2027-01-08T10:10';

const recurring: RecurringInput = {
  frequencyMinutes: 60,
  daysOfWeek: [1, 2, 3, 4, 5],
  startTime: '09:00',
  endTime: '17:00',
};
/**
 * Both ends are slots, so this window has five runs: 11:00, 11:30, 12:00, 12:30 and 13:00.
 */
const window: TemporaryInput = {
  frequencyMinutes: 30,
  startsAt: at('2027-01-08T11:00'),
  endsAt: at('2027-01-08T13:00'),
};

test('a recurring schedule is saved, takes effect at once and replaces the constant interval', async () => {
  // The state of an agent whose account rests: the interval is doubled from 4 to 8 hours, and the
  // old one is remembered.
  const resting = {
    preRateLimitFreqHrs: 4,
    preRateLimitFreqMinutes: null,
    nextRunAt: at('2027-01-09T00:00'),
  };
  const { ask, stored, sent, host } = automations(NOW, [
    agent({ postFreqHrs: 8, schedulerOn: true, ...resting }),
  ]);
  // The days in a request need not be valid: 7 and 3.5 are dropped and 1 is kept once, which
  // together with the 5 below leaves 1, 3 and 5.
  const days = ['1', 1, 7, 3.5, 3] as number[];
  const answer = await ask('save-recurring-automation', {
    agentId: 'a',
    schedule: { ...recurring, frequencyMinutes: 89.5, daysOfWeek: [...days, 5] },
    expectedRevision: 0,
  });
  // The 89.5 minutes are rounded to 90.
  const saved = rule({ frequencyMinutes: 90, daysOfWeek: [1, 3, 5], updatedAt: at(NOW) });
  // The slots start at 9:00 and are 90 minutes apart, so on this Friday at 10:10 the next one is
  // at 10:30. It replaces the stored time of the following day.
  const nextRunAt = at('2027-01-08T10:30');
  expect(answer).toMatchObject({
    ok: true,
    schedule: saved,
    catalog: { items: [{ agentId: 'a', recurring: { ...saved, nextRunAt } }] },
  });
  // The interval in hours follows the schedule: 90 minutes are 1.5 hours.
  expect(stored()).toMatchObject({
    automationSchedule: saved,
    postFreqHrs: 1.5,
    schedulerOn: true,
    nextRunAt,
  });
  // Otherwise, the end of a pause would restore the old interval.
  expect(stored()).not.toHaveProperty('preRateLimitFreqHrs');
  expect(sent('calendar-updated')).toEqual([{ agentId: 'a', automationChanged: true, agentsChanged: true }]);
  expect(host.trackEvent).toHaveBeenCalledWith('automation_schedule_saved', { type: 'recurring' });

  // Saving a schedule that is not enabled also switches off its agent and stores the time as that
  // of a pause.
  const off = { agentId: 'a', schedule: { ...recurring, enabled: false }, expectedRevision: 1 };
  expect(await ask('save-recurring-automation', off)).toMatchObject({ schedule: { revision: 2 } });
  expect(stored()).toMatchObject({ schedulerOn: false, pausedAt: at(NOW), nextRunAt: null });
  // The same request again. The first one raised the revision to 2, so the expected 1 is out of
  // date.
  expect(await ask('save-recurring-automation', off)).toEqual({
    ok: false,
    error: CHANGED,
    isStale: true,
  });
});

// The checks come in this order: agent, frequency, the limit for Reddit, revision, days, times.
// Several cases contain a later fault as well, which proves the order. Minutes are rounded before
// they are checked, so 0.4 becomes 0 and 1440.5 becomes 1441, and both are refused.
test.each<[string, object]>([
  ['Agent not found', { agentId: 'b', schedule: { frequencyMinutes: 0 } }],
  [FREQUENCY, { expectedRevision: 9, schedule: {} }],
  [FREQUENCY, { expectedRevision: 9, schedule: { frequencyMinutes: 0.4 } }],
  [FREQUENCY, { expectedRevision: 9, schedule: { frequencyMinutes: 1440.5 } }],
  [REDDIT, { agentId: 'r', expectedRevision: 9, schedule: { frequencyMinutes: 1439 } }],
  [CHANGED, { expectedRevision: 9, schedule: { frequencyMinutes: 60 } }],
  ['Select at least one day', { schedule: { frequencyMinutes: 60, daysOfWeek: [7] } }],
  ['Choose valid start and end times', { schedule: { ...recurring, startTime: '9:00', endTime: '9:00' } }],
  ['Choose valid start and end times', { schedule: { ...recurring, endTime: '24:00' } }],
  ['Start and end times must be different', { schedule: { ...recurring, endTime: '09:00' } }],
])('a schedule is refused with the first thing that is wrong: %s %j', async (error, payload) => {
  const agents = [agent(), agent({ id: 'r', platform: 'reddit-post' })];
  const { ask, store } = automations(NOW, agents);
  const before = store.loadAgents();
  const schedule = { agentId: 'a', ...payload } as never;
  expect(await ask('save-recurring-automation', schedule)).toMatchObject({ ok: false, error });
  expect(store.loadAgents()).toEqual(before);
});

// Here the order is agent, frequency, Reddit, existence, revision and then the dates. A window
// without a scheduleId is new, so an expected revision of 1 cannot match. A start of null has to
// be caught separately, because it would count as 0 in a comparison. One run a minute for 500
// minutes makes 501 runs, as both ends count.
test.each<[string, object]>([
  ['Agent not found', { agentId: 'b' }],
  [FREQUENCY, { scheduleId: 'none', schedule: {} }],
  [REDDIT, { agentId: 'r', scheduleId: 'none', schedule: { frequencyMinutes: 60 } }],
  ['Temporary schedule not found', { scheduleId: 'none', expectedRevision: 3 }],
  [CHANGED, { expectedRevision: 1, schedule: { frequencyMinutes: 60 } }],
  ['The end of a one-time window must be after its start', { schedule: { ...window, startsAt: null } }],
  [
    'The end of a one-time window must be after its start',
    { schedule: { ...window, endsAt: window.startsAt } },
  ],
  [
    'This window would create more than 500 runs; shorten it or reduce the frequency',
    { schedule: { ...window, frequencyMinutes: 1, endsAt: window.startsAt + 500 * MINUTE } },
  ],
])('a one-time window is refused with the first thing that is wrong: %s %j', async (error, payload) => {
  const agents = [agent(), agent({ id: 'r', platform: 'reddit-post' })];
  const { ask, store } = automations(NOW, agents);
  const request = { agentId: 'a', schedule: window, ...payload } as never;
  expect(await ask('save-temporary-automation', request)).toMatchObject({ ok: false, error });
  expect(store.loadScheduledRuns()).toEqual({});
});

test('a one-time window consists of its runs, and replaces the recurring schedule at once', async () => {
  const { ask, runs, scheduler, sleepBlocker } = automations(NOW, [agent({ automationSchedule: rule() })]);
  scheduler.start('a');
  // Without a window, the hourly schedule goes on at 11:00.
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T11:00'));
  // Fixes the 500 at the end of the window's id. The ids of its runs end with their position
  // instead.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  const answer = await ask('save-temporary-automation', { agentId: 'a', schedule: window });
  const id = `temporary-a-${at(NOW)}-500`;
  const times = [0, 30, 60, 90, 120].map((minutes) => window.startsAt + minutes * MINUTE);
  expect(answer).toMatchObject({
    schedule: {
      id,
      revision: 1,
      occurrences: times.map((runAt, i) => ({ id: `run-a-${at(NOW)}-${i}`, runAt })),
    },
    catalog: { items: [{ temporary: [{ id, enabled: true, nextRunAt: times[0] }] }] },
  });
  // Each run carries the start, end, frequency, state and revision of the whole window, so a
  // change to the window has to be written to its runs.
  expect(runs()[4]).toEqual({
    id: `run-a-${at(NOW)}-4`,
    runAt: times[4],
    status: 'scheduled',
    note: 'Temporary automation',
    createdAt: at(NOW),
    scheduleKind: 'temporary',
    seriesId: id,
    seriesStartsAt: window.startsAt,
    seriesEndsAt: window.endsAt,
    frequencyMinutes: 30,
    seriesEnabled: true,
    seriesRevision: 1,
    seriesUpdatedAt: at(NOW),
  });
  // The window covers the slots at 11:00, 12:00 and 13:00, including the one at its very end, so
  // the recurring schedule goes on at 14:00.
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T14:00'));

  const mutate = (action: 'pause' | 'resume' | 'cancel', expectedRevision: number) =>
    ask('mutate-automation-schedule', { agentId: 'a', scheduleId: id, action, expectedRevision });
  expect(await mutate('pause', 1)).toMatchObject({
    catalog: { items: [{ temporary: [{ enabled: false, revision: 2 }] }] },
  });
  expect(runs().map(({ status }) => status)).toEqual(Array(5).fill('paused'));
  // A paused window holds nothing back, so the recurring schedule has its slot at 11:00 again.
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T11:00'));
  // The pause has made this revision 2, so a request that still expects 1 is refused.
  expect(await mutate('resume', 1)).toEqual({ ok: false, error: CHANGED, isStale: true });
  expect(await mutate('resume', 2)).toMatchObject({ ok: true });
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T14:00'));

  // The computer is kept awake only for the one-time window.
  scheduler.stop('a');
  expect(sleepBlocker.stop).not.toHaveBeenCalled();
  // Pausing and resuming have raised the revision to 3.
  await mutate('cancel', 3);
  expect(runs()).toEqual([]);
  expect(sleepBlocker.stop).toHaveBeenCalledOnce();
});

test('finished runs stay when their window is changed, with their original settings', async () => {
  const { ask, runs, store } = automations(NOW, [agent()]);
  await ask('save-temporary-automation', { agentId: 'a', schedule: window });
  const [first, second, ...rest] = runs();
  const ran: ScheduledRun[] = [first, second].map((run) => ({ ...run, status: 'completed' }));
  store.saveScheduledRuns({ a: [...ran, ...rest] });
  // With the new frequency, the slots are 11:00, 12:00 and 13:00. The first is over and has been
  // run, while 12:00 passed only twenty seconds ago and is still planned.
  vi.setSystemTime(at('2027-01-08T12:00:20'));
  const schedule = { ...window, frequencyMinutes: 60, enabled: false };
  const scheduleId = first.seriesId;
  await ask('save-temporary-automation', { agentId: 'a', schedule, scheduleId, expectedRevision: 1 });
  // The finished runs are compared in full: they keep revision 1 and the frequency of 30 minutes.
  expect(runs().slice(0, 2)).toEqual(ran);
  expect(runs().slice(2)).toMatchObject(
    ['2027-01-08T12:00', '2027-01-08T13:00'].map((time) => ({
      runAt: at(time),
      status: 'paused',
      seriesRevision: 2,
      seriesId: scheduleId,
    })),
  );
});

test('the recurring schedule continues when a one-time window is cancelled after its first run', async () => {
  const { ask, scheduler, fireRuns } = automations(NOW, [
    agent({ automationSchedule: rule(), schedulerOn: true }),
  ]);
  const answer = await ask('save-temporary-automation', { agentId: 'a', schedule: window });
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T14:00'));
  await fireRuns('2027-01-08T11:00:30');
  // Only a successful answer has a schedule, and the type demands this check.
  const scheduleId = answer?.ok ? answer.schedule.id : '';
  await ask('mutate-automation-schedule', { agentId: 'a', scheduleId, action: 'cancel' });
  // The run of 11:00 has been fired, but it must not keep its cancelled window alive, or the
  // recurring schedule would still wait until 14:00.
  expect(scheduler.live('a').nextRunAt).toBe(at('2027-01-08T12:00'));
});

test('a one-time window may have 500 runs', async () => {
  const { ask, runs } = automations(NOW, [agent()]);
  // With both ends this makes exactly 500 runs, the highest number that is allowed; one minute
  // more is refused above.
  const schedule = { ...window, frequencyMinutes: 1, endsAt: window.startsAt + 499 * MINUTE };
  await ask('save-temporary-automation', { agentId: 'a', schedule });
  expect(runs()).toHaveLength(500);
});

test('a recurring schedule is paused, resumed and cancelled', async () => {
  const { ask, stored, scheduler } = automations(NOW, [agent({ automationSchedule: rule() })]);
  // The revision is optional here: without it, a change is accepted whatever the current number
  // is.
  const mutate = (action: string, expectedRevision?: number, scheduleId = 'recurring-a') =>
    ask('mutate-automation-schedule', { agentId: 'a', scheduleId, action, expectedRevision } as never);
  expect(await mutate('resume', 1)).toMatchObject({ ok: true });
  expect(scheduler.live('a')).toEqual({ schedulerOn: true, nextRunAt: at('2027-01-08T11:00') });
  // Resuming raised the revision from 1 to 2, and this pause raises it to 3. The following request
  // expects 2 and is therefore stale.
  expect(await mutate('pause')).toMatchObject({
    catalog: { items: [{ schedulerOn: false, recurring: { enabled: false, revision: 3, nextRunAt: null } }] },
  });
  expect(stored()).toMatchObject({ pausedAt: at(NOW) });
  expect(await mutate('pause', 2)).toEqual({ ok: false, error: CHANGED, isStale: true });
  // An action can be unknown at run time despite its type, so it is checked there too.
  expect(await mutate('stop')).toEqual({ ok: false, error: 'Invalid schedule action' });
  expect(await mutate('pause', 3, 'none')).toEqual({ ok: false, error: 'Schedule not found' });
  expect(await mutate('cancel', 3)).toMatchObject({ catalog: { items: [{ recurring: null }] } });
  // After the schedule is gone, the revision of the agent is the current time instead of the next
  // number, 4.
  expect(stored()).toMatchObject({
    automationSchedule: null,
    automationRevision: at(NOW),
    schedulerOn: false,
  });
});

test('an agent whose schedule was cancelled is not paused', async () => {
  const { ask, stored } = automations(NOW, [agent({ schedulerOn: true, automationSchedule: rule() })]);
  await ask('mutate-automation-schedule', { agentId: 'a', scheduleId: 'recurring-a', action: 'cancel' });
  expect(stored()).toMatchObject({ schedulerOn: false, automationSchedule: null });
  // Null and no value at all are both fine. A pause would have stored its time here.
  expect(stored()?.pausedAt ?? null).toBeNull();
});

test('the catalogue contains the schedule of a weekly agent, and changes with it', async () => {
  const { ask, scheduler } = automations(NOW, [
    agent({ postFreqHrs: 168, personaName: '', platform: 'twitter-dm' }),
    agent({ id: 'b', automationSchedule: rule({ enabled: false }) }),
  ]);
  const read = async (agentId?: string) => {
    const answer = await ask('get-automation-catalog', agentId);
    return answer?.ok ? answer.catalog : undefined;
  };
  const before = await read();
  // The interval of a is not listed as long as the agent is switched off. The schedule of b is
  // called recurring-a because rule gives it that id, whatever the agent.
  expect(before?.items.map(({ recurring }) => recurring?.id)).toEqual([undefined, 'recurring-a']);
  scheduler.start('a');
  const after = await read();
  // Once the agent is on, its interval is listed like a schedule, with 168 hours as 10,080
  // minutes. The empty persona name is replaced by Agent.
  expect(after?.items[0]).toEqual({
    agentId: 'a',
    agentName: 'Agent',
    platform: 'twitter-dm',
    mode: 'review',
    schedulerOn: true,
    recurring: {
      id: 'continuous-a',
      type: 'continuous',
      enabled: true,
      frequencyMinutes: 10_080,
      revision: 1,
      nextRunAt: at(NOW) + 168 * HOUR - 1,
    },
    temporary: [],
  });
  expect(before?.revision).toMatch(/^[0-9a-f]{16}$/);
  // The revision of the catalogue depends on its content, so switching on an agent has to change
  // it.
  expect(after?.revision).not.toBe(before?.revision);
  expect((await read('b'))?.items.map(({ agentId }) => agentId)).toEqual(['b']);
});

test('an agent that is switched on runs, even if its schedule had been paused separately', async () => {
  const { ask, stored } = automations(NOW, [agent({ automationSchedule: rule({ enabled: false }) })]);
  expect(await ask('start-scheduler', 'a')).toEqual({ ok: true });
  // The agent and its schedule each have a switch. Starting the agent turns on both, as a paused
  // schedule would give it no next run.
  expect(stored()).toMatchObject({
    schedulerOn: true,
    nextRunAt: at('2027-01-08T11:00'),
    automationSchedule: { enabled: true },
  });
});

test('automation is switched on and off, and restarted with an immediate run', async () => {
  const { ask, stored, host, enqueueAgentRun } = automations(NOW, [
    agent({ automationSchedule: rule(), postFreqHrs: 1, approvalMode: 'manual' }),
  ]);
  expect(await ask('start-scheduler', 'a')).toEqual({ ok: true });
  // The schedule takes precedence over the interval of one hour, which would lead to 11:10.
  expect(stored().nextRunAt).toBe(at('2027-01-08T11:00'));
  expect(await ask('stop-scheduler', 'a')).toEqual({ ok: true });
  // Stopping the agent leaves its schedule enabled, whereas pausing the schedule itself would
  // disable it.
  expect(stored()).toMatchObject({
    schedulerOn: false,
    nextRunAt: null,
    automationSchedule: { enabled: true },
  });
  // Changes the agent to its constant interval: the schedule is dropped, one run starts at once
  // and the next follows an hour later.
  expect(await ask('start-automation-now', 'a')).toEqual({ ok: true, nextRunAt: at(NOW) + HOUR });
  expect(stored()).toMatchObject({ automationSchedule: null, automationRevision: at(NOW) });
  expect(enqueueAgentRun.mock.calls).toEqual([['a', { force: true, askedAt: expect.any(Number) }]]);
  const agentInfo = { agent_id: 'a', platform: 'threads-reply' };
  expect(vi.mocked(host.trackEvent).mock.calls).toEqual([
    ['scheduler_enabled', { ...agentInfo, freq_hrs: 1, mode: 'review' }],
    ['scheduler_disabled', agentInfo],
    ['scheduler_enabled', { mode: 'continuous', run_immediately: true }],
  ]);
  const unknown = { ok: false, error: 'Agent not found' };
  expect(await ask('start-scheduler', 'b')).toEqual(unknown);
  expect(await ask('start-automation-now', 'b')).toEqual(unknown);
});

test.each([true, false])(
  'after a sleep the user decides about the agents that are due; run now: %s',
  async (runNow) => {
    // Both agents were due at 3:00, seven hours before the current time.
    const due = { postFreqHrs: 1, schedulerOn: true, nextRunAt: at('2027-01-08T03:00') };
    const { ask, store, withdraw, stopRun, enqueueAgentRun } = automations(NOW, [
      agent(due),
      agent({ id: 'b', ...due }),
    ]);
    expect(await ask('wake-reset', { agentIds: ['a', 'b'], runNow })).toEqual({ ok: true });
    // Runs that were queued when the computer woke up would still run, or would block the new ones.
    const [madeWay, untouched] = runNow ? [withdraw, stopRun] : [stopRun, withdraw];
    expect(madeWay.mock.calls).toEqual([['a'], ['b']]);
    expect(untouched).not.toHaveBeenCalled();
    expect(enqueueAgentRun.mock.calls).toEqual(
      runNow ? ['a', 'b'].map((id) => [id, { force: true, askedAt: expect.any(Number) }]) : [],
    );
    // Whatever the user decides, a full interval from now replaces the time that has passed.
    for (const { nextRunAt } of store.loadAgents()) {
      // A precision of -1 allows for a difference of less than 5 milliseconds.
      expect((nextRunAt as number) - at(NOW)).toBeCloseTo(HOUR, -1);
    }
  },
);

test('pausing a schedule also ends a run that it has started', async () => {
  const { ask, stopRun, fireRuns, enqueueAgentRun } = automations(NOW, [
    agent({ automationSchedule: rule(), schedulerOn: true }),
    agent({ id: 'b' }),
  ]);
  // The promise never settles, so a run that has been started stays under way.
  enqueueAgentRun.mockReturnValue(new Promise(() => {}));
  await ask('mutate-automation-schedule', { agentId: 'a', scheduleId: 'recurring-a', action: 'pause' });
  expect(stopRun.mock.calls).toEqual([['a']]);

  // This gives runs at 10:10, 11:10 and 12:10. The first is due at once but starts only with the
  // next check, which leaves time for a pause before it.
  const schedule = { startsAt: at(NOW), endsAt: at(NOW) + 2 * HOUR, frequencyMinutes: 60 };
  const saved = await ask('save-temporary-automation', { agentId: 'b', schedule });
  const scheduleId = saved?.ok ? saved.schedule.id : '';
  const change = (action: 'pause' | 'resume' | 'cancel') =>
    ask('mutate-automation-schedule', { agentId: 'b', scheduleId, action });
  await change('pause');
  await change('resume');
  // None of the window's runs has been fired yet, so pausing it has nothing to end; the one call
  // is that for a.
  expect(stopRun).toHaveBeenCalledTimes(1);
  await fireRuns(at(NOW));
  await change('cancel');
  // The run of 10:10 is under way by now, so cancelling its window has to stop b.
  expect(stopRun.mock.calls).toEqual([['a'], ['b']]);
});

test('while runs are paused for the session no agent can be started, since it would not run', async () => {
  const { ask, pause, stored } = automations(NOW, [agent({ automationSchedule: rule() })]);
  pause.paused = true;
  const answer = await ask('start-automation-now', 'a');
  expect(answer).toEqual({ ok: false, error: expect.stringContaining('Resume automatic runs') });
  // The request is refused before anything is changed: the schedule is not dropped, and the agent
  // is not switched on.
  expect(stored()).toMatchObject({ automationSchedule: { id: 'recurring-a' } });
  expect(stored().schedulerOn).toBeUndefined();
});
