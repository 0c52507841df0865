/*
 * Opens pages in a simulated window and checks which files are loaded and which events each page
 * receives. `testPages` joins the window, a temporary host and harmless options, and a test
 * overrides only the options it is about. Loaded pages and sent events are recorded in separate
 * lists, in order. Crashes are triggered by calling the listener that the code under test
 * registered on the window.
 */
import { expect, test, vi } from 'vitest';
import type { AppWindow } from '../../src/platform/platform.ts';
import type { Agent, UpdateStatus } from '../../src/shared/shared.ts';
import { createLiveAgents } from '../../src/shell/automation.ts';
import { createPages, type PagesOptions } from '../../src/shell/pages.ts';
import { idleEngine, testHost } from './host.ts';

/**
 * A window that records which pages were loaded. `fail` is the name of an event that can be sent to its
 * listener.
 */
function testWindow() {
  // Filled only when the code under test registers its listeners, so a test must open a page
  // before it can report a crash.
  const listeners: Record<string, () => void> = {};
  const loaded: string[] = [];
  const window = {
    // push returns the new length, which is at least 1, so each load counts as successful.
    load: async (file: string) => loaded.push(file) > 0,
    isOpen: () => true,
    onResized: (listener: () => void) => void Object.assign(listeners, { resized: listener }),
    onPageLeft() {},
    onCrashed: (listener: () => void) => void Object.assign(listeners, { crashed: listener }),
    onClosed: (listener: (wasQuit: boolean) => void) => void Object.assign(listeners, { closed: listener }),
  } as Partial<AppWindow> as AppWindow;
  return { window, loaded, listeners };
}

function testPages(more: Partial<PagesOptions> = {}) {
  const { window, loaded, listeners } = testWindow();
  const { host, store, events } = testHost();
  const pages = createPages(host, {
    automation: idleEngine,
    liveAgents: createLiveAgents(store, idleEngine),
    openWindow: async () => window,
    // Recorded in the same list as the loaded pages, which lets a test check that the overlay is
    // hidden before the page is loaded.
    hideBrowserOverlay: () => void loaded.push('browser hidden'),
    tellSends: () => {},
    logHistory: () => [],
    updateStatus: () => ({ state: 'idle' }),
    onPageLeft: () => {},
    onClosed: () => {},
    ...more,
  });
  return { pages, host, store, events, loaded, listeners };
}

test('the main page gets agents and user first, and the log, an update and the intro only if there are any', async () => {
  vi.useFakeTimers();
  const log = [{ level: 'info', msg: 'hello', ts: 1 } as const];
  const update: UpdateStatus = { state: 'ready', version: '2' };
  const quiet = testPages();
  quiet.store.setFlag('hasSeenIntro', true);
  await quiet.pages.openDashboard('a', { openActions: true });
  // The log, the update and the intro follow `init` after a delay. Without moving the clock, their
  // absence would prove nothing.
  vi.advanceTimersByTime(1000);
  expect(quiet.loaded).toEqual(['browser hidden', 'main/index.html']);
  expect(quiet.events).toEqual([
    [
      'init',
      {
        agents: [],
        user: { name: 'Ada' },
        highlightAgentId: 'a',
        openOutreachAgentId: null,
        openActionsAgentId: 'a',
      },
    ],
  ]);

  const full = testPages({ logHistory: () => log, updateStatus: () => update });
  await full.pages.openDashboard();
  vi.advanceTimersByTime(1000);
  expect(full.events.slice(1)).toEqual([
    ['log-history', log],
    ['update-status', update],
    ['show-intro', undefined],
  ]);
  // The main page is left before its delayed messages are due. They must be dropped, because they
  // would otherwise reach the onboarding page.
  await full.pages.openDashboard();
  await full.pages.openOnboarding();
  full.events.length = 0;
  vi.advanceTimersByTime(1000);
  expect(full.events).toEqual([]);
  vi.useRealTimers();
});

test('an agent opened for editing is paused, and e-mail profiles open on the main page', async () => {
  const holdForEditing = vi.fn();
  const { pages, store, events, loaded } = testPages({
    automation: { ...idleEngine, holdForEditing },
  });
  store.saveAgents([
    { id: 'a', platform: 'linkedin-post', schedulerOn: true, nextRunAt: 7 } as Agent,
    { id: 'mail', platform: 'email-outreach' } as Agent,
  ]);
  await pages.openOnboarding('a');
  await pages.openOnboarding('gone');
  await pages.openOnboarding('mail');
  // An unknown id such as 'gone' does not fail but starts a new agent with a fresh id. The e-mail
  // agent gets no onboarding at all, so only 'a' is held for editing.
  expect(events).toMatchObject([
    ['onboarding-init', { id: 'a', isNew: false }],
    ['onboarding-init', { agentId: expect.stringMatching(/^agent-\d+$/), isNew: true }],
    ['init', { openOutreachAgentId: 'mail' }],
  ]);
  expect(loaded.at(-1)).toBe('main/index.html');
  expect(holdForEditing.mock.calls).toEqual([['a']]);
});

test('an agent that was opened but not changed is started again, also after a kill', async () => {
  const startAgentScheduler = vi.fn();
  const { pages, store } = testPages({ automation: { ...idleEngine, startAgentScheduler } });
  // The mark comes from the store and not from an earlier `openOnboarding` call, as it would after
  // the application was killed during editing.
  store.saveAgents([{ id: 'a', platform: 'linkedin-post', pausedForEditing: true } as Agent]);
  // The first opening starts the agent and removes the mark. The second finds no mark and must not
  // start it again.
  for (const _ of [1, 2]) await pages.openDashboard();
  expect(startAgentScheduler.mock.calls).toEqual([['a']]);
  expect(store.loadAgents()[0]).not.toHaveProperty('pausedForEditing');
});

test('every main page that opens is told that the session has ended', async () => {
  const { pages, host, events } = testPages();
  host.session.currentUser = () => null;
  await pages.openDashboard();
  expect(events).toMatchObject([
    ['init', { user: null }],
    ['session-expired', undefined],
  ]);
});

test('a crashed page is loaded again, with what it had saved', async () => {
  const { pages, store, events, listeners, loaded } = testPages();
  await pages.openOnboarding();
  // The id of a new agent is made up when the page opens, so it has to be read from the event.
  const [, { agentId }] = events[0] as [string, { agentId: string }];
  listeners.crashed?.();
  // The crash listener returns nothing to wait for, so the test polls until the page has been told
  // again.
  await expect.poll(() => events.length).toBe(2);
  // Nothing is saved yet, so the reloaded page must get the same id as before and not another new
  // one.
  expect(events[1]).toEqual(events[0]);
  expect(loaded.filter((page) => page === 'onboarding/index.html')).toHaveLength(2);

  store.saveAgents([{ id: agentId, platform: 'linkedin-post', isDraft: true } as Agent]);
  listeners.crashed?.();
  await expect.poll(() => events.length).toBe(3);
  // Now a draft is stored under that id, so the page gets the stored agent and no longer treats it
  // as new.
  expect(events[2]).toMatchObject(['onboarding-init', { id: agentId, isDraft: true, isNew: false }]);
});
