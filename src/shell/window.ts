// The application's window as the desktop shows it.

import {
  type AppWindow,
  findBrowser,
  findDisplay,
  openWindow,
  profileFolder,
  UnreachableDisplayError,
} from '../platform/platform.ts';
import { methodChannels, subscriptionEvents } from '../shared/shared.ts';
import type { Registry } from './registry.ts';

/**
 * Opening the window is the slowest part of the start. Rejects with a message for the user when no browser
 * can show it.
 */
export async function openAppWindow(
  registry: Registry,
  folders: { userDataDir: string; pagesDir: string },
): Promise<AppWindow> {
  const open = () =>
    openWindow({
      browserPath: findBrowser(),
      profileDir: profileFolder(folders.userDataDir, 'window'),
      pagesDir: folders.pagesDir,
      size: { width: 1500, height: 1000 },
      minimum: { width: 860, height: 720 },
      iconClass: 'tarvo-ai',
      background: '#0f1115', // the background colour of the pages, so that nothing flashes
      headless: findDisplay().headless,
      port: Number(process.env.TARVO_WINDOW_PORT) || undefined,
      log: (message) => console.error(`[window] ${message}`),
      globalName: 'tarvo',
      methods: methodChannels,
      subscriptions: subscriptionEvents,
      handle: registry.answer,
    });
  try {
    return await open();
  } catch (error) {
    if (!(error instanceof UnreachableDisplayError)) throw error;
    // A display that cannot be reached is treated like none, for the agents' browser too.
    delete process.env.DISPLAY;
    delete process.env.WAYLAND_DISPLAY;
    return open();
  }
}
