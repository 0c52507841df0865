// Going to an address, the same on every site.

import type { Page } from 'puppeteer-core';
import { type LoginPlatform, type SafeGotoOptions, safeGoto } from '../browser/browser.ts';

/** By their keyboards: pages whose loads are counted are wrapped anew for each task. */
const watched = new WeakSet<Page['keyboard']>();

/** Throws `RateLimitError` on status 429 and every other failure as `safeGoto` does. */
export async function load(
  page: Page,
  url: string,
  site: LoginPlatform,
  options: SafeGotoOptions = {},
): Promise<void> {
  // A desktop browser asks whether to leave a page with unsent text, and nothing loads until it is told.
  if (!watched.has(page.keyboard)) {
    watched.add(page.keyboard);
    page.on('dialog', (dialog) => void dialog.accept().catch(() => {}));
  }
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: 30_000, ...options }, site);
}
