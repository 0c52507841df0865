// Moving about the site.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, type SafeGotoOptions } from '../../browser/browser.ts';
import { load } from '../loading.ts';

export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/challenge'];

export const navigate = (page: Page, url: string, options?: SafeGotoOptions): Promise<void> =>
  load(page, url, 'threads', options);

/** The site sends strangers to these pages, and people whom it wants to check. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
