/*
 * Writes the given pages into a new temporary folder and opens a window on them, with defaults
 * that a test can override. The browser's profile lies in the same folder, so a window opened
 * again finds what the one before has stored.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AppWindow, findBrowser, openWindow, type WindowOptions } from '../../src/platform/platform.ts';

/** A window with the given pages, and its folder. The test has to remove them. */
export interface TestWindow {
  window: AppWindow;
  folder: string;
  /** After the window was closed, opens it again like the next start. */
  again(): Promise<AppWindow>;
  remove(): Promise<void>;
}

export async function openTestWindow(
  pages: Record<string, string>,
  options: Partial<WindowOptions> = {},
): Promise<TestWindow> {
  const folder = mkdtempSync(join(tmpdir(), 'window-'));
  const open = () =>
    openWindow({
      browserPath: findBrowser(),
      profileDir: join(folder, 'profile'),
      pagesDir: folder,
      globalName: 'app',
      methods: { echo: 'echo' },
      subscriptions: { onNews: 'news' },
      handle: (_channel, payload) => payload,
      size: { width: 1100, height: 900 },
      minimum: { width: 860, height: 720 },
      iconClass: 'an-app',
      headless: true,
      log() {},
      ...options,
    });
  for (const [name, text] of Object.entries(pages)) writeFileSync(join(folder, name), text);
  // `again` replaces this variable, so `remove` closes the window opened last. The `window`
  // property of the returned object stays the first one.
  let window = await open();
  return {
    window,
    folder,
    async again() {
      window = await open();
      return window;
    },
    async remove() {
      // The browser has to end first, since it writes to the profile in the folder that is deleted
      // next.
      await window.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
