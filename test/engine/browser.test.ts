import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { createActivity, createEngine, type Engine } from '../../src/engine/engine.ts';
import { type Application, openApplication } from '../browser/harness.ts';
import { firstReader } from '../doubles/first-reader.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { module, signOut } from './setup.ts';

let application: Application;
let browser: AgentBrowser;

beforeAll(async () => {
  application = await openApplication({}, ['email-outreach', 'reddit-dm']);
  signOut(application.host);
  browser = application.start();
  await browser.ensureBrowserRunning();
});
afterAll(async () => {
  await browser.shutDown();
  await application.close();
});

/** The first run does `work` on the page. The next one checks that its page works. */
function engineFor(work: (page: Page) => unknown): Engine {
  vi.spyOn(Math, 'random').mockReturnValue(0);
  vi.mocked(application.host.sendLog).mockClear();
  const works = async (page: Page) => expect(await page.evaluate(() => 6 * 7)).toBe(42);
  const cycles = [work, works];
  const agentModule = module(async ({ page }) => cycles.shift()?.(page));
  const outreach = temporaryOutreach();
  const activity = createActivity(application.host, { outreach });
  onTestFinished(activity.close);
  return createEngine(application.host, {
    firstReader,
    modules: { 'email-outreach': agentModule as never },
    // On a busy machine, the page may be drawn too late, which is not what this test is about.
    browser: { ...browser, getPaintingAgentPage: browser.getAgentPage },
    outreach,
    activity,
    isPaused: () => false,
    runDraftCycle: async () => ({ drafts: 0 }),
    limits: { gapMs: 1, tickMs: 50 },
  });
}

const run = (engine: Engine) => engine.enqueueAgentRun('agent-email-outreach');
const errors = () =>
  vi
    .mocked(application.host.sendLog)
    .mock.calls.flatMap(([{ level, msg }]) => (level === 'error' ? msg : []));

test('a page that never responds is taken from its run, and the next run gets a new one', async () => {
  // The watchdog uses this clock.
  const clock = performance.now.bind(performance);
  let passed = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + passed);
  const hanging = Promise.withResolvers<void>();
  const engine = engineFor((page) => {
    hanging.resolve();
    return page.evaluate(() => new Promise(() => {}));
  });
  const hung = run(engine);
  await Promise.race([hanging.promise, hung]);
  passed = 5 * 60_000;
  await hung;
  await vi.waitUntil(() => errors().length > 1, { timeout: 280_000 });
  expect(errors()).toEqual([
    'Run stopped responding — reclaiming the browser and moving on.',
    expect.stringMatching(/^Agent error: /),
  ]);
  await run(engine);
  expect(errors()).toHaveLength(2);
});

test('if the browser crashes, only the current run ends, and the next one starts it again', async () => {
  const engine = engineFor(async (page) => {
    const owner = readlinkSync(join(application.userDataDir, 'tarvo-browser', 'SingletonLock'));
    process.kill(Number(owner.split('-').at(-1)), 'SIGKILL');
    await page.evaluate(() => new Promise(() => {}));
  });
  await run(engine);
  expect(errors()).toEqual([expect.stringMatching(/^Agent error: /)]);
  await run(engine);
  expect(errors()).toHaveLength(1);
});

test('a job that never ends stops typing before the next one gets its page', async () => {
  const engine = engineFor(() => {});
  const page = await browser.getAgentPage();
  const typing = (async () => {
    for (;;) await page.keyboard.type('a');
  })();
  const endless = engine.enqueueBrowserJob('publish', () => typing, { capMs: 50 });
  const next = engine.enqueueBrowserJob('publish', async () => {
    await expect(typing).rejects.toThrow();
    const fresh = await browser.getAgentPage();
    return { works: await fresh.evaluate(() => true) };
  });
  expect(await endless).toEqual({ ok: false, error: 'Browser job timed out.' });
  expect(await next).toEqual({ works: true });
});
