/*
 * Checks the queue through which runs, single jobs and the user take turns on one browser. Most
 * tests hold the queue with a `task` that they end themselves, line up further work behind it, and
 * then look at the order, the results and the events that were sent. Work that waits must be
 * queued before the holding task ends, or there would be nothing to put in order. Other tests set
 * very short limits, to see that jobs and user sessions which do not end make room for the next in
 * line.
 */
import { expect, test, vi } from 'vitest';
import { engine } from './setup.ts';

/** A task that continues until the test ends it. */
function task() {
  // Each call of `run` returns the same promise. Once the task has ended, a later run with it is
  // therefore over at once.
  const { promise, resolve } = Promise.withResolvers<{ ok: true }>();
  return { run: () => promise, end: () => resolve({ ok: true }) };
}

test('one item at a time: forced runs first, the latest of them before the others', async () => {
  const order: string[] = [];
  const { engine: service, sent } = engine({ runCycle: ({ agentId }) => void order.push(agentId) });
  const first = task();
  // The job starts and holds the queue while the others line up. Runs b and c are forced, and each
  // goes to the front, so c passes b and both pass a: the order is c, b, a.
  const done = [
    service.enqueueBrowserJob('publish', first.run),
    service.enqueueAgentRun('a', { triggerType: 'continuation' }),
    service.enqueueAgentRun('b', { force: true }),
    service.enqueueAgentRun('c', { force: true }),
  ];
  expect(service.queue()).toEqual({ running: true, queued: 3 });
  expect(service.isIdle()).toBe(false);
  expect(order).toEqual([]);

  first.end();
  expect(await Promise.all(done)).toEqual([{ ok: true }, { ok: true }, { ok: true }, { ok: true }]);
  expect(order).toEqual(['c', 'b', 'a']);
  expect(sent('agent-status')).toContainEqual({ agentId: 'a', queued: true, waitingForUser: false });
  // The results may arrive a moment before the queue has finished its own work, hence the wait.
  await vi.waitFor(() => expect(service.isIdle()).toBe(true));
});

test('an agent never runs twice at once, nor is it queued twice, and waiting runs keep their options', async () => {
  const seen: unknown[] = [];
  const first = task();
  const {
    engine: service,
    lines,
    runs,
  } = engine({
    runCycle: ({ agentId }) => (agentId === 'a' ? first.run() : seen.push(agentId)),
  });
  // Not awaited, as this run lasts until `first` ends. The agent counts as at work as soon as the
  // call returns.
  const running = service.enqueueAgentRun('a', { force: true });
  expect(service.isAtWork('a')).toBe(true);
  expect(await service.enqueueAgentRun('a')).toEqual({ ok: false, deferred: true, reason: 'running' });

  const waiting = service.enqueueAgentRun('b', { triggerType: 'continuation' });
  // Being forced does not change the run that already waits. It keeps its place and its options,
  // which is why the last line expects `continuation` for it and not `manual`.
  expect(await service.enqueueAgentRun('b', { force: true })).toEqual({
    ok: false,
    deferred: true,
    reason: 'queued',
  });
  expect(lines()).toContain('Already running — skipping enqueue.');
  expect(lines()).toContain('Already queued — skipping duplicate.');
  first.end();
  await Promise.all([running, waiting]);
  expect(runs.map(({ triggerType }) => triggerType)).toEqual(['manual', 'continuation']);
});

test('a stopped agent loses its place in the queue, but not its other jobs', async () => {
  const first = task();
  const { engine: service, runs, sent } = engine();
  const held = service.enqueueBrowserJob('x', first.run);
  const run = service.enqueueAgentRun('a');
  const job = service.enqueueBrowserJob('a', async () => ({ ok: true, posted: 1 }));
  expect(service.stopRun('a')).toEqual({ wasRunning: false });
  // The run had not begun, so no request to stop may remain that could end a later run of the
  // agent.
  expect(service.isStopRequested('a')).toBe(false);
  // The promise of a removed run is settled with nothing. If it stayed open, whoever awaits the
  // run would hang.
  expect(await run).toBeUndefined();
  expect(sent('agent-status').at(-1)).toEqual({ agentId: 'a', queued: false });
  first.end();
  await held;
  expect(await job).toEqual({ ok: true, posted: 1 });
  expect(runs).toEqual([]);
});

test.each([
  ['rejects', async () => Promise.reject(new Error('no page')), 'no page'],
  ['rejects without an error', async () => Promise.reject(undefined), 'job error'],
  [
    'fails at once',
    () => {
      // Thrown before there is a promise, so catching rejections alone would not be enough.
      throw new Error('broken');
    },
    'broken',
  ],
  ['never ends', () => new Promise<never>(() => {}), 'Browser job timed out.'],
])('a job that %s does not block the next one', async (_what, job, error) => {
  const { engine: service, browser } = engine({ limits: { jobMs: 20 } });
  const failed = service.enqueueBrowserJob('publish', job);
  const next = service.enqueueBrowserJob('publish', async () => {
    // After a timeout, the old job may still be typing, so the next job needs a new page.
    return { ok: true, pagesReplaced: browser.recycleView.mock.calls.length };
  });
  // A failure becomes a result and does not reject. Of the four jobs only the one that ran out of
  // time costs a page: 1 replacement for it, 0 for the rest.
  expect(await failed).toEqual({ ok: false, error });
  expect(await next).toEqual({ ok: true, pagesReplaced: error.includes('timed out') ? 1 : 0 });
});

test('a job without a time limit can take as long as it needs', async () => {
  const { engine: service, browser } = engine();
  const job = () => new Promise<{ ok: true }>((resolve) => setTimeout(resolve, 20, { ok: true }));
  // Node turns a delay that is too large for a timer into 1 ms. If `Infinity` were handed to
  // `setTimeout`, this job of 20 ms would be given up almost at once.
  expect(await service.enqueueBrowserJob('dm-send', job, { capMs: Infinity })).toEqual({ ok: true });
  expect(browser.recycleView).not.toHaveBeenCalled();
});

test('a job that was given up before it got its page does not get that of the next job', async () => {
  const { engine: service, browser } = engine({ limits: { jobMs: 10 } });
  const next = task();
  const late = next.run();
  const asked = Promise.withResolvers<unknown>();
  // This job waits for `late` and is given up after 10 ms. The second job then ends that wait, so
  // the old job asks for a page while the new one is at work, and has to be refused.
  void service.enqueueBrowserJob('publish', async ({ getAgentPage }) => {
    await late;
    asked.resolve(getAgentPage());
    return {};
  });
  const done = service.enqueueBrowserJob('publish', async ({ getPaintingAgentPage }) => {
    next.end();
    await expect(asked.promise).rejects.toThrow('The browser went on with other work.');
    return { page: await getPaintingAgentPage() };
  });
  expect(await done).toEqual({ page: expect.anything() });
  // The old request was stopped before it reached the browser. The second job does not count here,
  // as it asks for the painting page.
  expect(browser.getAgentPage).not.toHaveBeenCalled();
});

test('the queue continues if the browser cannot give a new page', async () => {
  const { engine: service, browser } = engine({ limits: { jobMs: 10 } });
  // Replacing the page after a timeout fails here, and that error must not stop the queue from
  // taking the next job.
  browser.recycleView.mockRejectedValue(new Error('Browser has disconnected'));
  void service.enqueueBrowserJob('publish', () => new Promise<never>(() => {}));
  expect(await service.enqueueBrowserJob('publish', async () => ({ ok: true }))).toEqual({ ok: true });
});

test('while automation is paused, only the one job that needs the pause is queued', async () => {
  const { engine: service, lines } = engine({ isPaused: () => true });
  const refused = { ok: false, deferred: true, reason: 'session_automation_paused' };
  const job = async () => ({ ok: true });
  expect(await service.enqueueAgentRun('a', { force: true })).toEqual(refused);
  expect(await service.enqueueBrowserJob('a', job)).toEqual(refused);
  // The pause is judged by the id of the job, as the same function was refused one line earlier.
  expect(await service.enqueueBrowserJob('x-relationship-once', job)).toEqual({ ok: true });
  expect(lines()).toEqual([]);

  // The user still gets the page during a pause, and nobody has to end the session: it is over by
  // itself soon after.
  const session = service.beginUserBrowserSession({ label: 'Log in to Reddit' });
  await session.ready;
  await vi.waitFor(() => expect(session.done).toBe(true));
});

test('runs wait for a user who is using the page, and the user waits for the run before', async () => {
  const first = task();
  const { engine: service, sent, runs } = engine({ runCycle: first.run });
  const before = service.enqueueAgentRun('a');
  const session = service.beginUserBrowserSession({ agentId: 'b', label: 'Trial run' });
  let ready = false;
  void session.ready.then(() => {
    ready = true;
  });
  // Queued behind the session, even though the session belongs to the same agent. The event tells
  // the interface that the run waits for the user and not for other work.
  const after = service.enqueueAgentRun('b');
  expect(sent('agent-status')).toContainEqual({ agentId: 'b', queued: true, waitingForUser: true });
  expect(sent('user-browser-session').at(-1)).toEqual({
    active: true,
    agentId: 'b',
    label: 'Trial run',
    waiting: 1,
  });
  expect(ready).toBe(false);

  first.end();
  await before;
  await session.ready;
  expect(runs).toHaveLength(1);
  // Releasing ends the session and lets the run of agent b start. The second call finds no session
  // left and says so.
  expect(service.handlers['release-user-browser']?.(undefined, { via: 'app' })).toEqual({ ok: true });
  expect(service.handlers['release-user-browser']?.(undefined, { via: 'app' })).toEqual({ ok: false });
  await after;
  expect(runs).toHaveLength(2);
  expect(sent('user-browser-session').at(-1)).toEqual({ active: false, waiting: 0 });
});

test('a second user session replaces the first, and one that ended before its turn delays nobody', async () => {
  const first = task();
  const { engine: service } = engine();
  void service.enqueueBrowserJob('publish', first.run);
  const left = service.beginUserBrowserSession({});
  const stays = service.beginUserBrowserSession({});
  // The replaced session becomes ready too, so its caller does not wait forever, but `done` tells
  // that caller that the page is not theirs.
  await left.ready;
  expect(left.done).toBe(true);
  // An old session cannot end the one that replaced it; the call returns false and `stays` keeps
  // its turn.
  expect(service.endUserBrowserSession('login-settled', left)).toBe(false);
  first.end();
  await stays.ready;
  expect(stays.done).toBe(false);
  expect(service.endUserBrowserSession('login-settled', stays)).toBe(true);
  expect(await service.enqueueAgentRun('a')).toEqual({ ok: true });
});

test('a user session that is not ended expires after a while, and the page does not change', async () => {
  const { engine: service, browser, sent } = engine({ limits: { userSessionMs: 20 } });
  const session = service.beginUserBrowserSession({});
  // Nobody ends the session, so this can only resolve after the limit of 20 ms has passed.
  expect(await service.enqueueAgentRun('a')).toEqual({ ok: true });
  expect(session.done).toBe(true);
  expect(sent('user-browser-session')).toContainEqual({ active: false, waiting: 0 });
  expect(browser.recycleView).not.toHaveBeenCalled();
});

test("runs wait while the user types on the agents' page, and for a while afterwards", async () => {
  const { engine: service, sent } = engine({ limits: { writingMs: 20 } });
  service.noteWriting();
  service.noteWriting();
  const run = service.enqueueAgentRun('a');
  // Writing twice opens one session, so the first event appears once. The second event comes from
  // the run that joined the queue.
  expect(sent('user-browser-session')).toEqual([
    { active: true, agentId: '', label: 'Using the browser', waiting: 0 },
    { active: true, agentId: '', label: 'Using the browser', waiting: 1 },
  ]);
  expect(await run).toEqual({ ok: true });

  const login = service.beginUserBrowserSession({ label: 'Log in to Reddit' });
  service.noteWriting();
  // Twice the time after which writing expires. If writing during a login had its own clock, the
  // login would be over by now.
  await new Promise((resolve) => setTimeout(resolve, 40));
  expect(login.done, 'what is written belongs to the login').toBe(false);
  service.endUserBrowserSession('login-settled', login);
});

test('a user who types between two jobs of the queue keeps the page', async () => {
  const first = task();
  let isUsed: unknown;
  const { engine: service, sent } = engine({
    limits: { writingMs: 200 },
    runCycle: () => {
      // Keeps the last event as it was when the run began. An active session here would mean that
      // the run took the page from a user who was still typing.
      isUsed = sent('user-browser-session').at(-1);
    },
  });
  void service.enqueueBrowserJob('publish', first.run);
  const waiting = service.enqueueAgentRun('a');
  service.noteWriting();
  first.end();
  await waiting;
  expect(isUsed).toEqual({ active: false, waiting: 0 });
});
