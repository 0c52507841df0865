/*
 * Checks when agents pause, slow down and start again, above all after a site has limited them. A
 * fake clock lets the tests pass through days at once, and `limited` provides an agent that meets
 * a limit on request and works normally afterwards. A limit is stored with the agent as the end of
 * a rest and a longer interval; when the rest ends, the old interval comes back and an active
 * schedule goes on. The other tests cover what can disturb this: a full disk, a sleeping computer,
 * a restart, a changed account and tasks that continue by themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import type { UnfinishedTask } from '../../src/engine/engine.ts';
import { type Agent, type AutomationSchedule, HOUR, MINUTE } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { agent, engine, module, outreach } from './setup.ts';

/**
 * The revision lets the tests see each change to the schedule, as it rises by one every time the
 * interval is changed.
 */
const recurring = { type: 'recurring', frequencyMinutes: 40, revision: 3 } as AutomationSchedule;

beforeEach(() => {
  // Only these three are faked. The rest of the platform keeps its real timing, so work that does
  // not depend on them can finish while the clock stands still.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  // Vitest calls the returned function after each test, so the real clock is back even if the test
  // failed.
  return () => vi.useRealTimers();
});

/** An agent whose site limits it in each run, unless `isLimitLifted` is true. */
function limited(settings: Partial<Agent>) {
  const site = { isLimitLifted: false };
  const service = engine({
    agents: [agent('a', settings)],
    runCycle() {
      if (!site.isLimitLifted) throw new RateLimitError('threads');
    },
  });
  // The limit holds for this one forced run and is lifted afterwards. Otherwise the scheduled run
  // at the end of the rest would start another rest.
  const run = async () => {
    site.isLimitLifted = false;
    await service.engine.enqueueAgentRun('a', { force: true });
    site.isLimitLifted = true;
  };
  // Reads the store each time, so the tests see what was saved and not what the engine holds in
  // memory.
  const stored = () => service.store.loadAgents()[0];
  service.engine.startAgentScheduler('a');
  return { ...service, run, stored, isResting: () => Boolean(stored().rateLimitedUntil) };
}

// The interval is doubled up to 24 hours but does not get shorter: 4 becomes 8, 16 would become 32
// and stops at 24, and 168 stays 168. Without a setting, 4 hours are assumed.
test.each([
  [4, 8],
  [undefined, 8],
  [16, 24],
  [20, 24],
  [168, 168],
])(
  'after a rate limit an agent rests for a day and then runs half as often: %s becomes %s hours',
  async (hours, slower) => {
    const { run, stored, sent, runs, engine: service } = limited({ postFreqHrs: hours });
    const until = Date.now() + 24 * HOUR;
    await run();
    const restoresToFreqHrs = hours ?? 4;
    expect(sent('rate-limited')).toEqual([{ agentId: 'a', until, newFreqHrs: slower, restoresToFreqHrs }]);
    expect(stored()).toMatchObject({ rateLimitedUntil: until, postFreqHrs: slower, schedulerOn: true });
    expect(service.live('a')).toEqual({ schedulerOn: true, nextRunAt: until });

    // One millisecond before the end nothing has happened yet. The next one ends the rest and
    // starts the scheduled run together.
    await vi.advanceTimersByTimeAsync(24 * HOUR - 1);
    expect(runs).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(sent('rate-limit-cleared')).toEqual([{ agentId: 'a', restoredFreqHrs: restoresToFreqHrs }]);
    expect(runs).toMatchObject([{ triggerType: 'manual' }, { triggerType: 'scheduled' }]);
    // Counted from the end of the rest with the restored interval. For 4 hours that is 28 hours
    // after the limit, and not 32 as with the slower one.
    const nextRunAt = until + restoresToFreqHrs * HOUR;
    expect(stored()).toMatchObject({ rateLimitedUntil: null, postFreqHrs: restoresToFreqHrs, nextRunAt });
    expect(stored()).not.toHaveProperty('preRateLimitFreqHrs');
  },
);

test('after a rate limit all agents of the account rest, and no others', async () => {
  const on = (id: string, threadsHandle: string) => agent(id, { threadsHandle, schedulerOn: true });
  const outreach = temporaryOutreach();
  const { engine: service, store } = engine({
    outreach,
    agents: [on('a', 'ada'), on('b', '@Ada'), on('c', 'cleo'), agent('x', { platform: 'twitter-reply' })],
    runCycle() {
      // Only the first run meets the limit. `resting` and `isLimitLifted` are declared further
      // down, which works because this is not called until both exist.
      if (resting().length === 0 && !isLimitLifted) throw new RateLimitError('threads');
    },
  });
  let isLimitLifted = false;
  const resting = () =>
    store.loadAgents().flatMap(({ id, rateLimitedUntil }) => (rateLimitedUntil ? id : []));
  const minute = () => {
    // Runs the registered check for rests directly, so that the clock does not have to move and
    // the end of the rest stays 24 hours away.
    for (const { name, run } of service.jobs) if (name === 'rests') run();
  };
  service.startSchedulersAfterInit();
  await service.enqueueAgentRun('a', { force: true });
  isLimitLifted = true;
  expect(resting()).toEqual(['a', 'b']);
  expect(service.live('b').nextRunAt).toBe(Date.now() + 24 * HOUR);

  // The user changes the account of an agent.
  const move = (id: string, threadsHandle: string) => {
    store.saveAgents(store.loadAgents().map((one) => (one.id === id ? { ...one, threadsHandle } : one)));
    minute();
  };
  // The rest belongs to the account, so leaving the account ends it for agent b and gives it a
  // normal next run. Agent c, which moves to the limited account, has to rest in its place.
  move('b', 'bert');
  expect(resting()).toEqual(['a']);
  expect(service.live('b').nextRunAt).toBeLessThan(Date.now() + 5 * HOUR);
  move('c', 'ada');
  expect(resting()).toEqual(['a', 'c']);
  await vi.advanceTimersByTimeAsync(24 * HOUR);
  expect(resting()).toEqual([]);
});

test('an agent that was off when it met a rate limit stays off', async () => {
  const { run, stored, runs, engine: service } = limited({});
  service.stopAgentScheduler('a');
  await run();
  await vi.advanceTimersByTimeAsync(48 * HOUR);
  // The end of the rest is still recorded, but it does not switch the schedule on.
  expect(stored()).toMatchObject({ schedulerOn: false, rateLimitedUntil: null });
  expect(runs).toHaveLength(1);
});

test('an agent that is started during a rest continues when it ends, and one that is switched off does not', async () => {
  const { run, stored, runs, engine: service } = limited({ id: 'a' });
  service.stopAgentScheduler('a');
  await run();
  const until = stored().rateLimitedUntil;
  const start = () => service.handlers['start-automation-now']?.('a', { via: 'app' });
  // Starting is allowed during a rest, yet the next run is set to the end of the rest and not to
  // now.
  expect(await start()).toEqual({ ok: true, nextRunAt: until });
  await vi.advanceTimersByTimeAsync(24 * HOUR - 1);
  expect(runs).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(runs).toHaveLength(2);

  // The third run, which starts a new rest. As the agent is switched off during it, the count is
  // still 3 after two days.
  await run();
  service.stopAgentScheduler('a');
  await vi.advanceTimersByTimeAsync(48 * HOUR);
  expect(runs).toHaveLength(3);
});

test('a rest that cannot be stored still ends the run', async () => {
  const { run, store, runs, sent, engine: service } = limited({});
  // Every save fails from here on, so the rest cannot be written. The run still has to end with
  // its outcome, or the agent would appear to be running forever.
  vi.spyOn(store, 'saveAgents').mockImplementation(() => {
    throw new Error('ENOSPC');
  });
  await run();
  expect(runs).toMatchObject([{ outcome: 'rate_limited' }]);
  expect(sent('agent-status').at(-1)).toMatchObject({ agentId: 'a', running: false, stopping: false });
  expect(service.activeRun('a')).toBeUndefined();
});

test('a second rate limit extends the rest, and the original interval is restored afterwards', async () => {
  // The interval of 2/3 of an hour is the same 40 minutes as in the schedule; both have to be
  // restored.
  const { run, stored, isResting } = limited({ postFreqHrs: 2 / 3, automationSchedule: recurring });
  await run();
  expect(stored().automationSchedule).toMatchObject({ frequencyMinutes: 80, revision: 4 });
  await vi.advanceTimersByTimeAsync(10 * HOUR);
  // Still within the first rest. The interval doubles again, from 80 to 160 minutes, and the rest
  // now lasts until 34 hours after the first limit. It is active at 33 hours and over at 34, when
  // the interval returns to 40 and not to the 80 in between.
  await run();
  expect(stored().automationSchedule).toMatchObject({ frequencyMinutes: 160, revision: 5 });
  await vi.advanceTimersByTimeAsync(23 * HOUR);
  expect(isResting()).toBe(true);
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(stored()).toMatchObject({
    postFreqHrs: 2 / 3,
    automationSchedule: { frequencyMinutes: 40, revision: 6 },
  });
});

test('a rest ends on time even if the computer slept through most of it', async () => {
  const { run, isResting } = limited({});
  await run();
  // Moves the clock without running timers, as sleep does. The timer of the rest still has its
  // full day to go, so the rest can only end within the next minute if the time itself is checked
  // regularly.
  vi.setSystemTime(Date.now() + 24 * HOUR);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(isResting()).toBe(false);
});

test('if the end of a rest cannot be stored, it ends as soon as possible', async () => {
  const { run, isResting, store } = limited({});
  await run();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Only the next save fails, which is the one at the end of the rest. The agent goes on resting
  // until a check a minute later tries again and succeeds.
  vi.spyOn(store, 'saveAgents').mockImplementationOnce(() => {
    throw new Error('ENOSPC');
  });
  await vi.advanceTimersByTimeAsync(24 * HOUR);
  expect(isResting()).toBe(true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(isResting()).toBe(false);
});

test('agents that could not start because of a full disk start once there is space', async () => {
  // Stored by an earlier version, so it has to be upgraded.
  const { engine: service, store } = engine({ agents: [agent('a', { schedulerOn: true })] });
  vi.spyOn(store, 'saveAgents').mockImplementationOnce(() => {
    throw new Error('The disk is full.');
  });
  // The error of the disk reaches the caller with advice added, and the agent stays off. Nobody
  // calls this again: the start is repeated within a minute.
  expect(() => service.startSchedulersAfterInit()).toThrow('The disk is full. Until that is mended');
  expect(service.live('a').schedulerOn).toBe(false);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(service.live('a').schedulerOn).toBe(true);
});

test('after six runs that cannot read anything the schedule stops, once and with a reason', async () => {
  const {
    engine: service,
    store,
    sent,
    lines,
  } = engine({
    runCycle: ({ emit }) => emit('yield', { scraped: 0, filtered: 0 }),
  });
  service.startAgentScheduler('a');
  // One run more than the six that stop the schedule. Forced runs still work after that, so the
  // streak reaches 7, but the pause is announced once, with a streak of 6.
  for (let run = 0; run < 7; run++) await service.enqueueAgentRun('a', { force: true });
  const reason =
    'Threads-reply could not read any posts in 6 discovery runs. Check the Threads-reply session or retry.';
  expect(service.live('a').schedulerOn).toBe(false);
  expect(sent('agent-health-paused')).toEqual([
    { agentId: 'a', platform: 'threads-reply', reason, streak: 6 },
  ]);
  expect(lines()).toContain(reason);
  expect(store.loadAgents()[0]).toMatchObject({ zeroYieldStreak: 7, healthReason: reason });
});

test('after a restart all active agents continue, and resting ones when their rest is over', async () => {
  const {
    engine: service,
    store,
    sent,
    runs,
  } = engine({
    agents: [
      agent('weekly', { schedulerOn: true, postFreqHrs: 168 }),
      agent('on', { schedulerOn: true, zeroYieldStreak: 3 }),
      agent('off'),
      agent('rests', { schedulerOn: true, rateLimitedUntil: Date.now() + HOUR, preRateLimitFreqHrs: 4 }),
      agent('rested', {
        schedulerOn: true,
        rateLimitedUntil: Date.now() - HOUR,
        postFreqHrs: 8,
        preRateLimitFreqHrs: 4,
      }),
      // The pause began before the clock was set back.
      agent('clock', { schedulerOn: true, rateLimitedUntil: Date.now() + 365 * 24 * HOUR, postFreqHrs: 4 }),
    ],
  });
  service.startSchedulersAfterInit();
  const on = () => store.loadAgents().flatMap(({ id }) => (service.live(id).schedulerOn ? id : []));
  expect(on()).toEqual(['weekly', 'on', 'rests', 'rested', 'clock']);
  expect(service.live('rests').nextRunAt).toBe(Date.now() + HOUR);
  // A restart must not reset the count of empty runs, or an agent that cannot read anything would
  // start over each time.
  expect(store.loadAgents()[1].zeroYieldStreak).toBe(3);
  expect(sent('rate-limit-cleared')).toEqual(
    ['rested', 'clock'].map((agentId) => ({ agentId, restoredFreqHrs: 4 })),
  );
  expect(store.loadAgents()[4]).toMatchObject({ rateLimitedUntil: null, postFreqHrs: 4 });
  // After an hour only `rests` has run, at the end of its rest. The others were started without an
  // immediate run.
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(runs).toMatchObject([{ agentId: 'rests' }]);
});

// Only `lost` meets all conditions: its texts are reviewed, and a stored next run shows that it
// was once scheduled. Each of the others differs in one point and has to stay off.
test('review agents that lost their schedule get it back, once', () => {
  const manual = { approvalMode: 'manual', nextRunAt: 1 } as const;
  const {
    engine: service,
    store,
    lines,
  } = engine({
    agents: [
      agent('lost', manual),
      agent('draft', { ...manual, isDraft: true }),
      agent('dm', { ...manual, platform: 'twitter-dm' }),
      agent('never on', { approvalMode: 'manual' }),
      agent('publishes', { nextRunAt: 1 }),
    ],
  });
  service.startSchedulersAfterInit();
  const on = () => store.loadAgents().flatMap(({ id, schedulerOn }) => (schedulerOn ? id : []));
  expect(on()).toEqual(['lost']);
  expect(lines()).toContain('Restored schedules for 1 review agent that lost them in an earlier version.');
  // The same agent in the same state is left alone the second time. Otherwise an agent the user
  // has switched off would come back on at each start.
  store.saveAgents([agent('lost', manual)]);
  service.startSchedulersAfterInit();
  expect(on()).toEqual([]);
});

test('while automation is paused for the session nothing starts', () => {
  const { engine: service, store } = engine({
    agents: [agent('a', { schedulerOn: true })],
    isPaused: () => true,
  });
  service.startSchedulersAfterInit();
  expect(service.live('a').schedulerOn).toBe(false);
  // The restoring of lost schedules is not marked as done during a pause, so a later start can
  // still do it.
  expect(store.getFlag('reviewSchedulerMigrated')).toBe(false);
});

// The facts are functions because the table is built before the clock is faked; times taken there
// would be real ones. The expected delays are 3 minutes by default, half a minute after pages are
// free (10.5), a minute after the end of a rest (121), and 6 hours in place of 8.
test.each<[string, () => Partial<UnfinishedTask>, number]>([
  ['a few minutes', () => ({}), 3],
  ['the time at which pages may be loaded again', () => ({ pagesFreeAt: Date.now() + 10 * MINUTE }), 10.5],
  ['the end of a rest', () => ({ rateLimitedUntil: Date.now() + 2 * HOUR }), 121],
  ['six hours at most', () => ({ pagesFreeAt: Date.now() + 8 * HOUR }), 360],
])('a large task continues automatically after %s', async (_what, facts, minutes) => {
  const task = { done: 12, wanted: 40, ...facts() };
  const {
    engine: service,
    runs,
    lines,
  } = engine({
    agents: [agent('a', { platform: 'reddit-dm' })],
    modules: { 'reddit-dm': module(() => {}, { outreach: outreach({ unfinished: () => task }) }) as never },
  });
  await service.enqueueAgentRun('a', { force: true });
  // The message rounds, so 10.5 minutes are shown as 11, while the timer below keeps to the exact
  // time.
  expect(lines()).toContain(`Batch continues in ~${Math.round(minutes)} min (12/40 drafted).`);
  await vi.advanceTimersByTimeAsync(minutes * MINUTE - 1);
  expect(runs).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(runs).toMatchObject([{ triggerType: 'manual' }, { triggerType: 'continuation' }]);
  // The batch would continue again, but the user stops it.
  service.stopRun('a');
  // Longer than the greatest possible delay of six hours, so a continuation that survived the stop
  // would have run by now.
  await vi.advanceTimersByTimeAsync(7 * HOUR);
  expect(runs).toHaveLength(2);
});
