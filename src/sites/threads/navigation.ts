// Moving about the site.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, type SafeGotoOptions, safeGoto } from '../../browser/browser.ts';
import { leaveWithoutAsking } from '../dialogs.ts';

export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/challenge'];

/** Throws `RateLimitError` on status 429 and every other failure as `safeGoto` does. */
export async function navigate(page: Page, url: string, options: SafeGotoOptions = {}): Promise<void> {
  leaveWithoutAsking(page);
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: 30_000, ...options }, 'threads');
}

/** The site leads strangers there, and people of whom it wants to know more. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
