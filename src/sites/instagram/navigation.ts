// Moving about the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress, RateLimitError } from '../../browser/browser.ts';
import { load } from '../loading.ts';
import { waitFor } from '../polling.ts';
import { homeUrl } from './addresses.ts';

const LOGIN = ['/login'];
const CHALLENGES = ['/challenge', '/checkpoint'];
export const LOGGED_OUT_PATHS = [...LOGIN, ...CHALLENGES];

/**
 * Opens a page of the site and gives it time to draw. Throws `RateLimitError` also when the site checks
 * whether a person is there: in both cases the account should rest.
 */
export async function open(page: Page, url: string, drawMs: number): Promise<void> {
  await load(page, url, 'instagram');
  await pause(drawMs);
  if (isLoginAddress(page.url(), CHALLENGES)) {
    throw new RateLimitError('instagram', 'Instagram shows a challenge page');
  }
}

export const openHome = (page: Page) => open(page, homeUrl, 3000);

/** The site leads strangers to its login page. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGIN);
}

/** Whether the site cannot be reached: the browser shows its own error page a moment after a failed load. */
export async function isUnreachable(page: Page): Promise<boolean> {
  const look = async () => page.url().startsWith('chrome-error:');
  return (await waitFor(look, { ms: 1000, everyMs: 250 })) === true;
}

/** Undefined when a page cannot be read. Throws only the error that says the account should rest. */
export async function orNothing<T>(read: () => Promise<T>): Promise<T | undefined> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return undefined;
  }
}
