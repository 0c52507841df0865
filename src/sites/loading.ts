// Going to an address, the same on every site.

import type { Page } from 'puppeteer-core';
import { type LoginPlatform, type SafeGotoOptions, safeGoto } from '../browser/browser.ts';
import { readPage } from './page-functions.ts';
import { followRequests } from './requests.ts';

const FRESH_MS = 5 * 60_000;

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
    page.on('dialog', (dialog) => {
      if (dialog.type() === 'beforeunload') dialog.accept().catch(() => {}); // another has answered it
    });
  }
  followRequests(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: 30_000, ...options }, site);
}

/** Whether the page was loaded lately. One that has stood there since shows nothing of what the user wrote meanwhile. */
export const isFresh = (page: Page): Promise<boolean> =>
  readPage(page, () => performance.now()).then(
    (age) => age < FRESH_MS,
    () => false,
  );
