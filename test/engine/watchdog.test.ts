import type { Page } from 'puppeteer-core';
import { beforeEach, expect, test, vi } from 'vitest';
import { rest } from '../../src/agents/common/common.ts';
import { NavigationAbortedError } from '../../src/browser/browser.ts';
import type { PageWork } from '../../src/engine/engine.ts';
import { MINUTE } from '../../src/shared/shared.ts';
import { engine } from './setup.ts';

// The watchdog's clock moves only with `pass`, and during the pauses of an agent that `isResting`. All other
// timers are real.
let isResting = false;
vi.mock('node:timers/promises', async (load) => {
  const real = await load<typeof import('node:timers/promises')>();
  const setTimeout = (ms: number) => (isResting ? vi.advanceTimersByTimeAsync(ms) : real.setTimeout(ms));
  return { ...real, setTimeout };
});
beforeEach(() => {
  isResting = false;
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] });
  return () => vi.useRealTimers();
});
const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * MINUTE);

/** Works until its page is closed, like a run that waits for a dead browser. */
function endless(report?: (work: PageWork) => void) {
  const gone = Promise.withResolvers<never>();
  const started = Promise.withResolvers<void>();
  gone.promise.catch(() => {});
  return {
    async runCycle(work: PageWork) {
      started.resolve();
      const noise = report && setInterval(report, MINUTE, work);
      await gone.promise.finally(() => clearInterval(noise));
    },
    started: started.promise,
    letGo: (error = new Error('Target closed')) => gone.reject(error),
  };
}

test.each<[string, Parameters<typeof endless>[0], number, string]>([
  ['is silent', undefined, 4, 'stopped responding'],
  ['only complains about a slow browser', ({ config }) => config.onStall?.('click'), 4, 'stopped responding'],
  [
    'never finishes',
    ({ emit }) => emit('yield', { scraped: 1, filtered: 0 }),
    15,
    'exceeded its 15-minute budget',
  ],
])('a run that %s loses the browser in time, and the queue continues', async (_what, report, limit, what) => {
  const run = endless(report);
  const {
    engine: service,
    browser,
    lines,
    runs,
    host,
  } = engine({
    runCycle: (work) => (work.agentId === 'a' ? run.runCycle(work) : undefined),
  });
  browser.recycleView.mockImplementation(async () => run.letGo());
  const hung = service.enqueueAgentRun('a', { force: true });
  const next = service.enqueueAgentRun('b');
  await run.started;
  await pass(limit);
  expect(browser.recycleView).not.toHaveBeenCalled();
  await pass(0.25);

  expect(await hung).toEqual({ ok: true });
  expect(await next).toEqual({ ok: true });
  expect(lines()).toContain(`Run ${what} — reclaiming the browser and moving on.`);
  expect(browser.recycleView).toHaveBeenCalledOnce();
  expect(host.trackEvent).toHaveBeenCalledWith(
    'agent_run_killed',
    expect.objectContaining({ agent_id: 'a' }),
  );
  expect(service.isAtWork('a')).toBe(false);
  expect(runs).toMatchObject([
    { agentId: 'a', outcome: 'watchdog_killed', error: 'Target closed' },
    { agentId: 'b', outcome: 'no_action' },
  ]);
});

test('a run is not ended while its agent pauses for seven minutes', async () => {
  const {
    engine: service,
    browser,
    runs,
  } = engine({
    async runCycle(work) {
      isResting = true;
      await rest(work, 7 * MINUTE);
      isResting = false;
    },
  });
  await service.enqueueAgentRun('a', { force: true });
  expect(runs).toMatchObject([{ outcome: 'no_action' }]);
  expect(browser.recycleView).not.toHaveBeenCalled();
});

test('a run is not ended while its slow model gives one answer after the other', async () => {
  const run = endless(({ config }) => config.onModelCall?.());
  const { engine: service, browser } = engine({ runCycle: run.runCycle });
  const done = service.enqueueAgentRun('a', { force: true });
  await run.started;
  await pass(7);
  expect(browser.recycleView).not.toHaveBeenCalled();
  run.letGo();
  await done;
});

test('a long run counts as running until its end', async () => {
  const run = endless(({ emit }) => emit('yield', { scraped: 1, filtered: 0 }));
  const { engine: service, runs } = engine({ runCycle: run.runCycle });
  const done = service.enqueueAgentRun('a', { force: true });
  await run.started;
  await pass(12);
  expect(service.stopRun('a')).toEqual({ wasRunning: true });
  run.letGo();
  await done;
  expect(runs).toMatchObject([{ outcome: 'cancelled' }]);
  expect(service.stopRun('a')).toEqual({ wasRunning: false });
});

test('an error that a run reports because it lost its page does not cause another new page', async () => {
  const cycles = [endless(), endless()];
  const { engine: service, browser } = engine({ runCycle: (work) => cycles[0].runCycle(work) });
  browser.recycleView.mockImplementation(async () =>
    cycles.shift()?.letGo(new NavigationAbortedError('threads', 'https://www.threads.net/', 3, undefined)),
  );
  for (const agentId of ['a', 'b']) {
    const hung = service.enqueueAgentRun(agentId, { force: true });
    await cycles[0].started;
    await pass(5);
    await hung;
  }
  expect(browser.recycleView.mock.calls).toEqual([['stalled'], ['stalled']]);
});

test('a run that ends late does not disturb the next one of its agent', async () => {
  const [first, second] = [endless(), endless()];
  const cycles = [first, second];
  const { engine: service, sent, runs } = engine({ runCycle: (work) => cycles.shift()?.runCycle(work) });
  const given = service.enqueueAgentRun('a', { force: true });
  await first.started;
  await pass(5);
  await given;
  expect(service.lastRun('a')).toMatchObject({ killed: true });

  const next = service.enqueueAgentRun('a', { force: true });
  await second.started;
  service.stopRun('a');
  first.letGo();
  await vi.waitUntil(() => runs[0].outcome);
  expect(runs[0].outcome).toBe('watchdog_killed');
  expect(service.isAtWork('a')).toBe(true);
  expect(service.isStopRequested('a')).toBe(true);
  expect(service.activeRun('a')?.runId).toBe(runs[1].runId);
  expect(service.lastRun('a')).toMatchObject({ killed: true });
  expect(sent('agent-status').at(-1)).toEqual({ agentId: 'a', running: true, stopping: true });

  second.letGo();
  await next;
  expect(runs[1].outcome).toBe('cancelled');
  expect(service.isAtWork('a')).toBe(false);
});

test('a run that was given up before it got its page does not touch the new one', async () => {
  const page = Promise.withResolvers<Page>();
  const runCycle = vi.fn();
  const { engine: service, browser } = engine({ runCycle });
  browser.getPaintingAgentPage.mockReturnValueOnce(page.promise);
  const done = service.enqueueAgentRun('a', { force: true });
  await vi.waitUntil(() => browser.getPaintingAgentPage.mock.calls.length);
  browser.recycleView.mockImplementation(async () => page.resolve({} as Page));
  await pass(5);
  await done;
  expect(runCycle).not.toHaveBeenCalled();
});

test('a reservation of an agent that was never released expires', async () => {
  const { engine: service } = engine();
  const letGo = service.holdAgent('a');
  await pass(9);
  expect(await service.enqueueAgentRun('a')).toMatchObject({ reason: 'running' });
  await pass(2);
  expect(await service.enqueueAgentRun('a', { force: true })).toEqual({ ok: true });
  service.holdAgent('a');
  letGo();
  expect(service.isAtWork('a')).toBe(true);
});

test('a clock that is changed kills no run and releases no agent', async () => {
  const run = endless();
  const { engine: service, browser } = engine({ runCycle: run.runCycle });
  const done = service.enqueueAgentRun('a', { force: true });
  await run.started;
  const now = Date.now();
  vi.spyOn(Date, 'now').mockReturnValue(now + 60 * MINUTE);
  await pass(1);
  expect(service.isAtWork('a')).toBe(true);
  run.letGo();
  await done;
  expect(browser.recycleView).not.toHaveBeenCalled();
});

test('after a sleep the agents can run again', async () => {
  const run = endless();
  const cycles = [run];
  const { engine: service, runs } = engine({ runCycle: (work) => cycles.shift()?.runCycle(work) });
  const asleep = service.enqueueAgentRun('a');
  await run.started;
  service.releaseRuns();
  expect(service.isAtWork()).toBe(false);

  const awake = service.enqueueAgentRun('a');
  run.letGo();
  await asleep;
  await awake;
  expect(runs.map(({ agentId }) => agentId)).toEqual(['a', 'a']);
});
