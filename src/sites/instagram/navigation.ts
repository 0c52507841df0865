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
 * Shows a page of the site and gives it time to draw itself. Throws `RateLimitError` also when the site wants
 * to know whether a person is there: both mean that the account should rest.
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

/** Whether nothing of the site can be had: the browser shows a page of its own a moment after a load has failed. */
export async function isUnreachable(page: Page): Promise<boolean> {
  const look = async () => page.url().startsWith('chrome-error:');
  return (await waitFor(look, { ms: 1000, everyMs: 250 })) === true;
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
