/*
 * Drives the started application through its requests and its window, and checks how runs of
 * agents begin, end and are recorded. The first test fills the store before the launch, then
 * compares three views of the same runs: the answers to requests, the events collected in the
 * page, and the activity record opened beside the program. The second holds back the model's
 * answer with two promises, so that signing out falls into the middle of a run.
 */
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { openActivityStore } from '../../src/engine/activity/activity.ts';
import type { Agent, Tarvo } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startLlm } from '../doubles/llm.ts';
import { startApplication, temporaryUserData } from './application.ts';
import { REPLY, startOnReddit } from './on-reddit.ts';

const agent = (id: string, more: Partial<Agent> = {}): Agent => ({
  id,
  platform: 'reddit-reply',
  personaName: id,
  onboardingComplete: true,
  aiProvider: 'ollama',
  ...more,
});
/**
 * Node loads these modules before the program itself. File URLs escape spaces in a path, so the
 * options can be joined with spaces in NODE_OPTIONS.
 */
const preload = ['pace', 'clock'].map(
  (name) => `--import=${pathToFileURL(`${import.meta.dirname}/../doubles/${name}.ts`)}`,
);

test('a run started by the user, a scheduled one and one after a sleep are shown in the window and recorded', async () => {
  const userDataDir = temporaryUserData();
  const secrets = { available: false, seal: String, open: String };
  const hourly = agent('hourly', { schedulerOn: true, postFreqHrs: 1 });
  const store = createStore({ userDataDir, secrets });
  store.saveAgents([agent('planned'), hourly]);
  // The tour would cover the question.
  store.setFlag('hasSeenIntro', true);
  // Without a model, runs would end before anybody looks for a login.
  const llm = await startLlm(() => '0');
  onTestFinished(llm.close);
  const env = { NODE_OPTIONS: preload.join(' '), TARVO_PROVIDERS_URL: llm.url };
  const app = await startApplication({ userDataDir, env });
  await app.signIn();
  // `planned` was saved without `schedulerOn`, so this waits until the application reports it as
  // off.
  await expect
    .poll(() => app.ask('getAgents'), { timeout: 280_000 })
    .toMatchObject([{ schedulerOn: false }, { schedulerOn: true }]);
  // The listeners must be in place before the first run. All three write into one array, which
  // keeps the order between different kinds of events.
  await app.page.evaluate(() => {
    const { tarvo } = globalThis as unknown as { tarvo: Tarvo };
    const seen: unknown[] = [];
    Object.assign(globalThis, { seen });
    tarvo.onAgentStatus((status) => seen.push(status));
    tarvo.onStatus((status) => seen.push(status));
    tarvo.onSystemResume((resume) => seen.push(resume));
  });
  const seen = () => app.page.evaluate(() => (globalThis as unknown as { seen: object[] }).seen);

  const record = openActivityStore(userDataDir, { readOnly: true });
  const runs = () =>
    record.listAgentRuns().map((run) => `${run.agent_id} ${run.trigger_type} ${run.outcome}`);
  const lastRun = () => expect.poll(() => runs()[0], { timeout: 280_000 });
  // Waiting for completion puts the row in the record before the next line reads it. The answer is
  // ok although the run ended for lack of a login.
  expect(await app.ask('runNow', { agentId: 'planned', waitUntilComplete: true })).toEqual({ ok: true });
  expect(runs()).toEqual(['planned manual login_required']);
  onTestFinished(record.close);

  app.program.kill('SIGUSR2');
  // The missed run waits for the user's answer.
  await app.page.locator('#wake-modal button::-p-text(Dismiss)').setTimeout(120_000).click();
  await lastRun().toBe('hourly scheduled login_required');
  // This time is already reached, so the run is due at once, but it is recorded as planned in the
  // calendar, not as manual.
  await app.ask('scheduleAgentRun', { agentId: 'planned', runAt: Date.now() });
  await lastRun().toBe('planned calendar_schedule login_required');
  expect(runs()).toHaveLength(3);
  const lines = record.listRunLogs().map(({ agent_id, message }) => `${agent_id}: ${message}`);
  for (const id of ['hourly', 'planned']) {
    expect(lines).toContain(`${id}: Not logged in to reddit. Please log in inside Tarvo AI.`);
  }

  const events = await seen();
  const course = (agentId: string) => [
    { agentId, queued: true, waitingForUser: false },
    { agentId, queued: false },
    { agentId, running: true },
    { agentId, status: 'needs-login' },
    { agentId, running: false, stopping: false },
  ];
  // Leaves out `nextRunAt`, which is sent at different times.
  const ofAgent = (id: string) =>
    events.filter((event) => 'agentId' in event && event.agentId === id && !('nextRunAt' in event));
  // `planned` ran twice, by hand and from the calendar, so its five events come twice. For
  // `hourly` just the last five are compared, as others may precede them.
  expect(ofAgent('planned')).toEqual([...course('planned'), ...course('planned')]);
  expect(ofAgent('hourly').slice(-5)).toEqual(course('hourly'));
  expect(events).toContainEqual({
    pastDue: [{ id: 'hourly', personaName: 'hourly', platform: 'reddit-reply' }],
  });
}, 240_000);

test('after signing out, no agent works behind the sign-in page', async () => {
  const asked = Promise.withResolvers<void>();
  const signedOut = Promise.withResolvers<void>();
  const app = await startOnReddit(async () => {
    asked.resolve();
    await signedOut.promise;
    return REPLY;
  });
  app.tell('runNow', { agentId: 'a' });
  await asked.promise;
  app.tell('logout');
  await app.shows('signin');
  signedOut.resolve();
  const state = () => app.ask('getAutomationSessionState');
  await expect.poll(state, { timeout: 280_000 }).toMatchObject({ running: false, queued: 0 });
  expect(await app.ask('runNow', { agentId: 'a' })).toMatchObject({ ok: false });
  expect(app.replies()).toEqual([]);

  await app.signIn();
  expect(await app.ask('runNow', { agentId: 'a', waitUntilComplete: true })).toEqual({ ok: true });
  // One reply in total shows that the answer held back earlier was not sent late.
  expect(app.replies()).toMatchObject([{ text: REPLY }]);
}, 240_000);
