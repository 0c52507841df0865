// A window and a background browser, each in its own process, as in the application.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { LaunchOptions } from 'puppeteer-core';
import {
  type AppWindow,
  createBackgroundBrowser,
  createViewScreen,
  type ViewOptions,
} from '../../src/platform/platform.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { freePort } from '../doubles/port.ts';

/** `page` is the HTML that the window shows. */
export async function openWindowAndView(
  page: string,
  options: ViewOptions,
  launch: LaunchOptions = {},
  listeners: Parameters<typeof createViewScreen>[1] = {},
) {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-view-'));
  const browser = createBackgroundBrowser({ profileDir: folder, port: await freePort() });
  const view = await browser.openView(options);
  const windowBrowser = await launchTestBrowser(launch);
  const [windowPage] = await windowBrowser.pages();
  // Do not use `setContent` here, since the window's start page may still be loading.
  await windowPage.goto(`data:text/html,${encodeURIComponent(page)}`);
  const screen = await createViewScreen({ page: windowPage } as AppWindow, {
    ...listeners,
    ownWindow:
      launch.headless === false ? { open: browser.bringToFront, close: browser.sendToBack } : undefined,
  });
  return {
    browser,
    view,
    windowPage,
    screen,
    async close() {
      await windowBrowser.close();
      await browser.end();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

export type WindowAndView = Awaited<ReturnType<typeof openWindowAndView>>;
