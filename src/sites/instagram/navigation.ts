// Moving about the site, and reading pages that it may replace at any moment.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError, safeGoto } from '../../browser/browser.ts';
import { leaveWithoutAsking } from '../dialogs.ts';
import { type Reader, readPage } from '../page-functions.ts';

const LOAD_MS = 30_000;
const AGAIN_MS = 1500;
const REPLACED = /execution context was destroyed|cannot find context|target closed|detached/i;

/**
 * Shows a page of the site and gives it time to draw itself. Throws `RateLimitError` also when the site wants
 * to know whether a person is there: both mean that the account should rest.
 */
export async function open(page: Page, url: string, drawMs: number): Promise<void> {
  leaveWithoutAsking(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS }, 'instagram');
  await pause(drawMs);
  if (pathOf(page).startsWith('/challenge')) {
    throw new RateLimitError('instagram', 'Instagram shows a challenge page');
  }
}

/** The site leads strangers to its login page. */
export function isLoginPage(page: Page): boolean {
  return /^\/(accounts\/)?login(\/|$)/.test(pathOf(page));
}

/** The site's own navigation can replace a page that is being read: then it is read once more. */
export async function readSettled<Arguments extends unknown[], Result>(
  page: Page,
  reader: Reader<Arguments, Result>,
  ...args: Arguments
): Promise<Result> {
  try {
    return await readPage(page, reader, ...args);
  } catch (error) {
    if (!REPLACED.test(String(error))) throw error;
    await pause(AGAIN_MS);
    return readPage(page, reader, ...args);
  }
}

/** A page that cannot be read gives nothing. Only that the account should rest concerns everybody. */
export async function orNothing<T>(read: () => Promise<T>): Promise<T | undefined> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return undefined;
  }
}

function pathOf(page: Page): string {
  return URL.parse(page.url())?.pathname ?? '';
}
