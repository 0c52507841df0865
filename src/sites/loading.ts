// Going to an address, the same on every site.

import type { Page } from 'puppeteer-core';
import { type LoginPlatform, type SafeGotoOptions, safeGoto } from '../browser/browser.ts';
import { readPage } from './page-functions.ts';
import { followRequests } from './requests.ts';

const FRESH_MS = 5 * 60_000;

/** Watched pages, known by their keyboards: a page whose loads are counted is wrapped anew for each task. */
const watched = new WeakSet<Page['keyboard']>();

/** Throws `RateLimitError` on status 429 and every other failure as `safeGoto` does. */
export async function load(
  page: Page,
  url: string,
  site: LoginPlatform,
  options: SafeGotoOptions = {},
): Promise<void> {
  // A desktop browser asks whether to leave a page with unsent text, and loads nothing until answered.
  if (!watched.has(page.keyboard)) {
    watched.add(page.keyboard);
    page.on('dialog', (dialog) => {
      if (dialog.type() === 'beforeunload') dialog.accept().catch(() => {}); // another has answered it
    });
  }
  followRequests(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: 30_000, ...options }, site);
}

/** Whether the page was loaded lately. An older page does not show what the user has written since. */
export const isFresh = (page: Page): Promise<boolean> =>
  readPage(page, () => performance.now()).then(
    (age) => age < FRESH_MS,
    () => false,
  );
