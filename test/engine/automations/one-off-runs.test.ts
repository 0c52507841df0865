/*
 * Tests the life of planned runs: requests create, move or cancel them, they become due, go to a
 * queue, and end with a recorded result. Each test builds a scheduler with a fixed clock, agents
 * and stored runs; fireRuns moves the clock on and lets due runs start, and runs reads back what
 * is stored for agent a. The queue is a mock whose promise decides when a run ends, while lastRuns
 * holds what the agent achieved. Whether such a result belongs to a run depends on its time,
 * compared with the time at which the run was fired.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { MINUTE, type ScheduledRun } from '../../../src/shared/shared.ts';
import { agent, at, automations } from './setup.ts';

afterEach(() => void vi.useRealTimers());

const NOW = '2027-01-08T10:10';
/**
 * The answer of a queue that cannot take a run at present. A planned run is then postponed, while
 * one that was started by hand ends.
 */
const busy = { ok: false, deferred: true, reason: 'queued' } as const;

/**
 * The time doubles as the id, so that a test can address a run as 10:00.
 */
const planned = (time: string, more: Partial<ScheduledRun> = {}): ScheduledRun => ({
  id: time,
  runAt: at(`2027-01-08T${time}`),
  status: 'scheduled',
  note: '',
  createdAt: 0,
  ...more,
});

/**
 * Marks a run as part of a one-time window. Runs with the same seriesId belong together, and the
 * end decides whether a late run may still start.
 */
const ofWindow = (endsAt: string, seriesId = 'w') =>
  ({ scheduleKind: 'temporary', seriesId, seriesEndsAt: at(`2027-01-08T${endsAt}`) }) as const;

test('a run is planned, moved and removed', async () => {
  const { ask, runs, host, sent } = automations(NOW, [agent()]);
  expect(await ask('schedule-agent-run', { agentId: 'b', runAt: 1 })).toEqual({
    ok: false,
    error: 'Agent not found',
  });
  // 0.5 turns into the 500 at the end of the id, which makes the id predictable.
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  const answer = await ask('schedule-agent-run', { agentId: 'a', runAt: at('2027-01-08T12:00') });
  const run = { ...planned('12:00'), id: `run-a-${at(NOW)}-500`, createdAt: at(NOW) };
  expect(answer).toEqual({ ok: true, run });

  const target = { agentId: 'a', id: run.id };
  // A time far in the past is accepted as well.
  expect(await ask('reschedule-scheduled-run', { ...target, runAt: 5 })).toEqual({ ok: true });
  expect(runs()).toEqual([{ ...run, runAt: 5 }]);
  const missing = { ok: false, error: 'Run not found' };
  expect(await ask('reschedule-scheduled-run', { ...target, id: 'x', runAt: 5 })).toEqual(missing);
  // An agent id that is also a built-in property of objects must find no runs, instead of reaching
  // the prototype.
  expect(await ask('run-scheduled-run-now', { agentId: '__proto__', id: run.id })).toEqual(missing);
  // Cancelling succeeds even if there is no such run, and leaves the others alone.
  expect(await ask('cancel-scheduled-run', { ...target, id: 'x' })).toEqual({ ok: true });
  expect(runs()).toHaveLength(1);
  expect(await ask('cancel-scheduled-run', { ...target, reason: 'converted' })).toEqual({ ok: true });
  expect(runs()).toEqual([]);
  expect(host.logCalendar).toHaveBeenLastCalledWith(
    `Replaced scheduled run id=${run.id} with a written post`,
    'a',
  );
  // One message each for the plan, the move and the two cancellations, including the one that
  // found nothing. The refused requests send none.
  expect(sent('calendar-updated')).toEqual(Array(4).fill({ agentId: 'a' }));
});

test("when an agent is deleted, its planned runs are deleted too, and nobody else's", () => {
  const { scheduler, store } = automations(NOW, [agent()], { a: [planned('07:00')], b: [planned('08:00')] });
  scheduler.forgetAgent('a');
  expect(store.loadScheduledRuns()).toEqual({ b: [planned('08:00')] });
});

test('a failed run can be planned again as if it had never started', async () => {
  const failed = { status: 'failed', firedAt: 1, completedAt: 2, error: 'No login' } as const;
  const { ask, runs } = automations(NOW, [agent()], { a: [planned('07:00', failed)] });
  const runAt = at('2027-01-08T12:00');
  await ask('reschedule-scheduled-run', { agentId: 'a', id: '07:00', runAt });
  // The traces of the failure may be removed or set to undefined, since toEqual treats both alike.
  expect(runs()).toEqual([{ ...planned('07:00'), runAt }]);
});

test('a planned run that is due is queued once, and its result is recorded', async () => {
  // The first run is three hours late but belongs to no window, so it still starts. The second
  // carries results from an earlier attempt, and the agent of the third does not exist.
  const { fireRuns, runs, enqueueAgentRun, lastRuns, store } = automations(NOW, [agent()], {
    a: [planned('07:00'), planned('10:20', { posts: 3, error: 'run error' })],
    gone: [planned('10:00')],
  });
  // One millisecond older than the start of the run, so these nine posts must not be taken for its
  // result.
  lastRuns.set('a', { posts: 9, replies: 9, at: at(NOW) - 1 });
  const { promise, resolve } = Promise.withResolvers<{ ok: true }>();
  enqueueAgentRun.mockImplementationOnce(() => {
    // The run has to be stored as fired before the queue is called; otherwise the next check could
    // find it due again.
    expect(runs()[0]).toMatchObject({ status: 'fired', firedAt: at(NOW) });
    return promise;
  });
  await fireRuns(NOW);
  await fireRuns('2027-01-08T10:10:30');
  expect(enqueueAgentRun.mock.calls).toEqual([['a', { triggerType: 'calendar_schedule' }]]);
  expect(store.loadScheduledRuns().gone).toMatchObject([{ status: 'failed', error: 'Agent not found' }]);

  // Newer than the start at 10:10, so this result belongs to the run. A single reply is enough for
  // it to count as completed.
  lastRuns.set('a', { posts: 0, replies: 1, at: at('2027-01-08T10:15') });
  resolve({ ok: true });
  await fireRuns('2027-01-08T10:16');
  expect(runs()[0]).toMatchObject({
    status: 'completed',
    posts: 0,
    replies: 1,
    completedAt: at('2027-01-08T10:16'),
  });
  // The next run does nothing, and must not show the results of the previous one.
  await fireRuns('2027-01-08T10:20');
  // The 3 posts and the error from before are gone too. The last known result is from 10:15,
  // earlier than this start at 10:20, so the run counts as not carried out.
  expect(runs()[1]).toEqual({
    ...planned('10:20'),
    status: 'no-action',
    summary: 'Did not run',
    note: expect.stringContaining('busy'),
    firedAt: at('2027-01-08T10:20'),
    completedAt: at('2027-01-08T10:20'),
  });
});

test.each([
  [{ words: undefined }, { status: 'no-action', note: '' }],
  [
    { words: { summary: 'Wrote 2 drafts', note: 'Two.' } },
    { status: 'no-action', summary: 'Wrote 2 drafts' },
  ],
  [
    { hasFailed: true, words: { summary: 'Run failed', note: 'Reddit is away.' } },
    { status: 'failed', error: 'Reddit is away.' },
  ],
])('a run that posted nothing says why: %o', async (how, expected) => {
  const { fireRuns, runs, lastRuns, enqueueAgentRun } = automations(NOW, [agent()], {
    a: [planned('10:10')],
  });
  enqueueAgentRun.mockImplementation(async () => {
    // The time is the same as that of the start, and must still count as a result of this run.
    lastRuns.set('a', { posts: 0, replies: 0, at: at(NOW), ...how });
    return { ok: true };
  });
  await fireRuns(NOW);
  await fireRuns(at(NOW) + MINUTE);
  expect(runs()).toMatchObject([expected]);
});

test('if the computer slept during a one-time window, only its latest run is made up for', async () => {
  const times = ['09:00', '09:30', '10:00'];
  const note = 'Skipped after app resumed; missed runs are not replayed';
  const { fireRuns, runs, store, enqueueAgentRun } = automations(NOW, [agent(), agent({ id: 'b' })], {
    a: times.map((time) => planned(time, ofWindow('12:00'))),
    b: times.map((time) => planned(time, ofWindow('10:05', 'v'))),
  });
  await fireRuns(NOW);
  // The window of a is open until 12:00, so the run of 10:00 is made up for and the two older ones
  // are closed. The third ends without action only because the mocked queue leaves no result; its
  // firedAt shows that it was started.
  expect(runs()).toMatchObject([
    { status: 'no-action', note, completedAt: at(NOW) },
    { status: 'no-action', note },
    { status: 'no-action', firedAt: at(NOW) },
  ]);
  // This window ended at 10:05, five minutes ago, so not even its last run starts.
  expect(store.loadScheduledRuns().b).toMatchObject(Array(3).fill({ status: 'no-action', note }));
  expect(enqueueAgentRun.mock.calls).toEqual([['a', { triggerType: 'temporary_schedule' }]]);
});

test('while the account rests no planned run starts, and each says why', async () => {
  const { fireRuns, runs, enqueueAgentRun, ask } = automations(
    NOW,
    [agent({ rateLimitedUntil: at('2027-01-08T11:00') })],
    { a: [planned('10:00'), planned('10:10', ofWindow('12:00')), planned('11:00', ofWindow('12:00'))] },
  );
  await fireRuns(NOW);
  expect(runs()).toMatchObject([
    ...Array(2).fill({ status: 'no-action', note: expect.stringContaining('rest') }),
    { status: 'scheduled' },
  ]);
  // Starting by hand overrides the rest, and works on a run that has already been closed.
  await ask('run-scheduled-run-now', { agentId: 'a', id: '10:00' });
  // The rest ends at 11:00 sharp, so a run at that very time starts.
  await fireRuns('2027-01-08T11:00');
  expect(enqueueAgentRun.mock.calls).toEqual([
    ['a', expect.objectContaining({ force: true, triggerType: 'calendar_manual' })],
    ['a', { triggerType: 'temporary_schedule' }],
  ]);
});

test('the last run of a window, exactly at its end, is not missed', async () => {
  const { fireRuns, enqueueAgentRun } = automations(NOW, [agent()], {
    a: [planned('11:00', ofWindow('11:00'))],
  });
  // The check comes 25 seconds after the end of the window, which must not make the run too late.
  await fireRuns('2027-01-08T11:00:25');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
});

test.each<[string, Partial<ScheduledRun>, number]>([
  ['at most six times', {}, 7],
  ['not beyond the end of its window', ofWindow('10:22'), 3],
])('a run whose agent is busy is postponed by five minutes: %s', async (_what, more, offers) => {
  const { fireRuns, runs, enqueueAgentRun } = automations(NOW, [agent()], { a: [planned('10:10', more)] });
  enqueueAgentRun.mockResolvedValue(busy);
  await fireRuns(NOW);
  expect(runs()).toEqual([{ ...planned('10:10', more), runAt: at('2027-01-08T10:15'), deferrals: 1 }]);
  // Without a window, the run is offered at 10:10 and then every five minutes until 10:40: seven
  // offers, six delays. With an end at 10:22, the offers are at 10:10, 10:15 and 10:20, since
  // 10:25 would be too late.
  for (let minute = 1; minute < 60; minute++) await fireRuns(at(NOW) + minute * MINUTE);
  expect(enqueueAgentRun).toHaveBeenCalledTimes(offers);
  expect(runs()).toMatchObject([{ status: 'no-action', deferrals: offers - 1 }]);
});

test('"Run now" does not wait for a busy agent, and a failure of the queue is recorded', async () => {
  const { ask, runs, fireRuns, enqueueAgentRun } = automations(NOW, [agent()], {
    a: [planned('12:00'), planned('13:00', { status: 'paused' })],
  });
  // The first request gets the busy answer and the second one the failure, so their order matters.
  enqueueAgentRun.mockResolvedValueOnce(busy).mockRejectedValueOnce(new Error('lost'));
  expect(await ask('run-scheduled-run-now', { agentId: 'a', id: '12:00' })).toEqual({ ok: true });
  // A paused run can be started by hand too. The request succeeds although the queue fails, as the
  // failure is only written to the run.
  expect(await ask('run-scheduled-run-now', { agentId: 'a', id: '13:00' })).toEqual({ ok: true });
  await fireRuns(NOW);
  // The text of the exception is not stored; a general one takes its place.
  expect(runs()).toMatchObject([{ status: 'no-action' }, { status: 'failed', error: 'run error' }]);
  expect(enqueueAgentRun).toHaveBeenCalledWith('a', expect.objectContaining({ force: true }));
});

test('a run that is moved or cancelled while its agent works is ended, and its result is not recorded', async () => {
  const { ask, runs, fireRuns, enqueueAgentRun, stopRun } = automations(NOW, [agent()], {
    a: [planned('10:00'), planned('10:05')],
  });
  const { promise, resolve } = Promise.withResolvers<{ ok: true }>();
  enqueueAgentRun.mockReturnValue(promise);
  await fireRuns(NOW);
  await ask('reschedule-scheduled-run', { agentId: 'a', id: '10:00', runAt: at('2027-01-08T15:00') });
  await ask('cancel-scheduled-run', { agentId: 'a', id: '10:05' });
  // Both runs had been handed to the queue, so each of the two requests has to stop the agent.
  expect(stopRun.mock.calls).toEqual([['a'], ['a']]);
  resolve({ ok: true });
  await fireRuns('2027-01-08T10:30');
  // The queue answers after the move, and must not overwrite the new plan with a result.
  expect(runs()).toMatchObject([{ status: 'scheduled', runAt: at('2027-01-08T15:00') }]);
});

test('a planned run waits while a text is written in its place, and continues if there is none', async () => {
  const { scheduler, fireRuns, runs, enqueueAgentRun } = automations(NOW, [agent()], {
    a: [planned('10:11')],
  });
  // Returns a function that releases the run, or undefined if the run has already been fired, as
  // at the end of this test.
  const releaseRun = scheduler.holdPlannedRun('a', '10:11');
  await fireRuns('2027-01-08T10:12');
  expect(runs()).toMatchObject([{ status: 'scheduled' }]);
  releaseRun?.();
  enqueueAgentRun.mockReturnValue(new Promise(() => {}));
  await fireRuns('2027-01-08T10:13');
  expect(runs()).toMatchObject([{ status: 'fired' }]);
  expect(scheduler.holdPlannedRun('a', '10:11')).toBeUndefined();
});

test('runs that were interrupted by the end of the application are closed, and paused automation starts nothing', async () => {
  // A run that is stored as fired when the scheduler starts has nothing left that could finish it.
  // It is closed even while automation is paused, whereas the due one waits.
  const { fireRuns, runs, pause, enqueueAgentRun } = automations(NOW, [agent()], {
    a: [planned('09:00', { status: 'fired', firedAt: at('2027-01-08T09:00') }), planned('10:00')],
  });
  pause.paused = true;
  await fireRuns('2027-01-08T10:11');
  expect(runs()).toMatchObject([{ status: 'no-action' }, { status: 'scheduled' }]);
  expect(enqueueAgentRun).not.toHaveBeenCalled();
  pause.paused = false;
  await fireRuns('2027-01-08T10:12');
  expect(enqueueAgentRun).toHaveBeenCalledOnce();
});
