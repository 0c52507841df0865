// Moves between the pages of the site, and notices when the site restricts the account.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isLoginAddress, RateLimitError } from '../../browser/browser.ts';
import { type LoadOptions, load } from '../loading.ts';
import { SendError } from '../outgoing.ts';
import { readPage } from '../page-functions.ts';
import { feedUrl } from './addresses.ts';

/** The site sends visitors to these pages when they are not logged in, or when it wants to check them. */
export const LOGGED_OUT_PATHS = ['/login', '/checkpoint', '/authwall', '/uas'];

const RESTRICTIONS =
  /security verification|verify your identity|unusual activity|temporarily restricted|invitation limit|weekly limit|captcha/i;

/** Parts of the page with posts, comments and messages, which can contain any words. */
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

/** The site restricts the account. Anything that agents do there now makes it worse. */
export class RestrictionError extends Error {
  /** Only the limit for invitations was reached. */
  readonly ofInvitations: boolean;

  /** `phrase` is what the site says. */
  constructor(phrase: string) {
    super(`LinkedIn safety stop: ${phrase}`);
    this.name = 'RestrictionError';
    this.ofInvitations = /invitation limit|weekly limit/i.test(phrase);
  }
}

/** Whether the site refuses to be read, regardless of the page. */
export const isObjection = (error: unknown): boolean =>
  error instanceof RestrictionError || error instanceof RateLimitError;

/**
 * Loads a page and gives it time. Throws a `RateLimitError` on status 429, a `RestrictionError` when the site
 * says that it restricts the account, and for any other failure the same errors as `safeGoto`.
 */
export async function navigate(
  page: Page,
  url: string,
  { settleMs = 3000, ...options }: LoadOptions & { settleMs?: number } = {},
): Promise<void> {
  await load(page, url, 'linkedin', options);
  await pause(settleMs);
  // A login page may contain the same words. Only the user can deal with that.
  const phrase = isLoginPage(page) ? undefined : await readRestriction(page);
  if (phrase) throw new RestrictionError(phrase);
}

/** Loads a page and stays on it as long as a reader would, unless the user is waiting for the result. */
export async function visit(page: Page, url: string, { isAwaited = false } = {}): Promise<void> {
  await navigate(page, url);
  // The login process also uses pages with this path.
  if (isLoginPage(page) && /\/checkpoint\/(?!lg\/)/.test(page.url())) {
    throw new RestrictionError((await readRestriction(page)) ?? 'checkpoint');
  }
  assertLoggedIn(page);
  if (isAwaited) return;
  const place = page.url();
  await pause(6000 + Math.random() * 11_000);
  assertPlace(page, place);
}

/** Throws when another page is open now, since the user may have clicked on something in the meantime. */
export function assertPlace(page: Page, place: string): void {
  const pathOf = (url: string) => new URL(url).pathname.replace(/\/+$/, '').toLowerCase();
  if (pathOf(page.url()) === pathOf(place)) return;
  throw new SendError('The page was taken elsewhere meanwhile. Nothing was done there.', 'other-page');
}

/** Opens the feed, where posts are written. */
export async function openFeed(page: Page): Promise<void> {
  await navigate(page, feedUrl, { timeout: 45_000, settleMs: 4000 });
  assertLoggedIn(page);
}

export function isLoginPage(page: Page): boolean {
  return isLoginAddress(page.url(), LOGGED_OUT_PATHS);
}

export function assertLoggedIn(page: Page): void {
  if (isLoginPage(page)) throw new SendError('Not logged in to LinkedIn', 'login_required');
}

/**
 * The words with which the site says that it restricts the account. Texts that people wrote are ignored,
 * unless `everywhere` is set.
 */
export async function readRestriction(page: Page, { everywhere = false } = {}): Promise<string | undefined> {
  const except = everywhere ? '' : WRITTEN_BY_PEOPLE;
  const text = await readPage(page, (dom, except) => dom.allText(undefined, except), except);
  return restrictionIn(text);
}

export const restrictionIn = (text: string): string | undefined => RESTRICTIONS.exec(text)?.[0];
