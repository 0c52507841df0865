// The run engine with a browser that does nothing, for processes without a test runner.

import type { AgentBrowser } from '../../src/browser/browser.ts';
import { type AgentModule, createActivity, createEngine } from '../../src/engine/engine.ts';
import { openOutreach } from '../../src/outreach/outreach.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import { firstReader } from './first-reader.ts';

/** Threads agents execute `runCycle`. All data is stored in the given folder. */
export function plainEngine(userDataDir: string, runCycle: NonNullable<AgentModule['runCycle']>) {
  const host = plainHost(userDataDir);
  const browser = {
    ensureBrowserRunning: async () => {},
    getPaintingAgentPage: async () => ({ url: () => '' }),
    missingLogin: async () => undefined,
    restAgentPage: nothing,
  } as unknown as AgentBrowser;
  const module: AgentModule = {
    settings: () => ({ config: {} as never }),
    loadState: () => ({ date: '', log: [] }),
    saveState: nothing,
    runCycle,
  };
  const outreach = openOutreach(userDataDir);
  const activity = createActivity(host, { outreach });
  const engine = createEngine(host, {
    firstReader,
    modules: { 'threads-reply': module as never },
    browser,
    outreach,
    activity,
    isPaused: () => false,
    runDraftCycle: async () => ({ drafts: 0 }),
  });
  return { engine, store: host.store, activity };
}

/** A host with a store, which ignores all events and log lines. */
export function plainHost(userDataDir: string): Host {
  const secrets = { available: true, seal: (text: string) => text, open: (sealed: string) => sealed };
  return {
    store: createStore({ userDataDir, secrets }),
    session: { getStoredToken: () => null, withTarvoAi: (config: unknown) => config },
    sendLog: nothing,
    emit: nothing,
    broadcastCalendarUpdate: nothing,
    trackEvent: nothing,
    hasNetwork: async () => true,
    showAgentBrowser: nothing,
  } as unknown as Host;
}

function nothing(): void {}
