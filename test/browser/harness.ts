// The agents' browser as in the application, with a window, stand-ins for the platforms, and agents.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { type AgentBrowserOptions, createBrowser } from '../../src/browser/browser.ts';
import type { AppWindow } from '../../src/platform/platform.ts';
import type { Agent, BrowserBounds, PlatformKey } from '../../src/shared/shared.ts';
import { platformLogins } from '../../src/sites/sites.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { freePort } from '../doubles/port.ts';
import { type Site, serveSites } from '../doubles/sites.ts';
import { testHost } from '../shell/host.ts';

export const BOUNDS: BrowserBounds = { x: 100, y: 100, width: 900, height: 700, vw: 1500, vh: 1000 };

/**
 * Prepares everything around the browser service but leaves starting it to the caller. The sites
 * are served first, because their browser arguments go into the environment that is set up before
 * any start.
 */
export async function openApplication(sites: Record<string, Site> = {}, agents: PlatformKey[] = []) {
  const served = await serveSites(sites);
  vi.stubEnv('TARVO_HEADLESS', '1');
  vi.stubEnv('TARVO_BROWSER_ARGS', served.browserArgs);
  vi.stubEnv('TARVO_DEBUG_PORT', String(await freePort()));

  // A second browser plays the application's window, and its first page is the window's content.
  const windowBrowser = await launchTestBrowser();
  const [windowPage] = await windowBrowser.pages();
  await windowPage.goto('data:text/html,<title>Tarvo AI</title><input id=field autofocus>');
  const window = {
    page: windowPage,
    isOpen: () => windowPage.isClosed() === false,
    onPageLeft: (listener) => void windowPage.on('framenavigated', listener),
  } as AppWindow;

  const userDataDir = mkdtempSync(join(tmpdir(), 'tarvo-browser-'));
  const { host, store, events } = testHost({ userDataDir });
  store.saveAgents(agents.map((platform) => ({ id: `agent-${platform}`, platform }) as Agent));
  const start = (options: Partial<AgentBrowserOptions> = {}) => {
    const browser = createBrowser(host, { window: () => window, platforms: platformLogins, ...options });
    // Assigned on every start, so after a restart the host shows the view of the newest browser.
    // Calls whose userOn is not "agent" do nothing, and a missing options argument counts as
    // empty.
    host.showAgentBrowser = (_agentId, _label, { userOn } = {}) => {
      if (userOn === 'agent') browser.showAgentView();
    };
    return browser;
  };

  return {
    userDataDir,
    host,
    store,
    events,
    windowPage,
    sites: served,
    /** Starts the browser service. Call it again to simulate a restart of the application. */
    start,
    // Does not stop the browser that start returned. Callers shut it down first, because its
    // profile lies in the directory deleted here. The retries help when files are still in use for
    // a moment.
    async close() {
      await windowBrowser.close();
      await served.close();
      rmSync(userDataDir, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export type Application = Awaited<ReturnType<typeof openApplication>>;
