// Opens an address. This is the same on every site.

import type { Page } from 'puppeteer-core';
import { type LoginPlatform, type SafeGotoOptions, safeGoto, showsTarget } from '../browser/browser.ts';
import { MINUTE } from '../shared/shared.ts';
import { readPage } from './page-functions.ts';
import { followRequests } from './requests.ts';

const FRESH_MS = 2 * MINUTE;

/**
 * Pages that already have a listener. They are identified by their keyboard, since a page whose loads are
 * counted gets a new wrapper for each task.
 */
const watched = new WeakSet<Page['keyboard']>();

export interface LoadOptions extends SafeGotoOptions {
  /** The page may show this address already. Then it is loaded again only if it is some minutes old. */
  mayBeOpen?: boolean;
}

/** Throws a `RateLimitError` on status 429, and for any other failure the same errors as `safeGoto`. */
export async function load(
  page: Page,
  url: string,
  site: LoginPlatform,
  { mayBeOpen = false, ...options }: LoadOptions = {},
): Promise<void> {
  if (mayBeOpen && showsTarget(page.url(), url) && (await isFresh(page))) return;
  // When a page contains unsent text, the browser asks whether to leave it, and loads nothing until that is
  // answered.
  if (!watched.has(page.keyboard)) {
    watched.add(page.keyboard);
    page.on('dialog', (dialog) => {
      if (dialog.type() === 'beforeunload') dialog.accept().catch(() => {}); // it was already answered
    });
  }
  followRequests(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: 30_000, ...options }, site);
}

/** Whether the page was loaded recently. An older page does not show what the user has written since. */
export const isFresh = (page: Page): Promise<boolean> =>
  readPage(page, () => performance.now()).then(
    (age) => age < FRESH_MS,
    () => false,
  );
