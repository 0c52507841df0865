// Moving about the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { safeGoto } from '../../browser/browser.ts';
import { leaveWithoutAsking } from '../dialogs.ts';

/** Parts of the paths that strangers are led to, and people of whom the site wants to know more. */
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
  const pathname = URL.parse(page.url())?.pathname ?? '';
  // Groups and people can be called like that, too.
  return LOGGED_OUT_PATHS.some((path) => pathname.includes(path)) && !/^\/groups\//.test(pathname);
}
