// Moving about the site, and noticing when it does not want that.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress, RateLimitError, type SafeGotoOptions } from '../../browser/browser.ts';
import { load } from '../loading.ts';
import { SendError } from '../outgoing.ts';
import { readPage } from '../page-functions.ts';
import { feedUrl } from './addresses.ts';

/** Strangers are led there, and people whom the site checks. */
export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/authwall', '/uas'];

const RESTRICTIONS =
  /security verification|verify your identity|unusual activity|temporarily restricted|invitation limit|weekly limit|captcha/i;

/** Posts, comments and messages hold any words. */
const WRITTEN_BY_PEOPLE = [
  '[data-testid="lazy-column"]',
  '[role="listitem"]',
  '.feed-shared-update-v2',
  '[data-urn]',
  'article',
  '.comments-comments-list',
  '.msg-overlay-conversation-bubble',
  '.msg-s-message-list',
  '.feed-identity-module',
  '[contenteditable]',
  'textarea',
].join(', ');

/** The site restricts the account: whatever agents do there now makes it worse. */
export class RestrictionError extends Error {
  constructor(phrase: string) {
    super(`LinkedIn safety stop: ${phrase}`);
    this.name = 'RestrictionError';
  }
}

/** The site does not want to be read any more, whatever page it was. */
export const isObjection = (error: unknown): boolean =>
  error instanceof RestrictionError || error instanceof RateLimitError;

/**
 * Loads a page and gives it time. Throws `RateLimitError` on status 429, `RestrictionError` when the site says that
 * it restricts the account, and every other failure as `safeGoto` does.
 */
export async function navigate(
  page: Page,
  url: string,
  { settleMs = 3000, ...options }: SafeGotoOptions & { settleMs?: number } = {},
): Promise<void> {
  await load(page, url, 'linkedin', options);
  await pause(settleMs);
  // A login page may ask for the same: that is up to the user.
  const phrase = isLoginPage(page) ? undefined : await readRestriction(page);
  if (phrase) throw new RestrictionError(phrase);
}

/** Loads a page to read it, and takes the time that a reader would; none where the user himself sits there and waits. */
export async function visit(page: Page, url: string, { isAwaited = false } = {}): Promise<void> {
  await navigate(page, url);
  // Logging in leads over pages of that name, too.
  if (isLoginPage(page) && /\/checkpoint\/(?!lg\/)/.test(page.url())) {
    throw new RestrictionError((await readRestriction(page)) ?? 'checkpoint');
  }
  demandLogin(page);
  if (isAwaited) return;
  const place = page.url();
  await pause(6000 + Math.random() * 11_000);
  demandPlace(page, place);
}

/** Whoever watches may click on something meanwhile, and the page is somewhere else then. */
export function demandPlace(page: Page, place: string): void {
  const pathOf = (url: string) => new URL(url).pathname.replace(/\/+$/, '').toLowerCase();
  if (pathOf(page.url()) === pathOf(place)) return;
  throw new SendError('The page was taken elsewhere meanwhile. Nothing was done there.', 'other-page');
}

/** The feed, where posts are written. */
export async function openFeed(page: Page): Promise<void> {
  await navigate(page, feedUrl, { timeout: 45_000, settleMs: 4000 });
  demandLogin(page);
}

export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}

export function demandLogin(page: Page): void {
  if (isLoginPage(page)) throw new SendError('Not logged in to LinkedIn', 'login_required');
}

/**
 * By which words the site says that it restricts the account. What people write on the page is left out, unless
 * `everywhere` is asked for.
 */
export async function readRestriction(page: Page, { everywhere = false } = {}): Promise<string | undefined> {
  const except = everywhere ? '' : WRITTEN_BY_PEOPLE;
  const text = await readPage(page, (dom, except) => dom.allText(undefined, except), except);
  return restrictionIn(text);
}

export const restrictionIn = (text: string): string | undefined => RESTRICTIONS.exec(text)?.[0];
