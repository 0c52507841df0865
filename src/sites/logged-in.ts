// The account with which the user is logged in on a site. Few pages show it, so it is remembered until the
// user logs out.

import type { BrowserContext, Page } from 'puppeteer-core';
import {
  isLoginAddress,
  isOnPlatform,
  type LoginPlatform,
  type PlatformLogin,
  sessionOf,
} from '../browser/browser.ts';
import { HOUR, type Ms, type SiteAccount } from '../shared/shared.ts';
import { load, readStatus } from './loading.ts';
import { platformLogins } from './logins.ts';
import { SendError } from './outgoing.ts';
import { readPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

/** How long a site takes to lead whoever is logged in away from its login page. */
const LED_AWAY_MS = 10_000;

interface Known {
  session: string;
  account?: SiteAccount;
  /** When we last asked the site for the account. */
  askedAt?: Ms;
}

const logins = new WeakMap<BrowserContext, Map<LoginPlatform, Known>>();

export interface Moment {
  /** We may leave the current page and open the one that shows the account. */
  mayLeave?: boolean;
  /** The page may have been open for a long time, and may show an account that was logged in before. */
  isOld?: boolean;
}

/**
 * The account; undefined when the site does not show it. Throws when the user has logged in again since we
 * last asked the site, and the page must not be left.
 */
export async function loggedInAs(
  page: Page,
  platform: LoginPlatform,
  { mayLeave = false, isOld = false }: Moment = {},
): Promise<SiteAccount | undefined> {
  const login = platformLogins[platform];
  const session = await readSession(page, login).catch(() => '');
  const known = session ? knownIn(page.browserContext()) : new Map<LoginPlatform, Known>();
  const before = known.get(platform);
  const isSame = before?.session === session;
  if (before && !isSame && isOld && !mayLeave) {
    throw new SendError(`You have logged in to ${login.name} anew while this was written.`, 'other-account');
  }
  const isTrusted = isSame || !isOld || !mayLeave;
  const shown = isTrusted ? await readShown(page, login).catch(() => undefined) : undefined;
  const kept = isSame ? before.account : undefined;
  const isOther = kept !== undefined && shown !== undefined && shown.name !== kept.name;
  let account = kept && !isOther ? { ...kept, ...shown } : shown;
  let askedAt = isSame ? before.askedAt : undefined;
  // Some pages show only a name, while the agent's settings may contain another identifier of the account.
  const isWhole = account !== undefined && (account.id !== undefined || !login.isAccount);
  const isAsked = Date.now() - (askedAt ?? 0) < HOUR;
  if (session && mayLeave && ((isOther && isOld) || !(isWhole || isAsked))) {
    account = (await login.findAccount?.(page)) ?? account;
    askedAt = Date.now();
  }
  if (account || askedAt) known.set(platform, { session, account, askedAt });
  return account;
}

async function readShown(page: Page, login: PlatformLogin): Promise<SiteAccount | undefined> {
  return isOnPlatform(login, page.url()) ? login.readAccount?.(page) : undefined;
}

async function readSession(page: Page, login: PlatformLogin): Promise<string> {
  return sessionOf(login, await page.browserContext().cookies());
}

function knownIn(context: BrowserContext): Map<LoginPlatform, Known> {
  const known = logins.get(context) ?? new Map<LoginPlatform, Known>();
  logins.set(context, known);
  return known;
}

/** All usual pages of a site show who is logged in. */
export async function isUsualPage(page: Page, platform: LoginPlatform): Promise<boolean> {
  const login = platformLogins[platform];
  return (await login.isLoggedInPage(page)) || (await login.readAccount?.(page)) !== undefined;
}

/** Loads the login page: a site may have ended the login without deleting its cookie, and show others to everybody. */
export async function hasLoginEnded(page: Page, platform: LoginPlatform): Promise<boolean> {
  const { loginPage, loggedOutPaths } = platformLogins[platform];
  await load(page, loginPage, platform);
  return !(await waitFor(async () => !isLoginAddress(page.url(), loggedOutPaths), { ms: LED_AWAY_MS }));
}

/**
 * Throws if the login has ended. Ask it after something has failed: what strangers do not see seems to be missing.
 */
export async function assertLoggedIn(page: Page, platform: LoginPlatform): Promise<void> {
  const isWell = async () => (await readStatus(page)) < 400;
  const read = () => readPage(page, (dom) => dom.allText());
  const isForStrangers = async () => {
    const login = platformLogins[platform];
    const address = page.url();
    if (!isOnPlatform(login, address) || (await isUsualPage(page, platform))) return false;
    const shown = await read();
    if (!(await isWell()) || !(await hasLoginEnded(page, platform)) || !(await isWell())) return false;
    if (isLoginAddress(address, login.loggedOutPaths) || (await read()) !== shown) return true;
    // New terms that the user has to accept can stand in place of every page, also of the one for the login.
    await load(page, address, platform);
    return false;
  };
  // A page that does not load proves nothing.
  if (await isForStrangers().catch(() => false)) throw notLoggedIn(platform);
}

export const notLoggedIn = (platform: LoginPlatform): SendError =>
  new SendError(`Not logged in to ${platformLogins[platform].name}`, 'login_required');
