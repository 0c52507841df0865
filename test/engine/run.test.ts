/*
 * Sends agents through the engine with a faked cycle and browser, and looks at what a run leaves
 * behind: its record, the log lines, the status messages and the reasons on the agent's card. A
 * cycle emits events or throws, and the engine turns that into an outcome. Other tests cover what
 * surrounds a cycle: the checks before the browser starts, the queue, skipped runs, stopping and
 * the right to publish. Where a test must act in the middle of a run, the cycle stays open on a
 * promise or polls shouldStop.
 */
import { expect, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import type { AgentModule, AgentModules, OnDemandWork, PageWork } from '../../src/engine/engine.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { OTHER_LANGUAGE, SendError } from '../../src/sites/sites.ts';
import { changeAgent, findAgent } from '../../src/store/store.ts';
import { agent, engine, mayLeave, module, outreach } from './setup.ts';

/**
 * The limit shows only in the code of this error. Its message does not mention one, so the engine
 * can't recognise it by the text.
 */
const dailyLimit = () => Object.assign(new Error('Nothing left'), { code: 'tarvo-ai-daily-limit' });
/**
 * Gives back a cycle that throws, because the tables are built before their tests run. The
 * parameter is unknown so that a plain text or undefined can be thrown as well.
 */
const fails = (error: unknown) => () => {
  throw error;
};

test.each<[string, (work: PageWork) => unknown, object, string[]]>([
  ['nothing', () => {}, { outcome: 'no_action', yieldScraped: null, error: null }, []],
  [
    'a post and a comment',
    ({ emit }) => {
      // Yields of one run add up: 4 + 3 = 7 scraped and 2 + 1 = 3 filtered. The three actions give
      // one post and one public action, so the research raises neither number.
      emit('yield', { scraped: 4, filtered: 2 });
      emit('yield', { scraped: 3, filtered: 1 });
      emit('action', { type: 'research', query: 'tools' });
      emit('action', { type: 'github-post', at: '' });
      emit('action', { type: 'comment', at: '' });
    },
    { outcome: 'completed', posts: 1, publicActions: 1, yieldScraped: 7, yieldFiltered: 3 },
    [],
  ],
  ['a lost login', ({ emit }) => emit('status', 'needs-login'), { outcome: 'login_required' }, []],
  [
    'a rate limit of the site',
    fails(new RateLimitError('reddit')),
    { outcome: 'rate_limited', error: null },
    ['Rate limited by reddit — pausing for 24h and reducing frequency'],
  ],
  [
    'the daily limit of the model',
    fails(dailyLimit()),
    { outcome: 'llm_limited', error: null },
    ['Tarvo AI daily limit reached. Stopping this run. The agent will check again next run.'],
  ],
  [
    'a site in another language',
    fails(new SendError('Threads is in German.', OTHER_LANGUAGE)),
    { outcome: 'no_action', error: null },
    ['Threads is in German.'],
  ],
  [
    'a failure',
    fails(new Error('Page gone')),
    { outcome: 'failed', error: 'Page gone' },
    ['Agent error: Page gone'],
  ],
  [
    'an error that is only a text',
    fails('oops'),
    { outcome: 'failed', error: 'oops' },
    ['Agent error: oops'],
  ],
  ['an error without a text', fails(undefined), { outcome: 'failed' }, ['Agent error: unknown_error']],
])('a run that ends with %s is recorded like this', async (_what, runCycle, record, said) => {
  const { engine: service, runs, lines, sent } = engine({ runCycle });
  // The promise resolves to ok even in the rows whose cycle throws. A failure is found in the
  // record and in the log, not in a rejection, so callers must not take ok for a run that worked.
  expect(await service.enqueueAgentRun('a', { force: true })).toEqual({ ok: true });
  expect(runs).toMatchObject([{ agentId: 'a', channel: 'threads', triggerType: 'manual', ...record }]);
  for (const line of said) expect(lines()).toContain(line);
  expect(sent('yield')).toEqual([]);
  // Leaves out the first message, which comes before the run is taken from the queue. The others
  // must arrive in this order: no longer queued, running, ended.
  expect(sent('agent-status').slice(1)).toMatchObject([
    { agentId: 'a', queued: false },
    { agentId: 'a', running: true },
    { agentId: 'a', running: false, stopping: false },
  ]);
  expect(service.isIdle() || service.queue().queued === 0).toBe(true);
  expect(service.isAtWork()).toBe(false);
});

test('an agent that does nothing says why, unless it has read posts anyway', async () => {
  let hasLooked = false;
  let isUseless = false;
  const { engine: service } = engine({
    runCycle({ emit, config }) {
      config.onModelCall?.();
      emit('held-back', { reason: 'Daily limit reached (2/2)' });
      // The order of the events matters. In the second run the limit comes first and 3 posts are
      // read after it, which leaves no words. In the third run the advice about the model follows
      // the first yield, and it stays although 2 more posts are read.
      if (hasLooked) emit('yield', { scraped: 3, filtered: 0 });
      if (isUseless) emit('held-back', { reason: 'Check the model.' });
      if (isUseless) emit('yield', { scraped: 2, filtered: 0 });
    },
  });
  await service.enqueueAgentRun('a', { force: true });
  expect(service.lastRun('a')?.words?.note).toBe('Daily limit reached (2/2)');
  hasLooked = true;
  await service.enqueueAgentRun('a', { force: true });
  expect(service.lastRun('a')?.words).toBeUndefined();
  isUseless = true;
  await service.enqueueAgentRun('a', { force: true });
  expect(service.lastRun('a')?.words).toEqual({ summary: 'Wrote nothing', note: 'Check the model.' });
});

test.each<[string, (work: PageWork) => unknown]>([
  ['a failure', fails(new Error('net::ERR_NAME_NOT_RESOLVED'))],
  ['posts that could not be read', ({ emit }) => emit('yield', { scraped: 0, filtered: 0 })],
  ['a login page', ({ emit }) => emit('status', 'needs-login')],
  [
    'a page that wants something from the user',
    ({ emit }) => {
      emit('yield', { scraped: 0, filtered: 0 });
      emit('strange-page', { isError: false });
    },
  ],
])('without a network, %s says nothing about the agent', async (_what, runCycle) => {
  const { engine: service, host, store } = engine({ runCycle });
  vi.mocked(host.hasNetwork).mockResolvedValue(false);
  // Repeats the run, because a single one would not show whether trouble without a network adds up
  // to a reason on the card.
  for (let run = 0; run < 7; run++) await service.enqueueAgentRun('a', { force: true });
  expect(service.lastRun('a')?.words?.note).toBe(
    'There is no internet connection. Run the agent again when it is back.',
  );
  expect(findAgent(store, 'a')).not.toHaveProperty('healthReason');
  expect(findAgent(store, 'a')?.breakReason).toBeUndefined();
  expect(findAgent(store, 'a')?.wayOut).toBeUndefined();
});

test('an agent goes on after the servers of its site were down for several runs', async () => {
  const { engine: service, store } = engine({
    runCycle({ emit }) {
      emit('yield', { scraped: 0, filtered: 0 });
      // Here the network is not the trouble: the page itself is an error. The card may name the
      // server as the reason for idling, but even seven such runs in a row must not leave a
      // healthReason.
      emit('strange-page', { isError: true });
    },
  });
  for (let run = 0; run < 7; run++) await service.enqueueAgentRun('a', { force: true });
  expect(findAgent(store, 'a')).not.toHaveProperty('healthReason');
  expect(findAgent(store, 'a')?.idleReason).toBe(
    'Threads does not work at the moment: its server answers with an error.',
  );
});

test.each([true, false])('without a network, an agent stays as it was: logged in, %s', async (loggedIn) => {
  const runCycle = ({ emit }: PageWork) => emit('status', 'needs-login');
  const { engine: service, host, browser } = engine({ agents: [agent('a', { loggedIn })], runCycle });
  vi.mocked(host.hasNetwork).mockResolvedValue(false);
  await service.enqueueAgentRun('a', { force: true });
  // The status saved last has to equal the one the agent began with, although the cycle reported a
  // lost login. Without a network a login page proves nothing, so true must not become false. The
  // slice drops the third argument, which only names the source.
  expect(browser.persistPlatformLoginStatus.mock.lastCall?.slice(0, 2)).toEqual(['threads', loggedIn]);
});

test('a run that met no network is made up for once it is back, but not for agents with fixed hours', async () => {
  const runCycle = vi.fn(fails(new Error('net::ERR_FAILED')));
  const { engine: service, host, store, runs } = engine({ runCycle });
  const automationSchedule = { type: 'recurring', frequencyMinutes: 15 } as never;
  changeAgent(store, 'b', () => ({ automationSchedule }));
  // Fetches the job by its name to run it by hand, so that the test need not wait for the engine
  // to call it.
  const goOn = service.jobs.find(({ name }) => name === 'network')?.run;
  const ran = () => runs.map(({ agentId }) => agentId).join('');
  vi.mocked(host.hasNetwork).mockResolvedValue(false);
  for (const id of ['a', 'b']) service.startAgentScheduler(id);
  for (const id of ['a', 'b']) await service.enqueueAgentRun(id);
  await service.enqueueAgentRun('c', { triggerType: 'calendar_schedule' });
  expect(service.lastRun('a')?.words?.note).toMatch('The agent goes on when it is back.');
  // The network is still away, so this call starts nothing, and the records remain those of the
  // three runs above.
  await goOn?.();
  expect(ran()).toBe('abc');
  // Only the first one had to load a page to notice it.
  expect(runCycle).toHaveBeenCalledOnce();
  vi.mocked(host.hasNetwork).mockResolvedValue(true);
  // Calls the job four times and lets the queue run empty each time, which would reveal a run that
  // is made up for twice. The records grow from abc to abcac: a and c are repeated once, while b
  // with its fixed hours is not. The run of c came from the calendar, and its scheduler was never
  // started.
  for (let minute = 0; minute < 4; minute++) {
    await goOn?.();
    await vi.waitUntil(service.isIdle);
  }
  expect(ran()).toBe('abcac');
});

test('what only the user can end stays on the card until a run works again', async () => {
  const reason = 'Threads wants new terms accepted.';
  let isBlocked = true;
  let isEarly = false;
  const {
    engine: service,
    sent,
    store,
  } = engine({
    agents: [agent('a', { postFreqHrs: 0.25 })],
    runCycle({ emit }) {
      // Ends before the page is read, so this run learns nothing about whether the site still
      // blocks the agent. Its ordinary reason must therefore leave the card alone.
      if (isEarly) return emit('held-back', { reason: 'Cooldown: 20s remaining' });
      if (isBlocked) emit('held-back', { reason, wayOut: 'site' });
      emit('yield', { scraped: 0, filtered: 0 });
      // Comes after the reason that has a wayOut and must not replace it, as the user would then
      // no longer see what to do.
      emit('held-back', { reason: 'No posts found.' });
      if (!isBlocked) emit('action', { type: 'reply', at: '' });
    },
  });
  const card = () => {
    const { idleReason, wayOut } = findAgent(store, 'a') as Agent;
    // Compares the last status message with the store each time the card is read, so that the two
    // can't drift apart unnoticed.
    expect(sent('agent-status').at(-1)).toMatchObject({ running: false, idleReason, wayOut });
    return { idleReason, wayOut };
  };
  await service.enqueueAgentRun('a', { force: true });
  expect(card()).toEqual({ idleReason: reason, wayOut: 'site' });
  // Fakes only the date and leaves the timers real, because the engine and the awaits still need
  // them. The run has no force and falls into the night, and the card must survive it unchanged.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 0, 5, 3) });
  await service.enqueueAgentRun('a');
  vi.useRealTimers();
  expect(card()).toEqual({ idleReason: reason, wayOut: 'site' });
  isEarly = true;
  await service.enqueueAgentRun('a', { force: true });
  expect(card()).toEqual({ idleReason: reason, wayOut: 'site' });
  isEarly = false;
  isBlocked = false;
  // This cycle reports that no posts were found, too, but it also publishes a reply. That proves
  // the site works again and clears both fields.
  await service.enqueueAgentRun('a', { force: true });
  expect(card()).toEqual({ idleReason: undefined, wayOut: undefined });
});

test('an agent that wrote follow-ups, but looked for nobody new, says what it wrote', async () => {
  const { engine: service } = engine({
    runCycle({ emit }) {
      emit('action', { type: 'email-followup-draft', at: '' });
      // The reason for stopping comes after the draft, yet the summary has to count what was
      // written.
      emit('held-back', { reason: '10 drafts already waiting for review' });
    },
  });
  await service.enqueueAgentRun('a', { force: true });
  expect(service.lastRun('a')?.words?.summary).toBe('Wrote 1 draft');
});

test('an agent that needs no page runs without the browser, until it asks for one', async () => {
  let needsPage = false;
  // The module receives openPage as a function, and the browser starts only when it is called. The
  // first run never calls it, which is why the log has a single launch line after two runs.
  const runWithoutBrowser = vi.fn(async ({ openPage }: OnDemandWork) => needsPage && openPage());
  const modules = { 'threads-reply': module(undefined, { runWithoutBrowser }) } as AgentModules;
  const { engine: service, browser, host, runs, lines } = engine({ modules });
  await service.enqueueAgentRun('a', { force: true });
  expect(runWithoutBrowser).toHaveBeenCalledOnce();
  expect(browser.ensureBrowserRunning).not.toHaveBeenCalled();
  expect(host.showAgentBrowser).not.toHaveBeenCalled();
  needsPage = true;
  await service.enqueueAgentRun('a', { force: true });
  expect(browser.getPaintingAgentPage).toHaveBeenCalledOnce();
  expect(host.showAgentBrowser).toHaveBeenCalledWith('a', null, { switchTab: true });
  expect(lines()).toEqual(['Launching browser...']);
  expect(runs).toMatchObject([{ outcome: 'no_action' }, { outcome: 'no_action' }]);
});

test("a failure is reported to the maker without its message and the user's folders", async () => {
  // The stack of an error begins with its message, and this message has two lines. Cutting off
  // only the first line of the stack would let the second one through, so the checks below look
  // for words from both.
  const { engine: service, host } = engine({ runCycle: fails(new Error('ada@example.com\nwrote this')) });
  await service.enqueueAgentRun('a');
  // The empty array lets a missing event fail at the expectation below, and not with a TypeError
  // while the call is taken apart.
  const [, properties] =
    vi.mocked(host.trackEvent).mock.calls.find(([name]) => name === 'agent_run_failed') ?? [];
  expect(properties).toMatchObject({ agent_id: 'a', platform: 'threads-reply', error_name: 'Error' });
  expect(properties?.error_stack_head).toMatch(/^at .* \| at /);
  expect(properties?.error_stack_head).not.toMatch(/example|wrote/);
  expect(properties?.error_stack_head).not.toContain(process.cwd());
});

test('a run in review mode writes drafts', async () => {
  const agents = [agent('a', { approvalMode: 'manual', postFreqHrs: 0.25 })];
  // The hour and the interval of 15 minutes are those at which an unforced run can be skipped for
  // the night. This one completes, so writing drafts for review does not wait for the morning.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 0, 5, 3) });
  const drafting = engine({
    agents,
    runDraftCycle: async (_id, _agent, { emit }) => {
      emit('yield', { scraped: 5, filtered: 1 });
      return { drafts: 1, atCap: true };
    },
  });
  await drafting.engine.enqueueAgentRun('a');
  vi.useRealTimers();
  expect(drafting.runs).toMatchObject([{ outcome: 'completed', draftsCreated: 1, yieldScraped: 5 }]);
  expect(drafting.sent('status')).toEqual([{ agentId: 'a', status: 'idle' }]);
});

test('if the quota of the hosted model is used up, the run ends before the browser starts', async () => {
  const {
    engine: service,
    host,
    runs,
    lines,
    browser,
  } = engine({
    agents: [agent('a', { aiProvider: 'tarvo-ai' })],
  });
  host.session.getStoredToken = () => 'token';
  const apiGet = vi.mocked(host.session.apiGet);
  // Usage equal to the cap already counts as used up: 200,000 of 200,000 ends the run, without a
  // token above it.
  apiGet.mockResolvedValueOnce({ usedToday: 200_000, dailyCap: 200_000 });
  await service.enqueueAgentRun('a');
  expect(runs).toMatchObject([{ outcome: 'llm_limited' }]);
  // The dots between the digits match any character, because the separator for thousands depends
  // on the locale of the machine.
  expect(lines()[0]).toMatch(
    /^Tarvo AI daily limit reached \(200.000\/200.000 tokens\)\. Stopping this run before/,
  );
  expect(browser.ensureBrowserRunning).not.toHaveBeenCalled();

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A quota that can't be read must not stop the agent: the browser starts as if there were tokens
  // left. The warning is muted only to keep the test output short.
  apiGet.mockRejectedValueOnce(new Error('Timeout'));
  await service.enqueueAgentRun('a');
  expect(browser.ensureBrowserRunning).toHaveBeenCalled();
});

test('without a login the agent does not run, and its automation stays on', async () => {
  const runCycle = vi.fn();
  const { engine: service, browser, runs, lines } = engine({ runCycle });
  service.startAgentScheduler('a');
  // Here the login is found missing before the cycle, which is then not called at all. The run
  // still gets a record, and the scheduler has to stay on.
  browser.missingLogin.mockResolvedValue('threads');
  await service.enqueueAgentRun('a');
  expect(runCycle).not.toHaveBeenCalled();
  expect(lines()).toContain('Not logged in to threads. Please log in inside Tarvo AI.');
  expect(runs).toMatchObject([{ outcome: 'login_required' }]);
  expect(service.live('a').schedulerOn).toBe(true);
});

test.each<[string, Partial<Agent>, string | undefined]>([
  ['an unknown kind', { platform: 'myspace' as never }, `can't run platform "myspace" — pausing this agent`],
  ['a kind without a module', { platform: 'facebook' }, "can't run Facebook Comment agents yet"],
  ['an agent deleted in the meantime', { id: 'other' }, undefined],
])('%s does not run and is not recorded', async (_what, settings, line) => {
  const { engine: service, runs, lines, sent } = engine({ agents: [agent('a', settings)] });
  expect(await service.enqueueAgentRun('a')).toEqual({ ok: true });
  expect(runs).toEqual([]);
  expect(lines()).toEqual(line ? [expect.stringContaining(line)] : []);
  // Even a run that never started must end with this message, or the page would go on showing the
  // agent as waiting.
  expect(sent('agent-status').at(-1)).toEqual({ agentId: 'a', running: false });
  // Only the unknown kind switches the automation off, so only there does a message carry
  // schedulerOn. A known kind without a module and a deleted agent get no such message.
  const isPaused = sent('agent-status').some((status) => 'schedulerOn' in (status as object));
  expect(isPaused).toBe(line?.includes('pausing') ?? false);
  expect(service.isAtWork('a')).toBe(false);
});

/** An outreach agent with this many drafts. */
function outreachModule(waiting: number, runCycle?: (work: PageWork) => unknown): AgentModule {
  // Starts at 2 and grows by 3 with each cycle. The record must show the difference, 5 - 2 = 3,
  // and not the total of the day; the next run gives 8 - 5 = 3 again.
  let today = 2;
  return module(
    (work) => {
      today += 3;
      return runCycle?.(work);
    },
    {
      outreach: outreach({ draftedToday: () => today, waitingForReview: () => waiting }),
    },
  );
}

test('an outreach agent whose drafts are not reviewed stops searching, unless the user asks for more', async () => {
  const {
    engine: service,
    runs,
    lines,
    browser,
  } = engine({
    agents: [agent('a', { platform: 'reddit-dm' })],
    modules: { 'reddit-dm': outreachModule(10) as never },
  });
  // Ten waiting drafts reach the cap of 10, so this run ends before the browser starts. The two
  // calls after it get past the cap, one by force and one by asking for a number of prospects.
  await service.enqueueAgentRun('a');
  expect(browser.ensureBrowserRunning).not.toHaveBeenCalled();
  await service.enqueueAgentRun('a', { force: true });
  await service.enqueueAgentRun('a', { prospectsOverride: 2 });
  expect(lines()).toContain(
    '10 drafts already waiting for review (cap 10). Pausing discovery until you work through them.',
  );
  expect(runs).toMatchObject([
    { outcome: 'no_action', draftsCreated: 0 },
    { outcome: 'completed', draftsCreated: 3, posts: 0 },
    { outcome: 'completed', draftsCreated: 3 },
  ]);
});

test('a stopped agent ends between two people', async () => {
  const started = Promise.withResolvers<void>();
  const { engine: service, runs } = engine({
    async runCycle({ config }) {
      started.resolve();
      // The cycle ends by noticing the request itself. If it never arrived, waitUntil would give
      // up with an error, and the run would not be recorded as cancelled.
      await vi.waitUntil(() => config.shouldStop?.());
    },
  });
  const run = service.enqueueAgentRun('a', { force: true });
  await started.promise;
  expect(service.stopRun('a')).toEqual({ wasRunning: true });
  await run;
  expect(runs).toMatchObject([{ outcome: 'cancelled' }]);
  // The request has to vanish together with the run, or it could end the agent's next run as well.
  expect(service.isStopRequested('a')).toBe(false);
});

test('a publishing run ends when the user switches to review, while a drafting one continues', async () => {
  const seen: unknown[] = [];
  const { engine: service, store } = engine({
    agents: [agent('a'), agent('b', { platform: 'reddit-dm' })],
    modules: { 'reddit-dm': module(({ config }) => seen.push(config.shouldStop?.())) as never },
    runCycle({ config, gate }) {
      const look = () => seen.push(mayLeave({ gate }), config.shouldStop?.());
      look();
      // Changes nothing but the stored agent. The running cycle must notice this by itself, since
      // no stop is called.
      changeAgent(store, 'a', () => ({ approvalMode: 'manual' }));
      look();
    },
  });
  await service.enqueueAgentRun('a', { force: true });
  await service.enqueueAgentRun('b', { force: true });
  // The first two values are from before the switch: the text may leave, and no stop is wanted.
  // The next two show both turned around. The last value comes from agent b, whose drafting cycle
  // is not told to stop.
  expect(seen).toEqual([true, false, false, true, false]);
});

// Deleting takes the agent out of the store without a stop request, and the run is recorded as
// no_action. Pausing and editing stop the scheduler, which makes the outcome cancelled. In all
// three rows shouldStop has to turn true, or the cycle would not end.
test.each<[string, (service: ReturnType<typeof engine>) => unknown, string]>([
  ['is deleted', ({ store }) => store.saveAgents([]), 'no_action'],
  ['is paused', ({ engine: { handlers } }) => handlers['stop-scheduler']?.('a', { via: 'app' }), 'cancelled'],
  ['is edited', ({ engine: { stopAgentScheduler } }) => stopAgentScheduler('a'), 'cancelled'],
])('an agent that %s publishes nothing more, and its run ends', async (_what, change, outcome) => {
  const mayPublish: unknown[] = [];
  const service = engine({
    async runCycle({ config, gate }) {
      // Fetched before the change, just like the gate of the run. Both must close afterwards,
      // although they were handed out while publishing was still allowed.
      const approved = service.engine.workFor(agent('a'));
      mayPublish.push(mayLeave({ gate }), mayLeave(approved));
      await change(service);
      mayPublish.push(mayLeave({ gate }), mayLeave(approved));
      await vi.waitUntil(() => config.shouldStop?.());
    },
  });
  await service.engine.enqueueAgentRun('a', { force: true });
  expect(mayPublish).toEqual([true, true, false, false]);
  expect(service.runs).toMatchObject([{ outcome }]);
});

test('if the user logs in while a run waits for it, the agent counts as logged in', async () => {
  const { engine: service, browser } = engine({
    runCycle({ emit }) {
      // Four statuses lead to two saved logins. The first running and the idle save nothing;
      // needs-login saves false, and the running that follows it saves true.
      for (const status of ['running', 'needs-login', 'running', 'idle'] as const) emit('status', status);
    },
  });
  await service.enqueueAgentRun('a', { force: true });
  expect(browser.persistPlatformLoginStatus.mock.calls).toEqual([
    ['threads', false, { source: 'agent-run' }],
    ['threads', true, { source: 'agent-run' }],
  ]);
});

test('a paused agent can be started again before its run has ended', async () => {
  const started = Promise.withResolvers<void>();
  const { engine: service, runs } = engine({
    async runCycle({ config }) {
      started.resolve();
      // The record exists as soon as a run begins, so the length is 1 in the first cycle and 2 in
      // the second. Only the first waits for the stop; the second would wait in vain, because the
      // stop must not carry over to it.
      if (runs.length === 1) await vi.waitUntil(() => config.shouldStop?.());
    },
  });
  const first = service.enqueueAgentRun('a', { force: true });
  await started.promise;
  service.stopAgentScheduler('a');
  await Promise.all([first, service.enqueueAgentRun('a', { force: true })]);
  expect(runs).toMatchObject([{ outcome: 'cancelled' }, { outcome: 'no_action' }]);
});

test('agents that run often are quiet at night and skip some runs, unless they have fixed hours', async () => {
  const often = { postFreqHrs: 0.25 };
  const recurring = { type: 'recurring', frequencyMinutes: 15 } as never;
  const {
    engine: service,
    lines,
    runs,
  } = engine({
    agents: [
      agent('often', often),
      agent('seldom', { postFreqHrs: 4 }),
      agent('hours', { ...often, automationSchedule: recurring }),
    ],
  });
  const skips = () => lines().filter((line) => line.includes('skipping'));
  // One minute before the quiet hours end. Three runs go ahead nevertheless: the first is forced,
  // the second has fixed hours, and the third belongs to an agent that runs only every 4 hours.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 0, 5, 6, 59) });
  await service.enqueueAgentRun('often', { force: true });
  await service.enqueueAgentRun('hours');
  await service.enqueueAgentRun('seldom');
  expect(skips()).toEqual([]);
  await service.enqueueAgentRun('often');
  // At seven the quiet hours are over, so the same agent is now skipped for the other reason, the
  // natural pause.
  vi.setSystemTime(new Date(2026, 0, 5, 7));
  await service.enqueueAgentRun('often');
  vi.useRealTimers();
  expect(skips()).toEqual([
    'Quiet hours (6:00 local) — skipping cycle.',
    'Natural pause — skipping this cycle.',
  ]);
  // Skipped runs are recorded too: five calls give five records, and the outcome alone does not
  // tell a skip from a run that found nothing to do.
  expect(runs.map(({ outcome }) => outcome)).toEqual(Array(5).fill('no_action'));
});

test('a page that has just loaded is told which agents work and which ones wait', async () => {
  const end = Promise.withResolvers<void>();
  const { engine: service, sent } = engine({ runCycle: () => end.promise });
  const runs = ['a', 'b'].map((id) => service.enqueueAgentRun(id, { force: true }));
  const before = sent('agent-status').length;
  // Repeats the present state for a page that missed the earlier messages: first the agent that
  // waits, then the one that works. The cycle of a is held open until both have been checked.
  service.tellRuns();
  expect(sent('agent-status').slice(before)).toEqual([
    { agentId: 'b', queued: true, waitingForUser: false },
    { agentId: 'a', running: true, stopping: false },
  ]);
  end.resolve();
  await Promise.all(runs);
  // Both runs are over by now, so telling the page again must not show b as working.
  service.tellRuns();
  expect(sent('agent-status').at(-1)).toMatchObject({ agentId: 'b', running: false, stopping: false });
});

test('a scheduled run that is still in its random delay ends at once when it is skipped', async () => {
  const { engine: service, browser, lines, runs } = engine();
  vi.mocked(Math.random).mockReturnValue(0.9);
  const run = service.enqueueAgentRun('a');
  // Waits for the line that announces the delay. A skip sent before it could meet the run while it
  // is still in the queue, and the delay would not be tested.
  await vi.waitUntil(() => lines().some((line) => line.startsWith('Cadence jitter')));
  await service.handlers['wake-reset']?.({ agentIds: ['a'], runNow: false }, { via: 'app' });
  await run;
  expect(runs).toMatchObject([{ outcome: 'cancelled' }]);
  expect(browser.ensureBrowserRunning).not.toHaveBeenCalled();
});

test('stopping an agent while an approved text is being published stops only that text', () => {
  const { engine: service, store } = engine();
  const mayPublish = () => mayLeave(service.workFor(store.loadAgents()[0]));
  const letGo = service.holdAgent('a');
  service.stopAgentScheduler('a');
  expect(mayPublish()).toBe(false);
  // The stop lasts only as long as this hold. Once it is let go, a new hold may publish again,
  // although nobody has started the scheduler in between.
  letGo();
  service.holdAgent('a');
  expect(mayPublish()).toBe(true);
});
