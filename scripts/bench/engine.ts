// What a run costs beside the agent's own work: its lock, its settings, its record and its events, with
// 500 agents on file beside 5.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { type AgentModule, createEngine, type Engine } from '../../src/engine/engine.ts';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import type { Measurement } from './bench.ts';

const ROUNDS = 60;

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const [many, few] = [500, 5].map((agents) => engineWith(agents, join(folder, String(agents))));
  try {
    const times: number[][] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      for (const [side, engine] of [many, few].entries()) {
        const start = performance.now();
        await engine.enqueueAgentRun('agent-1', { force: true });
        times[side].push(performance.now() - start);
      }
    }
    const [own, bare] = times.map((side) => side.slice(10).sort((a, b) => a - b)[(ROUNDS - 10) / 2]);
    const detail = `${own.toFixed(2)} ms beside ${bare.toFixed(2)} ms`;
    return [{ name: "a run's bookkeeping with 500 agents, beside 5", ratio: own / bare, detail }];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

function engineWith(agents: number, userDataDir: string): Engine {
  const secrets = { available: true, seal: (text: string) => text, open: (sealed: string) => sealed };
  const store = createStore({ userDataDir, secrets });
  store.saveAgents(Array.from({ length: agents }, (_, i) => agent(`agent-${i}`)));
  const nothing = () => {};
  const host = {
    store,
    session: { getStoredToken: () => null, withTarvoAi: (config: unknown) => config },
    sendLog: nothing,
    emit: nothing,
    broadcastCalendarUpdate: nothing,
    trackEvent: nothing,
    showAgentBrowser: nothing,
  } as unknown as Host;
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
  return createEngine(host, {
    modules: { 'threads-reply': module as never },
    browser,
    outreach: openOutreach(userDataDir),
    isPaused: () => false,
  });
}

function agent(id: string): Agent {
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
    postFreqHrs: 4,
  };
}
