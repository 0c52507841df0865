/*
 * Checks how page loads are retried, timed out and reported, without a real browser. A fake page
 * plays back a list of outcomes, one per load, and records when each load began. Fake timers run
 * through the pauses and time limits at once, so the expected times are exact virtual
 * milliseconds. The last tests feed run results to the abort streak and count how often it asks
 * for a new view.
 */
import type { Page } from 'puppeteer-core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  NavigationAbortedError,
  navAbortStreak,
  type SafeGotoOptions,
  safeGoto,
  withCdpTimeout,
} from '../../src/browser/browser.ts';

// The fake timers also replace Date, so the start times that fakePage records follow the virtual
// clock.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const ABORTED = new Error('net::ERR_ABORTED at https://www.reddit.com/a/');

/** A page whose loads end one after another with these results: a status, an error, or never. */
function fakePage(outcomes: (number | Error | 'never')[], shows = 'https://www.reddit.com/old') {
  const loads: number[] = [];
  const started = Date.now();
  const page = {
    on() {},
    off() {},
    url: () => shows,
    goto: vi.fn(async () => {
      loads.push(Date.now() - started);
      // The load has just been recorded, so the first one takes outcome 0. A load beyond the end
      // of the list gets a response whose status is undefined.
      const outcome = outcomes[loads.length - 1];
      if (outcome === 'never') return new Promise(() => {});
      if (outcome instanceof Error) throw outcome;
      return { status: () => outcome };
    }),
    createCDPSession: async () => ({ send: async () => {}, detach: async () => {} }),
  };
  return { page: page as unknown as Page, goto: page.goto, loads };
}

/**
 * Turns the result into a plain value: the status, null when there is no response, or the error
 * itself. Both handlers are attached before the timers run, so a rejection during the fast-forward
 * is not reported as unhandled.
 */
async function load(page: Page, url = 'https://www.reddit.com/a/', options: SafeGotoOptions = {}) {
  const result = safeGoto(page, url, options, 'reddit').then(
    (response) => response?.status() ?? null,
    (error: Error) => error,
  );
  await vi.runAllTimersAsync();
  return result;
}

// A leading www, trailing slashes and extra parameters on the shown address make no difference.
// Wanting /a/?q=1 while /a?q=1&x=2 is shown counts as arrived, but wanting q=2 does not. Another
// subdomain or a deeper path is a different page.
test.each([
  ['https://www.reddit.com/a/?q=1', 'https://reddit.com/a?q=1&x=2', true],
  ['https://reddit.com/a', 'https://www.reddit.com/a///', true],
  ['https://www.reddit.com/a/?q=2', 'https://reddit.com/a?q=1&x=2', false],
  ['https://www.reddit.com/a', 'https://old.reddit.com/a', false],
  ['https://www.reddit.com/a', 'https://www.reddit.com/a/b', false],
  ['https://www.reddit.com/a', 'about:blank', false],
])('an aborted load of %s on a page that shows %s counts as arrived: %s', async (url, shows, arrived) => {
  const { page } = fakePage([ABORTED, 200], shows);
  const onAbortRecovery = vi.fn();
  // An arrival yields null, because the aborted load left no response to return. Otherwise the
  // second outcome, 200, is used, and the recovery is reported as attempt 2.
  expect(await load(page, url, { onAbortRecovery })).toBe(arrived ? null : 200);
  const recovery = arrived ? { mode: 'arrived', attempt: 1 } : { mode: 'retried', attempt: 2 };
  expect(onAbortRecovery.mock.calls).toEqual([[{ url, ...recovery }]]);
});

test('a page that cannot be left is tried three times, with longer and longer pauses', async () => {
  const { page, loads } = fakePage([ABORTED, ABORTED, ABORTED]);
  const error = (await load(page)) as NavigationAbortedError;
  // The pauses are 750 ms and then 1500 ms, so the third load starts at 750 + 1500 = 2250.
  expect(loads).toEqual([0, 750, 2250]);
  expect(error).toBeInstanceOf(NavigationAbortedError);
  expect(error).toMatchObject({ platform: 'reddit', attempts: 3, cause: ABORTED });
  expect(error.message).toBe(
    'Reddit cancelled this page load 3 times in a row (https://www.reddit.com/a/). The page did not let the browser leave. The agent will try again on its next cycle, and the app rebuilds the browser if this keeps happening.',
  );
});

test.each([
  ['twitter', 'X'],
  ['google-local', 'Google'],
])('the error for a page of %s names %s', (platform, name) => {
  const { message } = new NavigationAbortedError(platform, 'https://site.example/', 3, undefined);
  expect(message).toMatch(`${name} cancelled this page load`);
});

test('a page that hangs is loaded once more, and used as it is if part of it has loaded', async () => {
  const hung = Object.assign(new Error('Navigation timeout of 30000 ms exceeded'), { name: 'TimeoutError' });
  expect(await load(fakePage([hung, 200]).page)).toBe(200);
  expect(await load(fakePage([hung, hung, hung]).page)).toBe(hung);
  const url = 'https://www.reddit.com/a/';
  // The page already showed this address before.
  expect(await load(fakePage([hung, 200], url).page, url)).toBe(200);
  const { page, goto } = fakePage([hung], url);
  const answered = {
    status: () => 200,
    request: () => ({ isNavigationRequest: () => true }),
    frame: () => 0,
  };
  // Now a navigation response for the main frame is heard as soon as a listener is added; frame
  // and mainFrame match because both return 0. That shows the new document has begun to arrive, so
  // the hung load ends with null and no second goto.
  Object.assign(page, {
    mainFrame: () => 0,
    on: (_: string, hear: (answer: object) => void) => hear(answered),
  });
  expect(await load(page, url)).toBe(null);
  expect(goto).toHaveBeenCalledOnce();
});

test('a first load that takes all the time is not followed by a second', async () => {
  const { page, goto } = fakePage([]);
  // The load fails after 46 virtual seconds. Even with a limit of 280 seconds from the caller, no
  // further attempt follows.
  goto.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 46_000));
    throw ABORTED;
  });
  expect(await load(page, undefined, { timeout: 280_000 })).toMatchObject({ attempts: 1 });
});

test.each([
  ['a rate limit on the second load', [ABORTED, 429], 'Rate limited by reddit'],
  ['a network error', [new Error('net::ERR_CONNECTION_RESET')], 'net::ERR_CONNECTION_RESET'],
  ['no answer at all', ['never' as const], 'CDP timeout: page load (42000ms)'],
])('%s is passed on to the caller', async (_what, outcomes, message) => {
  const onStall = vi.fn();
  const { page, loads } = fakePage(outcomes);
  expect(await load(page, undefined, { onStall })).toMatchObject({ message });
  // The number of loads equals the number of outcomes, so none of these failures leads to another
  // attempt. The stall callback fires only for the load that never answers.
  expect(loads).toHaveLength(outcomes.length);
  expect(onStall.mock.calls).toEqual(outcomes[0] === 'never' ? [['page load']] : []);
});

test('an operation that fails after its time limit has no effect', async () => {
  // Rejects at 200 ms, after the limit of 100 ms has already settled the result. Vitest fails a
  // run on unhandled rejections, so this late error must be absorbed.
  const late = () => new Promise((_resolve, reject) => setTimeout(() => reject(new Error('late')), 200));
  const result = expect(withCdpTimeout(late, 100, 'look')).rejects.toThrow('CDP timeout: look (100ms)');
  await vi.runAllTimersAsync();
  await result;
});

// Two aborts cause a rebuild. A run without the browser leaves the count as it is, while a success
// or a different error resets it. Four aborts give two rebuilds, because counting starts again
// after the first.
test.each([
  ['abort, a run without browser, abort', ['abort', 'idle', 'abort'], 1],
  ['abort, success, abort', ['abort', 'fine', 'abort'], 0],
  ['abort, another error, abort', ['abort', 'other', 'abort'], 0],
  ['four aborts', ['abort', 'abort', 'abort', 'abort'], 2],
])('%s: the view is replaced as often as expected', async (_what, runs, rebuilds) => {
  const recycle = vi.fn(async () => {});
  const log = vi.fn();
  const streak = navAbortStreak.create({ recycle, log });
  const errors = {
    abort: new NavigationAbortedError('twitter', 'https://x.com/', 3, undefined),
    other: new Error('boom'),
  } as Record<string, Error>;
  // The names fine and idle have no entry in errors, so record receives undefined, meaning a run
  // without an error. Each call is awaited to keep the runs in order.
  for (const run of runs) await streak.record(errors[run], { usedBrowser: run !== 'idle' });
  expect(recycle).toHaveBeenCalledTimes(rebuilds);
  expect(log).toHaveBeenCalledTimes(rebuilds);
});

test('a failed replacement of the view is reported', async () => {
  const log = vi.fn();
  const recycle = async () => Promise.reject(new Error('no browser'));
  const streak = navAbortStreak.create({ recycle, log, threshold: 1 });
  // With a threshold of 1 the first abort already triggers a rebuild. Its failure makes record
  // resolve to false instead of rejecting, and the log holds the announcement followed by the
  // error.
  expect(await streak.record(new NavigationAbortedError('x', 'u', 3, null), { usedBrowser: true })).toBe(
    false,
  );
  expect(log.mock.calls).toEqual([
    [
      'warn',
      'The agent browser cancelled page loads on 1 runs in a row. Rebuilding it (your logins are kept).',
    ],
    ['error', 'Could not rebuild the agent browser: no browser'],
  ]);
});
