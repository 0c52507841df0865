import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { writeJson } from '../../src/store/store.ts';
import { plainEngine } from '../doubles/engine.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { agent } from './setup.ts';

test('after a kill in the middle of a run, its agent is free and does not run again for the same time', async () => {
  const folder = temporaryFolder();
  const ran: string[] = [];
  const { engine, store, activity } = plainEngine(folder, async ({ agentId }) => void ran.push(agentId));
  onTestFinished(activity.close);
  store.saveAgents([agent('a', { schedulerOn: true, postFreqHrs: 1 })]);

  const script = join(import.meta.dirname, 'other-process.ts');
  const child = spawn(process.execPath, [script, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void child.kill('SIGKILL'));
  await once(child.stdout, 'data');
  child.kill('SIGKILL');
  await once(child, 'close');
  expect(activity.listAgentRuns({})).toMatchObject([{ agent_id: 'a', outcome: 'running', ended_at: null }]);

  engine.startSchedulersAfterInit();
  for (const job of engine.jobs) job.run();
  expect(engine.isIdle()).toBe(true);
  expect(store.loadAgents()[0].nextRunAt).toBeGreaterThan(Date.now() + 50 * 60_000);
  expect(await engine.enqueueAgentRun('a', { force: true })).toEqual({ ok: true });
  expect(ran).toEqual(['a']);
  await vi.waitUntil(engine.isIdle);
});

test('the actions of a killed run are recorded even if the next run starts a new day', async () => {
  const folder = temporaryFolder();
  const state = (log: object[]) => writeJson(store.getStateFile('a', 'threads-reply'), { date: '', log });
  const { engine, store, activity } = plainEngine(folder, async () => state([]));
  onTestFinished(activity.close);
  store.saveAgents([agent('a')]);
  const reply = (at: number) => ({
    type: 'reply',
    reply: 'Hi',
    author: 'bob',
    at: new Date(at).toISOString(),
  });
  state([reply(1e12), reply(2e12)]);
  await engine.enqueueAgentRun('a', { force: true });
  expect(activity.listActions()).toMatchObject([{ ts: 2e12 }, { ts: 1e12 }]);
  await vi.waitUntil(engine.isIdle);
});
