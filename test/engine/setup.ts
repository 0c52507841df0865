/*
 * Builds the engine tests' surroundings: a real engine from createEngine on a test host, with a
 * fake browser, fake modules and an activity log kept in memory. Small factories give agents,
 * modules and outreach parts harmless defaults, and whatever a test passes is spread over them
 * last. The engine factory saves the agents and signs the host out before it creates the engine.
 * It then returns the fakes next to the engine, so a test can drive one and read the others.
 */
import type { Page } from 'puppeteer-core';
import { vi } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import {
  type AgentModule,
  type AgentModules,
  createEngine,
  type EngineOptions,
  type PageWork,
  type RunEnd,
  type RunStart,
} from '../../src/engine/engine.ts';
import type { Agent } from '../../src/shared/shared.ts';
import type { Host } from '../../src/store/store.ts';
import { firstReader } from '../doubles/first-reader.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

export function agent(id: string, more: Partial<Agent> = {}): Agent {
  return { id, platform: 'threads-reply', onboardingComplete: true, personaName: 'Ada', ...more };
}

/** An agent whose run is defined by the test. */
export function module(runCycle?: (work: PageWork) => unknown, more: Partial<AgentModule> = {}): AgentModule {
  return {
    settings: () => ({ config: {} as never }),
    loadState: () => ({ date: '2026-01-01', log: [] }),
    saveState: () => {},
    runCycle: runCycle && (async (work) => runCycle(work)),
    ...more,
  };
}

export function outreach(more: Partial<AgentModule['outreach']> = {}): AgentModule['outreach'] {
  return {
    draftedToday: () => 0,
    findOne: async () => ({ ok: false }),
    rewrite: async () => undefined,
    ...more,
  };
}

/**
 * Changes the session object in place, so code that already holds this session sees the signed-out
 * state as well.
 */
export function signOut({ session }: Host): void {
  Object.assign(session, {
    getStoredToken: () => null,
    apiGet: vi.fn(),
    withTarvoAi: <T>(config: T) => config,
  });
}

/** Whether the gate would allow a text to be published now. */
export function mayLeave({ gate }: Pick<PageWork, 'gate'>): boolean {
  // The gate refuses by throwing. What ask returns is ignored, and any exception counts as a no.
  try {
    gate.ask();
    return true;
  } catch {
    return false;
  }
}

/** An engine with a fake browser that only records its calls. Agents execute `runCycle`. */
export function engine({
  agents = [agent('a'), agent('b'), agent('c')],
  modules = {},
  runCycle = () => {},
  ...options
}: Partial<EngineOptions> & { agents?: Agent[]; runCycle?: (work: PageWork) => unknown } = {}) {
  // Without this, scheduled runs would wait for a random time.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const { host, store, events } = testHost();
  store.saveAgents(agents);
  signOut(host);
  const browser = {
    legacy: false,
    ensureBrowserRunning: vi.fn(async () => {}),
    getAgentPage: vi.fn(async () => ({ url: () => '' }) as Page),
    getPaintingAgentPage: vi.fn(async () => ({ url: () => '' }) as Page),
    missingLogin: vi.fn(async (): Promise<string | undefined> => undefined),
    persistPlatformLoginStatus: vi.fn(),
    recycleView: vi.fn(async () => {}),
    restAgentPage: vi.fn(),
  };
  // One object per run: beginRun pushes a copy and finishRun merges the end into it, so a run that
  // is still going has no outcome yet.
  const runs: (Partial<RunEnd> & RunStart)[] = [];
  const find = (runId: string) => runs.find((run) => run.runId === runId);
  // The remaining options of a test replace the defaults whole, but limits are merged: passing
  // only graceMs keeps a gapMs of 1.
  const service = createEngine(host, {
    firstReader,
    modules: { 'threads-reply': module(runCycle), ...modules } as AgentModules,
    browser: browser as unknown as AgentBrowser,
    outreach: temporaryOutreach(),
    isPaused: () => false,
    runDraftCycle: async () => ({ drafts: 0 }),
    activity: {
      beginRun: (run) => void runs.push({ ...run }),
      // An end without a known start is merged into a throwaway object and leaves no entry in
      // runs.
      finishRun: (run) => void Object.assign(find(run.runId) ?? {}, run),
      persistAgentActivity: () => {},
    },
    ...options,
    limits: { gapMs: 1, graceMs: 50, ...options.limits },
  });
  // The mock is read at each call, so lines that were logged after the engine was built are
  // included.
  const lines = () => vi.mocked(host.sendLog).mock.calls.map(([line]) => line.msg);
  const sent = (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload);
  return { engine: service, host, store, browser, events, sent, lines, runs };
}
