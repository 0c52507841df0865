// Moving between the pages of the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress, RateLimitError } from '../../browser/browser.ts';
import { load } from '../loading.ts';
import { unlessMistaken } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { homeUrl } from './addresses.ts';

const LOGIN = ['/login'];
const CHALLENGES = ['/challenge', '/checkpoint'];
export const LOGGED_OUT_PATHS = [...LOGIN, ...CHALLENGES];

/**
 * Opens a page of the site and gives it time to load. Throws a `RateLimitError` for a rate limit, and also
 * when the site checks whether the user is human: in both cases the account should rest.
 */
export async function open(page: Page, url: string, drawMs: number): Promise<void> {
  await load(page, url, 'instagram');
  await pause(drawMs);
  if (isLoginAddress(page.url(), CHALLENGES)) {
    throw new RateLimitError('instagram', 'Instagram shows a challenge page');
  }
}

export const openHome = (page: Page) => open(page, homeUrl, 3000);

/** The site redirects to its login page when nobody is logged in. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGIN);
}

/** Whether the site cannot be reached. The browser shows its own error page a moment after a failed load. */
export async function isUnreachable(page: Page): Promise<boolean> {
  const look = async () => page.url().startsWith('chrome-error:');
  return (await waitFor(look, { ms: 1000, everyMs: 250 })) === true;
}

/**
 * Resolves to undefined when a page cannot be read. Only a `RateLimitError` is thrown, since the account
 * should rest then.
 */
export async function undefinedIfUnreadable<T>(read: () => Promise<T>): Promise<T | undefined> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return unlessMistaken(undefined)(error);
  }
}
