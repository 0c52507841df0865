// The message queue with the real run queue, for a site in memory.

import { vi } from 'vitest';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import {
  type AgentModule,
  type AgentModules,
  createEngine,
  type Messenger,
} from '../../src/engine/engine.ts';
import { createMessaging } from '../../src/messaging/messaging.ts';
import type { Agent, AnswerOf, Caller, Channel, Handler, PayloadOf } from '../../src/shared/shared.ts';
import { firstReader } from '../doubles/first-reader.ts';
import { signOut } from '../engine/setup.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

/**
 * Onboarding is complete by default, so a test that needs an unfinished writer has to say so in
 * `more`, which is spread last and wins over each default.
 */
export const writer = (id = 'a', more: Partial<Agent> = {}): Agent => ({
  id,
  platform: 'twitter-dm',
  personaName: 'Ada',
  twitterHandle: 'ada',
  onboardingComplete: true,
  ...more,
});

/**
 * The agents are stored before the engine and the messaging are created over them. Both get the
 * same outreach, browser and modules, so a test can change one object and see the effect in the
 * whole chain.
 */
export function messagingOf(agents: Agent[] = [writer()]) {
  const { host, store, events } = testHost();
  store.saveAgents(agents);
  signOut(host);
  const outreach = temporaryOutreach();
  /** What people received, and what happens before and after sending. */
  const site = {
    received: [] as string[],
    isLoggedIn: true,
    // Tests replace this to act while a text is on its way. If it throws, `release` is not called
    // and `received` stays as it was.
    beforeSending(): unknown {
      return undefined;
    },
    // If this throws, `send` fails although the text is already in `received`, as with a text that
    // exists but was not confirmed.
    afterSending(): unknown {
      return undefined;
    },
  };
  const messenger: Messenger = {
    nameOf: ({ handle }) => `@${handle}`,
    profileUrl: ({ handle }) => `https://x.com/${handle}`,
    pauseAfter: () => 0,
    async send(_work, { handle }, { text, release }) {
      await site.beforeSending();
      // A rejected release ends the sending here, before the text counts as received.
      await release();
      site.received.push(`${handle}: ${text}`);
      await site.afterSending();
      return { finalText: text, conversationUrl: 'https://x.com/i/chat/1' };
    },
    openComposer: async () => ({ hint: 'Paste it.' }),
    note: vi.fn(),
  };
  // One module serves the three platforms, so a change to `messenger` applies to each of them.
  const module = { settings: () => ({ config: {} }), messenger } as unknown as AgentModule;
  const modules = { 'twitter-dm': module, 'reddit-dm': module, 'linkedin-outreach': module } as AgentModules;
  const page = { url: () => 'https://x.com/i/chat/1' };
  const browser = {
    legacy: false,
    getAgentPage: async () => page,
    getPaintingAgentPage: async () => page,
    withAnyPage: async (look: (shown: typeof page) => unknown) => look(page),
    recycleView: vi.fn(async () => {}),
    restAgentPage() {},
    persistPlatformLoginStatus: vi.fn(),
    missingLogin: async () => (site.isLoggedIn ? undefined : 'twitter'),
  } as unknown as AgentBrowser;
  // The closures below read this object at each call, so a test can pause in the middle of a run.
  // Being signed out also counts as paused.
  const pause = { isPaused: false, isSignedOut: false };
  const engine = createEngine(host, {
    firstReader,
    modules,
    browser,
    outreach,
    isPaused: () => pause.isPaused || pause.isSignedOut,
    isSignedOut: () => pause.isSignedOut,
    runDraftCycle: async () => ({ drafts: 0 }),
    activity: { beginRun() {}, finishRun() {}, persistAgentActivity() {} },
    limits: { gapMs: 0 },
  });
  const recordFeedback = vi.fn(() => ({ ok: true as const, recorded: true }));
  const copied: string[] = [];
  const { handlers, tellSends, jobs } = createMessaging(host, {
    isPaused: () => pause.isPaused || pause.isSignedOut,
    modules,
    engine,
    browser,
    outreach,
    recordFeedback: recordFeedback as never,
    copyText: async (text) => void copied.push(text),
  });
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>, via: Caller['via'] = 'app') =>
    (await (handlers[channel] as Handler<C>)(payload, { via })) as AnswerOf<C>;
  const sent = (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload);
  return {
    host,
    store,
    outreach,
    site,
    messenger,
    module,
    engine,
    browser,
    pause,
    recordFeedback,
    copied,
    handlers,
    tellSends,
    /** Runs the job that runs every minute. */
    goOn: () => jobs[0].run(),
    ask,
    sent,
    /** Creates drafts to these people, oldest first, and returns their ids. */
    draft: (handles: string[], { agentId = 'a', platform = 'twitter-dm' } = {}) =>
      handles.map((handle) => outreach.insertDraft({ agentId, handle, platform, draft: `Hello ${handle}.` })),
    status: (id: number) => outreach.getMessage(id)?.status,
    lines: () => vi.mocked(host.sendLog).mock.calls.map(([{ msg }]) => msg),
    /** The result of each message, with the reason. Waits until the queue is idle. */
    async progress() {
      type Progress = { phase: string; handle?: string; error?: string };
      // An idle event left by an earlier run ends the wait at once, so the new run has to report
      // something before this is called.
      await vi.waitFor(() => {
        if ((sent('outreach-send-progress').at(-1) as Progress | undefined)?.phase !== 'idle')
          throw new Error();
      });
      // The list covers the events since the setup, not just the last run. A reason replaces the
      // phase: a failure with the error `No button` reads `ann No button`, a success reads `ann
      // sent`.
      return (sent('outreach-send-progress') as Progress[])
        .filter(({ phase, handle }) => handle && (phase === 'sent' || phase === 'failed'))
        .map(({ phase, handle, error }) => `${handle} ${error ?? phase}`);
    },
  };
}
