/*
 * Checks the work object that the engine gives an agent and what surrounds it: files and settings,
 * permission to publish, drafts kept for review, separate pages, and unfinished tasks when an
 * agent is stopped. Each test builds an engine with the shared setup, then uses the work inside a
 * run or gets it directly through workFor or withPage.
 */
import type { Page } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import type { AgentModules, Work } from '../../src/engine/engine.ts';
import { agent, engine, mayLeave, module, outreach } from './setup.ts';

test('outside of a run an agent gets the same files and settings as in one', async () => {
  // Carries the work object out of the run, so that it can be compared with the one from workFor
  // after the run has ended.
  const inRun = Promise.withResolvers<Work>();
  const service = engine({ runCycle: (work) => inRun.resolve(work) });
  await service.engine.enqueueAgentRun('a', { force: true });
  const { stateFile, memoryFile, persona, config } = await inRun.promise;
  const work = service.engine.workFor(agent('a'));
  expect(work).toMatchObject({ agentId: 'a', stateFile, memoryFile, persona });
  expect(work.config.provider).toBe(config.provider);
  work.emit('log', { level: 'info', msg: 'Reading a post.' });
  // The run is over by now, so this shows that a yield can be reported without one.
  work.emit('yield', { scraped: 0, filtered: 0 });
  expect(service.lines()).toContain('Reading a post.');
});

test('an agent may publish as long as it exists, and one that is being set up may do so in a trial', () => {
  const { engine: service, store } = engine();
  // The setup saves a, b and c, but not trial. Emptying the store therefore takes the permission
  // from a, while trial had no entry to lose.
  const works = ['a', 'trial'].map((id) => service.workFor(agent(id)));
  expect(works.map(mayLeave)).toEqual([true, true]);
  store.saveAgents([]);
  expect(works.map(mayLeave)).toEqual([false, true]);
});

test('a text that needs review stays within the limit of drafts, and its post is not found again', async () => {
  const persistDraft = vi.fn(() => true);
  const remember = vi.fn();
  const answers = { remember } as never;
  const draft = { id: '1', type: 'reply' as const, content: 'Free for life.', context: { postUrl: 'x' } };
  const modules = { 'threads-reply': module((work) => work.keepForReview?.(draft), { answers }) };
  const service = engine({ modules: modules as AgentModules, persistDraft });
  await service.engine.enqueueAgentRun('a', { force: true });
  // The engine passes the draft on unchanged and adds the cap of 10 itself.
  expect(persistDraft.mock.calls).toEqual([['a', draft, { cap: 10 }]]);
  expect(remember).toHaveBeenCalledWith(expect.anything(), draft.context, expect.any(String));
  // A run that does nothing ends as no_action, so a kept draft counts as a result.
  expect(service.runs).toMatchObject([{ outcome: 'completed' }]);
});

test('a separate page for other work is always closed in the end', async () => {
  const close = vi.fn(async () => {});
  const { engine: service, browser } = engine();
  const newPage = async () => ({ close, url: () => '' }) as unknown as Page;
  // The engine holds this same browser object, so a method added after its creation still reaches
  // it.
  Object.assign(browser, { launchOrConnectBrowser: async () => ({ newPage }) });
  const work = service.withPage(agent('a'), async ({ page }) => {
    // Inside the callback the page must still be open. If this check failed, its error would
    // replace "Nothing found." and the expectation on the rejection would fail too.
    expect([page.close === close, close.mock.calls.length]).toEqual([true, 0]);
    throw new Error('Nothing found.');
  });
  await expect(work).rejects.toThrow('Nothing found.');
  expect(close).toHaveBeenCalledOnce();
});

test('stopping an agent cancels its unfinished task, during or between runs, while an interruption does not', () => {
  const giveUp = vi.fn();
  const modules = { 'threads-reply': module(undefined, { outreach: outreach({ giveUp }) }) };
  const { engine: service, store } = engine({ modules: modules as AgentModules });
  // A held agent counts as running although no run was started, which stands for the "during" half
  // of the test.
  const letGo = service.holdAgent('a');
  service.cutOffRuns();
  expect([service.isStopRequested('a'), giveUp.mock.calls]).toEqual([true, []]);
  expect(service.stopRun('a')).toEqual({ wasRunning: true });
  letGo();
  expect(service.stopRun('a')).toEqual({ wasRunning: false });
  const call = ['a', store.getStateFile('a', 'threads-reply')];
  // One call comes from the stop while the agent was held and one from the stop after its release.
  // The interruption by cutOffRuns added none.
  expect(giveUp.mock.calls).toEqual([call, call]);
});
