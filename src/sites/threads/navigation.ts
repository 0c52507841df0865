// Moves between the pages of the site.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, type SafeGotoOptions } from '../../browser/browser.ts';
import { load } from '../loading.ts';

export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/challenge'];

export const navigate = (page: Page, url: string, options?: SafeGotoOptions): Promise<void> =>
  load(page, url, 'threads', options);

/** The site sends visitors to these pages when they are not logged in, or when it wants to check them. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
