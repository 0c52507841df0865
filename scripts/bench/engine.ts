// What a run costs beside the agent's own work: its lock, its settings, its record and its events; and what
// the look at the clock costs that comes every minute. Both with 500 agents on file beside 5.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { createAutomations } from '../../src/engine/automations/automations.ts';
import { type AgentModule, createActivity, createEngine } from '../../src/engine/engine.ts';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore, type Host } from '../../src/store/store.ts';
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

/** All agents lie in one file, so more of them must cost more; how much is worth knowing. */
async function besideFive(name: string, many: () => unknown, few: () => unknown, times = 1) {
  return { ...(await compared(`${name}, beside 5`, many, few, { times })), goal: undefined };
}

/** Each call is a minute later, and the first `due` agents are to run. */
function minuteOf(agents: number, due: number, userDataDir: string): () => void {
  const host = hostWith(agents, userDataDir, (i) => (i < due ? 1 / 60 : 168));
  const { startAll, jobs } = createAutomations(host, {
    enqueueAgentRun: async () => ({ ok: true }),
    withdraw: () => {},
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
  const nothing = () => {};
  const browser = {
    ensureBrowserRunning: async () => {},
    getPaintingAgentPage: async () => ({}),
    checkAgentLoginOnPage: async () => ({ required: false }),
    restAgentPage: nothing,
  } as unknown as AgentBrowser;
  const module: AgentModule = {
    settings: () => ({ config: {} as never }),
    loadState: () => ({ date: '', log: [] }),
    saveState: nothing,
    runCycle: async ({ emit }) => emit('yield', { scraped: 5, filtered: 1 }),
  };
  const host = hostWith(agents, userDataDir);
  const outreach = openOutreach(userDataDir);
  const engine = createEngine(host, {
    modules: { 'threads-reply': module as never },
    browser,
    outreach,
    activity: createActivity(host, { outreach }),
    isPaused: () => false,
  });
  return () => engine.enqueueAgentRun('agent-1', { force: true });
}

function hostWith(agents: number, userDataDir: string, hours = (_index: number) => 4): Host {
  const secrets = { available: true, seal: (text: string) => text, open: (sealed: string) => sealed };
  const store = createStore({ userDataDir, secrets });
  store.saveAgents(Array.from({ length: agents }, (_, i) => agent(`agent-${i}`, hours(i))));
  const nothing = () => {};
  return {
    store,
    session: { getStoredToken: () => null, withTarvoAi: (config: unknown) => config },
    sendLog: nothing,
    emit: nothing,
    broadcastCalendarUpdate: nothing,
    trackEvent: nothing,
    showAgentBrowser: nothing,
  } as unknown as Host;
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
