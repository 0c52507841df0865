// Moving about the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress, safeGoto } from '../../browser/browser.ts';
import { leaveWithoutAsking } from '../dialogs.ts';

/** Strangers are led there, and people of whom the site wants to know more. */
export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/recover'];

/** Throws `RateLimitError` on status 429 and every other failure as `safeGoto` does. */
export async function open(
  page: Page,
  url: string,
  { timeout, drawMs }: { timeout: number; drawMs: number },
): Promise<void> {
  leaveWithoutAsking(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout }, 'facebook');
  await pause(drawMs);
}

export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
