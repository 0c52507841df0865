// Opens an address. This is the same on every site.

import type { Page } from 'puppeteer-core';
import { type SafeGotoOptions, safeGoto, showsTarget } from '../browser/browser.ts';
import { MINUTE } from '../shared/shared.ts';
import { readPage } from './page-functions.ts';
import { followRequests } from './requests.ts';

const FRESH_MS = MINUTE;

/**
 * Pages that already have a listener. They are identified by their keyboard, since a page whose loads are
 * counted gets a new wrapper for each task.
 */
const watched = new WeakSet<Page['keyboard']>();

/** The address that was loaded last on a page, if an agent has only read there since. */
const justRead = new WeakMap<Page['keyboard'], string>();

export interface LoadOptions extends SafeGotoOptions {
  /** The agent reads a post which it may answer next. */
  isForReading?: boolean;
  /**
   * The agent answers a post. If it has just read it on this page, and has written nothing there, the page is not
   * loaded again.
   */
  mayBeOpen?: boolean;
}

/** Throws a `RateLimitError` on status 429, and for any other failure the same errors as `safeGoto`. */
export async function load(
  page: Page,
  url: string,
  site: string,
  { isForReading = false, mayBeOpen = false, ...options }: LoadOptions = {},
): Promise<void> {
  const isRead = justRead.get(page.keyboard) === url;
  justRead.delete(page.keyboard);
  if (mayBeOpen && isRead && showsTarget(page.url(), url) && (await isFresh(page))) return;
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
  if (isForReading) justRead.set(page.keyboard, url);
}

/** How the server answered when the page was loaded, such as 200 or 503; 0 if nobody knows. */
export const readStatus = (page: Page): Promise<number> =>
  readPage(page, () => {
    const [load] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    return load?.responseStatus ?? 0;
  });

/** Whether the page was loaded recently. An older page does not show what the user has written since. */
export const isFresh = (page: Page): Promise<boolean> =>
  readPage(page, () => performance.now()).then(
    (age) => age < FRESH_MS,
    () => false,
  );
