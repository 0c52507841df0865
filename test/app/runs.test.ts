import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { openActivityStore } from '../../src/engine/activity/activity.ts';
import type { Agent, Tarvo } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startApplication, temporaryUserData } from './application.ts';

const HOUR = 3_600_000;
const agent = (id: string, more: Partial<Agent> = {}): Agent => ({
  ...{ id, platform: 'reddit-reply', personaName: id, onboardingComplete: true, aiProvider: 'ollama' },
  ...more,
});
const preload = ['pace', 'clock'].map(
  (name) => `--import=${pathToFileURL(`${import.meta.dirname}/../doubles/${name}.ts`)}`,
);

test('a run asked for, one by the clock and one after a sleep are told to the window and stay on record', async () => {
  const userDataDir = temporaryUserData();
  const secrets = { available: false, seal: String, open: String };
  const hourly = agent('hourly', { schedulerOn: true, postFreqHrs: 1 });
  createStore({ userDataDir, secrets }).saveAgents([agent('planned'), hourly]);
  const app = await startApplication({ userDataDir, env: { NODE_OPTIONS: preload.join(' ') } });
  await app.signIn();
  await expect
    .poll(() => app.ask('getAgents'))
    .toMatchObject([{ schedulerOn: false }, { schedulerOn: true }]);
  await app.page.evaluate(() => {
    const { tarvo } = globalThis as unknown as { tarvo: Tarvo };
    const seen: unknown[] = [];
    Object.assign(globalThis, { seen });
    tarvo.onAgentStatus((status) => seen.push(status));
    tarvo.onStatus((status) => seen.push(status));
    tarvo.onSystemResume((resume) => seen.push(resume));
  });
  const seen = () => app.page.evaluate(() => (globalThis as unknown as { seen: object[] }).seen);

  expect(await app.ask('runNow', { agentId: 'planned', waitUntilComplete: true })).toEqual({ ok: true });
  await app.ask('scheduleAgentRun', { agentId: 'planned', runAt: Date.now() + HOUR });
  // Not right before the clock is looked at: what began then would lose its page to the new one after the sleep.
  await expect.poll(() => Date.now() % 30_000).toBeLessThan(15_000);
  app.program.kill('SIGUSR2');

  const record = openActivityStore(userDataDir, { readOnly: true });
  onTestFinished(record.close);
  const runs = () =>
    record.listAgentRuns().map((run) => `${run.agent_id} ${run.trigger_type} ${run.outcome}`);
  await expect
    .poll(() => runs().sort(), { timeout: 180_000 })
    .toEqual([
      'hourly scheduled login_required',
      'planned calendar_schedule login_required',
      'planned manual login_required',
    ]);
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
  const ofAgent = (id: string) => events.filter((event) => 'agentId' in event && event.agentId === id);
  expect(ofAgent('planned')).toEqual([...course('planned'), ...course('planned')]);
  expect(ofAgent('hourly').slice(-5)).toEqual(course('hourly'));
  expect(events).toContainEqual({
    pastDue: [{ id: 'hourly', personaName: 'hourly', platform: 'reddit-reply' }],
  });
}, 240_000);
