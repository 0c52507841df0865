/*
 * Calls the request handlers for agents and settings directly, as the application window would,
 * and checks both their answers and what they leave in the store. Each test has its own temporary
 * store and an idle engine, of which it replaces just the functions it wants to watch or to make
 * fail. Stored agents go in first, then a request is asked, then the answer, the store and the
 * recorded events are compared. The tests of deletion and sleep also run the code that cleans up
 * after an agent and that reports missed runs.
 */
import { writeFileSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, Channel, Handlers, PayloadOf } from '../../src/shared/shared.ts';
import { agentRequests } from '../../src/shell/agents.ts';
import { type Automation, createLiveAgents } from '../../src/shell/automation.ts';
import { createForgetting } from '../../src/shell/forgetting.ts';
import { settingsRequests } from '../../src/shell/settings.ts';
import { afterSleep } from '../../src/shell/sleep.ts';
import { findAgent, type Host } from '../../src/store/store.ts';
import { idleEngine, testHost } from './host.ts';

/**
 * A channel without a handler gives undefined instead of an error, so a missing handler shows up
 * in the comparison of the answer.
 */
const ask = <C extends Channel>(handlers: Handlers, channel: C, payload?: PayloadOf<C>) =>
  handlers[channel]?.(payload as PayloadOf<C>, { via: 'app' });

const agent = (id: string, more = {}) => ({ id, platform: 'linkedin-post', ...more }) as Agent;

/**
 * The live agents are built from the same store and engine as the handlers, so both see the same
 * data. `Rest` takes the remaining parameters from `agentRequests` itself and follows when its
 * signature changes.
 */
const requestsOf = (host: Host, engine: Automation, ...more: Rest) =>
  agentRequests(host, engine, createLiveAgents(host.store, engine), ...more);
type Rest =
  Parameters<typeof agentRequests> extends [unknown, unknown, unknown, ...infer More] ? More : never;

test('the agent list shows the current schedule, not the stored one', async () => {
  const { host, store } = testHost();
  store.saveAgents([agent('a', { schedulerOn: true, nextRunAt: 5 }), agent('b')]);
  // The engine contradicts the store on purpose. For 'a' the stored time 5 must give way to null,
  // and 'b' has a next run at 9 although nothing about it is stored.
  const live = (id: string) => (id === 'b' ? { schedulerOn: true, nextRunAt: 9 } : idleEngine.live(id));
  const handlers = requestsOf(host, { ...idleEngine, live }, { paused: false }, () => {});
  expect(await ask(handlers, 'get-agents')).toMatchObject([
    { id: 'a', schedulerOn: false, nextRunAt: null, state: { log: [] } },
    { id: 'b', schedulerOn: true, nextRunAt: 9 },
  ]);
});

test('only what cards show is sent, and a state is read again only when its file changes', async () => {
  const { host, store } = testHost();
  store.saveAgents([agent('a')]);
  const state = {
    date: '2026-01-01',
    log: [{ type: 'reply' }],
    redditReplyCount: 2,
    repliedPostIds: { x: '' },
  };
  const loadAgentState = vi.fn(() => state as never);
  const handlers = requestsOf(host, { ...idleEngine, loadAgentState }, { paused: false }, () => {});
  // The log is emptied rather than removed, so the page can still rely on a list, while
  // `repliedPostIds` is left out completely.
  const ofCard = { date: '2026-01-01', log: [], redditReplyCount: 2 };
  for (let look = 0; look < 2; look++) {
    const [{ state: seen }] = (await ask(handlers, 'get-agents')) ?? [];
    expect(seen).toEqual(ofCard);
  }
  expect(loadAgentState).toHaveBeenCalledOnce();
  // The replaced loader ignores the content of this file. Writing it only makes the file differ
  // from the one seen before, which must cause the second load.
  writeFileSync(store.getStateFile('a', 'linkedin-post'), '{}');
  await ask(handlers, 'get-agents');
  expect(loadAgentState).toHaveBeenCalledTimes(2);
});

test('an id that would lead out of the data folder reads no file', async () => {
  const loadAgentState = vi.fn(idleEngine.loadAgentState);
  const handlers = requestsOf(
    testHost().host,
    { ...idleEngine, loadAgentState },
    { paused: false },
    () => {},
  );
  // The answer is an empty state rather than an error, and the loader is not even called with such
  // an id.
  expect(await ask(handlers, 'get-agent-state', '../../secret')).toMatchObject({ log: [] });
  expect(loadAgentState).not.toHaveBeenCalled();
  await ask(handlers, 'get-agent-state', 'agent-1');
  // No agent is stored here, so the platform of 'agent-1' is unknown and 'twitter' is used in its
  // place.
  expect(loadAgentState).toHaveBeenCalledWith({ id: 'agent-1', platform: 'twitter' });
});

test('a copy writes drafts for review and has no schedule, and several copies get different names', async () => {
  const { host, store, events } = testHost();
  const original = agent('a', {
    personaName: 'Ada',
    approvalMode: 'auto',
    schedulerOn: true,
    nextRunAt: 5,
    apiKey: 'k',
    automationSchedule: { id: 'recurring-a' },
    healthPausedAt: 3,
    healthReason: 'No posts.',
    zeroYieldStreak: 6,
    pausedAt: 7,
    rateLimitedUntil: 9,
    postFreqHrs: 8,
    preRateLimitFreqHrs: 4,
    preRateLimitFreqMinutes: 240,
  });
  store.saveAgents([original]);
  const handlers = requestsOf(host, idleEngine, { paused: false }, () => {});
  // With the clock fixed at 1000, both copies would be called 'agent-1000'. The second has to find
  // that id taken and moves on to 'agent-1001'.
  vi.spyOn(Date, 'now').mockReturnValue(1000);
  await ask(handlers, 'duplicate-agent', 'a');
  const answer = await ask(handlers, 'duplicate-agent', 'a');
  expect(answer).toMatchObject({ ok: true, agentId: 'agent-1001' });
  // The original must come out unchanged. The copy keeps settings such as `apiKey`, but loses what
  // describes the past of the original: pauses, health and schedule. Its `postFreqHrs` is 4, the
  // value from before the rate limit, and not the slowed 8.
  expect(store.loadAgents()).toMatchObject([
    original,
    {
      id: 'agent-1000',
      personaName: 'Ada (copy)',
      approvalMode: 'manual',
      schedulerOn: false,
      nextRunAt: null,
      automationSchedule: null,
      healthPausedAt: null,
      healthReason: null,
      zeroYieldStreak: 0,
      pausedAt: null,
      automationRevision: 1000,
      apiKey: 'k',
      postFreqHrs: 4,
    },
    { id: 'agent-1001' },
  ]);
  // Once the old frequency is restored, the remembered value has no more use and must not stay in
  // the copy.
  expect(store.loadAgents()[1]).not.toHaveProperty('preRateLimitFreqHrs');
  expect(events[0]).toEqual(['calendar-updated', { agentsChanged: true }]);
  expect(await ask(handlers, 'duplicate-agent', 'none')).toEqual({ ok: false, error: 'Agent not found' });
});

test('every service with data of a deleted agent is told, even if another one fails', async () => {
  const { host, store } = testHost();
  store.saveAgents([agent('a'), agent('b')]);
  const stopAgentScheduler = vi.fn();
  // This keeper comes first in the list, so an error that escaped from it would keep the second
  // one from being told.
  const broken = vi.fn(() => {
    throw new Error('no disk');
  });
  const forgetAgent = vi.fn((id: string) => expect(findAgent(store, id)).toBeUndefined());
  const runs = [true, false];
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const forget = createForgetting({
    keepers: [{ forgetAgent: broken }, { forgetAgent }],
    // The first answer is busy and the next is idle. A run in progress can write data again after
    // the deletion, so the keepers are told at once and again when the run has ended.
    isBusy: () => runs.shift() === true,
  });
  const handlers = requestsOf(host, { ...idleEngine, stopAgentScheduler }, { paused: false }, forget);
  expect(await ask(handlers, 'delete-agent', 'a')).toEqual({ ok: true });
  expect(stopAgentScheduler).toHaveBeenCalledWith('a');
  expect(forgetAgent.mock.calls).toEqual([['a']]);
  vi.runAllTimers();
  expect(forgetAgent.mock.calls, 'once more after its last run').toEqual([['a'], ['a']]);
  expect(store.loadAgents()).toEqual([agent('b')]);
});

// Three attempts to resume: refused during a run, failed while starting the schedulers, and
// successful.
test('paused automation is resumed only between runs', async () => {
  const pause = { paused: true };
  let running = true;
  const startSchedulersAfterInit = vi.fn(() => () => {});
  const queue = () => ({ running, queued: 2 });
  const handlers = requestsOf(
    testHost().host,
    { ...idleEngine, queue, startSchedulersAfterInit },
    pause,
    () => {},
  );
  expect(await ask(handlers, 'resume-automation-session')).toMatchObject({ ok: false });
  expect(await ask(handlers, 'get-automation-session-state')).toEqual({
    paused: true,
    running: true,
    queued: 2,
  });
  running = false;
  startSchedulersAfterInit.mockImplementationOnce(() => {
    throw new Error('The disk is full');
  });
  expect(await ask(handlers, 'resume-automation-session')).toEqual({ ok: false, error: 'The disk is full' });
  // The pause ends only after the schedulers have started. If it ended earlier, a failed start
  // would leave automation marked as active with no schedule running, and the user could not
  // simply try again.
  expect(pause.paused).toBe(true);
  expect(await ask(handlers, 'resume-automation-session')).toEqual({ ok: true });
  expect(pause.paused).toBe(false);
  // Two calls for three attempts: the one refused during the run never reached the schedulers.
  expect(startSchedulersAfterInit).toHaveBeenCalledTimes(2);
});

test('after a sleep all agents that were due are reported, and only those without fixed hours run late', async () => {
  const { host, store, events } = testHost();
  const due = { schedulerOn: true, nextRunAt: 1, personaName: 'Ada' };
  const rule = { id: 'recurring-b', frequencyMinutes: 60 };
  // Only 'a' and 'b' were due. 'c' has its scheduler off, the time of 'd' is still a minute ahead,
  // and 'e' is held back by its rate limit. Of the two, 'b' follows a fixed rule and waits for its
  // next regular time, so just 'a' is handed over for a late run.
  store.saveAgents([
    agent('a', due),
    agent('b', { ...due, automationSchedule: rule }),
    agent('c', { ...due, schedulerOn: false }),
    agent('d', { ...due, nextRunAt: Date.now() + 60_000 }),
    agent('e', { ...due, rateLimitedUntil: Date.now() + 60_000 }),
  ]);
  const missedBySleep = vi.fn();
  // The rejection shows that a browser that cannot be renewed does not stop the report.
  const recycleView = () => Promise.reject(new Error('no browser'));
  const browser = { legacy: false, forgetConnection: async () => {}, recycleView };
  await afterSleep(host, { ...idleEngine, missedBySleep }, browser);
  expect(events).toEqual([
    [
      'system-resume',
      { pastDue: ['a', 'b'].map((id) => ({ id, personaName: 'Ada', platform: 'linkedin-post' })) },
    ],
  ]);
  expect(missedBySleep).toHaveBeenCalledWith(['a']);
});

test.each([
  ['  ', undefined],
  ['example.com/a b', 'https://example.com/a b'],
  ['HTTP://example.com', 'HTTP://example.com'],
  ['file:///etc/passwd', 'https://file:///etc/passwd'],
])('the address "%s" opens as %s', async (typed, opened) => {
  const openAddress = vi.fn(async () => true);
  const handlers = settingsRequests(testHost().host, { openAddress, openFolder: () => {} });
  const answer = await ask(handlers, 'open-url', typed);
  expect(answer).toEqual(opened ? { ok: true } : { ok: false, error: 'empty url' });
  expect(openAddress.mock.calls).toEqual(opened ? [[opened]] : []);
});

test('if no browser opens, the user gets the address', async () => {
  const handlers = settingsRequests(testHost().host, { openAddress: async () => false, openFolder() {} });
  expect(await ask(handlers, 'open-url', 'example.com')).toEqual({
    ok: false,
    error: 'No browser opened. The address is https://example.com',
  });
});

test.each<[string, unknown?]>([['set-default-ai', { aiProvider: 'ollama' }], ['clear-default-ai']])(
  'campaigns stop asking for another model after "%s", also on the open page',
  async (request, ai) => {
    const { host, store, events } = testHost();
    const waiting = { idleReason: 'Choose another one.', wayOut: 'model' } as const;
    store.saveAgents([
      { id: 'mail', platform: 'email-outreach', ...waiting },
      { id: 'x', platform: 'twitter-post', ...waiting },
    ]);
    const handlers = settingsRequests(host, { openAddress: async () => true, openFolder: () => {} });
    await ask(handlers, request as 'set-default-ai', ai as object);
    // Only the e-mail campaign is released. The 'twitter-post' agent keeps its `wayOut`, and no
    // event is sent for it.
    expect(store.loadAgents().map(({ wayOut }) => wayOut)).toEqual([undefined, 'model']);
    expect(events).toEqual([['outreach-email-updated', { agentId: 'mail' }]]);
  },
);

test('default AI settings are replaced as a whole, and the other defaults stay', async () => {
  const { host, store } = testHost();
  store.saveDefaults({ learningMode: 'off' });
  const handlers = settingsRequests(host, { openAddress: async () => true, openFolder: () => {} });
  expect(await ask(handlers, 'get-default-ai')).toBeNull();
  await ask(handlers, 'set-default-ai', { aiProvider: 'openai', apiKey: 'k' });
  // The second call has no `apiKey`. Merging it into the first would leave the key of one provider
  // beside the name of another.
  await ask(handlers, 'set-default-ai', { aiProvider: 'ollama' });
  expect(await ask(handlers, 'get-default-ai')).toEqual({ aiProvider: 'ollama' });
  await ask(handlers, 'clear-default-ai');
  expect(store.loadDefaults()).toEqual({ learningMode: 'off' });
});
