/*
 * Tests the `next` sentences with which the management API tells another program what follows from
 * its request. Most tests serve the API on an engine from the engine's test setup, switch an agent
 * on or off or start a run, and compare the sentence with the state that a later GET returns.
 * Calendar entries are created through the engine's own handlers with `via: 'app'`, as preparation
 * for the request under test. One test calls `createNext` directly, because it needs a daily limit
 * of its own.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createNext } from '../../src/management/next.ts';
import {
  type Channel,
  type Handler,
  HOUR,
  type PayloadOf,
  type ScheduledItem,
} from '../../src/shared/shared.ts';
import { agent, engine } from '../engine/setup.ts';
import { serve } from './api.ts';

test.each([
  [
    true,
    'The agent does not run by itself. What was approved waits until it is started again; if that is more than 3 hours after its time, the user is asked first.',
  ],
  [false, 'The agent does not run by itself. What was approved goes out at its time all the same.'],
])(
  'when an agent is stopped, the answer says what happens to its approved texts (it was on: %s)',
  async (schedulerOn, next) => {
    // Both cases send the same request to stop the agent. Only the earlier state differs, and it
    // decides whether approved texts wait for a restart or still go out at their time.
    const { engine: service, host } = engine({ agents: [agent('a', { schedulerOn })] });
    const { ask } = await serve(host, service.handlers, { engine: service });
    expect(await ask('POST', '/agents/a/scheduler', { on: false })).toMatchObject({ ok: true, next });
    // The 20 is the start of the year in the time that follows, so the pattern does not depend on
    // the day of the test.
    expect(await ask('POST', '/agents/a/scheduler', { on: true })).toMatchObject({
      next: expect.stringMatching(/^The agent runs by itself, next at 20/),
    });
  },
);

test('while the user has paused all agents, whoever switches one on hears that', async () => {
  const { engine: service, host } = engine({ agents: [agent('a')], isPaused: () => true });
  const { ask } = await serve(host, service.handlers, { engine: service });
  expect((await ask('POST', '/agents/a/scheduler', { on: true })).next).toContain('runs are paused');
});

test('the time at which an approved text leaves is that of the first day with room', async () => {
  const { engine: service, host } = engine({ agents: [agent('a', { platform: 'twitter-post' })] });
  // Hour 33 of today rolls over to 9:00 tomorrow, local time. The time therefore lies ahead
  // whenever the test runs.
  const at = new Date().setHours(24 + 9, 0, 0, 0);
  const items = ['1', '2', '3'].map((id) => ({ id, type: 'post', scheduledAt: at }) as ScheduledItem);
  const next = createNext(host.store, {
    engine: {
      ...service,
      // Room for two posts a day, with none counted so far. The three posts share one time, so the
      // first two fill the day and the third has to move.
      dailyCapFor: () => ({ count: 0, limit: 2, label: 'posts', left: 2, reached: false }),
    },
  });
  const told = items.map((item) => next.atItsTime('a', item, items));
  expect(told[1]).toContain(`It is published at ${new Date(at).toISOString()}`);
  // The date is raised by a calendar day instead of by 24 hours, so the expected time stays 9:00
  // even if the clocks change that night.
  const later = new Date(new Date(at).setDate(new Date(at).getDate() + 1)).toISOString();
  expect(told[2]).toContain(`The limit of that day (2 posts) is reached. It is published at ${later}`);
});

test('when a run is started, the answers say how far it is, and where its result will be', async () => {
  const { engine: service, host } = engine({ agents: [agent('a')] });
  const { ask } = await serve(host, service.handlers, { engine: service });
  const { next } = await ask('POST', '/agents/a/run');
  expect(next).toContain('"run" in GET /v1/agents/a');
  // The run goes on after the answer to the POST, so its state is polled instead of being read
  // once.
  await expect.poll(async () => (await ask('GET', '/agents/a')).agent.run.state).toBe('ended');
});

test('switching an agent off pauses its one-time windows, and the answers name the single runs that remain', async () => {
  const { engine: service, host } = engine({ agents: [agent('a')] });
  const { ask } = await serve(host, service.handlers, { engine: service });
  // A window from 2 to 8 hours from now and a single run in 30 hours. The run lies outside the
  // window, so the two cannot be confused in the answers.
  const [startsAt, endsAt, runAt] = [2, 8, 30].map((hours) => Date.now() + hours * HOUR);
  const request = <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (service.handlers[channel] as Handler<C>)(payload, { via: 'app' });
  const schedule = { startsAt, endsAt, frequencyMinutes: 60 };
  await request('save-temporary-automation', { agentId: 'a', schedule });
  await request('schedule-agent-run', { agentId: 'a', runAt });

  const { next } = await ask('POST', '/agents/a/scheduler', { on: false });
  expect(next).toContain(`only runs at the times planned in the calendar: ${new Date(runAt).toISOString()}.`);
  // The times of the window are gone from the plan, and the single run is the only one left.
  expect((await ask('GET', '/agents/a')).agent.plannedRuns).toEqual([runAt]);
  // The window is still in the catalog, merely disabled, so switching the agent on can bring it
  // back.
  expect(await request('get-automation-catalog', 'a')).toMatchObject({
    catalog: { items: [{ temporary: [{ enabled: false }] }] },
  });

  // It never ran all the time, and does not begin to when it is switched on again.
  const again = await ask('POST', '/agents/a/scheduler', { on: true });
  expect(again.next).toContain(new Date(endsAt).toISOString());
  expect(again.next).toContain('Switch it on once more only if the user wants it to run all the time.');
  const { schedulerOn, plannedRuns } = (await ask('GET', '/agents/a')).agent;
  // `schedulerOn` stays false, because the agent had only its window before. The window runs
  // hourly with both ends included, at 2, 3, 4, 5, 6, 7 and 8 hours, which makes 7 runs, and the
  // single run is the eighth.
  expect([schedulerOn, plannedRuns.length]).toEqual([false, 8]);
});

test('switching an agent on again resumes the windows that were paused with it, and no others', async () => {
  const { engine: service, host } = engine({ agents: [agent('a', { schedulerOn: true })] });
  const { ask } = await serve(host, service.handlers, { engine: service });
  const request = <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (service.handlers[channel] as Handler<C>)(payload, { via: 'app' });
  // Only `Date` is faked. Real timers keep running, so the requests to the server can still
  // finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const [early, late] = [2, 30].map((hours) => Date.now() + hours * HOUR);
  for (const startsAt of [early, late]) {
    // The early window is saved as disabled, so it was off before the agent was stopped. It must
    // stay off when the agent is switched on again.
    const schedule = { startsAt, endsAt: startsAt + HOUR, frequencyMinutes: 60, enabled: startsAt === late };
    await request('save-temporary-automation', { agentId: 'a', schedule });
  }
  // The faked date stands still by itself. This step gives the switching off a later time than the
  // saving of the windows.
  vi.setSystemTime(Date.now() + 1000);
  await ask('POST', '/agents/a/scheduler', { on: false });
  const { next } = await ask('POST', '/agents/a/scheduler', { on: true });
  // An hourly window of one hour has two times, its start and its end. The expected text runs from
  // the colon to the full stop, so a time of the early window in the list would break the match.
  const times = [late, late + HOUR].map((at) => new Date(at).toISOString()).join(', ');
  expect(next).toMatch(`It also runs at the times planned in the calendar: ${times}.`);
});
