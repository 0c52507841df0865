// The system's clipboard for the main process, accessed through the window's page. Without a display, the
// browser has its own clipboard.

import type { Page } from 'puppeteer-core';
import { browserSession } from '../browser-session.ts';

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}

export async function createClipboard(page: Page): Promise<Clipboard> {
  // The permission is only valid as long as the session that grants it.
  const browser = await browserSession(page.browser());
  for (const name of ['clipboard-read', 'clipboard-write']) {
    await browser.send('Browser.setPermission', { permission: { name }, setting: 'granted' });
  }

  // Only a focused page can use the clipboard, so the focus is emulated until the session ends.
  const withFocus = async <T>(use: () => Promise<T>): Promise<T> => {
    const session = await page.createCDPSession();
    try {
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      return await use();
    } finally {
      await session.detach().catch(() => {});
    }
  };
  return {
    readText: () => withFocus(() => page.evaluate(() => navigator.clipboard.readText())),
    writeText: (text) =>
      withFocus(() => page.evaluate((value) => navigator.clipboard.writeText(value), text)),
  };
}
