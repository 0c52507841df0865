// Moving between the pages of the site.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress } from '../../browser/browser.ts';
import { type LoadOptions, load } from '../loading.ts';

/** The site sends visitors to these pages when they are not logged in, or when it wants to check them. */
export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/recover'];

export async function open(
  page: Page,
  url: string,
  { drawMs, ...options }: LoadOptions & { drawMs: number },
): Promise<void> {
  await load(page, url, 'facebook', options);
  await pause(drawMs);
}

export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
