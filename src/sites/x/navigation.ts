// Moves between the pages of the site.

import type { Page } from 'puppeteer-core';
import { isLoginAddress } from '../../browser/browser.ts';
import { type LoadOptions, load } from '../loading.ts';

export const LOGGED_OUT_PATHS = ['/login', '/i/flow', '/account/login_challenge'];

export const navigate = (page: Page, url: string, options?: LoadOptions): Promise<void> =>
  load(page, url, 'twitter', options);

/** The site redirects to its login page when nobody is logged in. */
export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}
