// Moving about the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress } from '../../browser/browser.ts';
import { load } from '../loading.ts';

/** The site sends strangers to these pages, and people whom it wants to check. */
export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/recover'];

export async function open(
  page: Page,
  url: string,
  { timeout, drawMs }: { timeout: number; drawMs: number },
): Promise<void> {
  await load(page, url, 'facebook', { timeout });
  await pause(drawMs);
}

export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
