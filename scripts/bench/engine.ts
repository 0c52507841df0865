// What a run costs besides the agent's own work (its lock, settings, record and events), and what the check
// for due runs costs every minute. Both with 500 agents compared with 5.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createAutomations } from '../../src/engine/automations/automations.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { plainEngine, plainHost } from '../../test/doubles/engine.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const MINUTE = 60_000;

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const inFolder = (name: string) => join(folder, name);
  const runs = (agents: number) => runOf(agents, inFolder(`runs-${agents}`));
  const minutes = (agents: number, due: number) => minuteOf(agents, due, inFolder(`clock-${agents}-${due}`));
  const clock = Date.now;
  try {
    return [
      await besideFive("a run's bookkeeping with 500 agents", runs(500), runs(5)),
      await besideFive('a minute without a run, 500 agents', minutes(500, 0), minutes(5, 0), 100),
      await besideFive('a minute with one run, 500 agents', minutes(500, 1), minutes(5, 1)),
      await compared('a minute with 500 runs, beside one run', minutes(500, 500), minutes(500, 1)),
    ];
  } finally {
    Date.now = clock;
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * All agents are stored in one file, so more of them must cost more. There is no goal: the number only shows
 * how much.
 */
async function besideFive(name: string, many: () => unknown, few: () => unknown, times = 1) {
  return { ...(await compared(`${name}, beside 5`, many, few, { times })), goal: undefined };
}

/** Each call moves the clock on by a minute. The first `due` agents are due every minute. */
function minuteOf(agents: number, due: number, userDataDir: string): () => void {
  const host = plainHost(userDataDir);
  host.store.saveAgents(sample(agents, (i) => (i < due ? 1 / 60 : 168)));
  const { startAll, jobs } = createAutomations(host, {
    enqueueAgentRun: async () => ({ ok: true }),
    withdraw() {},
    stopRun() {},
    lastRun: () => undefined,
    isPaused: () => false,
  });
  let now = Date.now();
  startAll(host.store.loadAgents().map(({ id }) => id));
  return () => {
    now += MINUTE;
    Date.now = () => now;
    jobs[0].run();
  };
}

function runOf(agents: number, userDataDir: string): () => Promise<unknown> {
  const { engine, store } = plainEngine(userDataDir, async ({ emit }) =>
    emit('yield', { scraped: 5, filtered: 1 }),
  );
  store.saveAgents(sample(agents));
  return () => engine.enqueueAgentRun('agent-1', { force: true });
}

function sample(agents: number, hours = (_index: number) => 4): Agent[] {
  return Array.from({ length: agents }, (_, i) => agent(`agent-${i}`, hours(i)));
}

function agent(id: string, postFreqHrs: number): Agent {
  const text = 'Writes about pots and how to sell them. '.repeat(20);
  return {
    id,
    platform: 'threads-reply',
    onboardingComplete: true,
    personaName: 'Ada',
    personaBio: text,
    generatedPersona: text,
    productDesc: text,
    keywords: Array(10).fill('pottery'),
    apiKey: 'secret',
    schedulerOn: true,
    postFreqHrs,
  };
}
