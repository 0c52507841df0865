// Finds out whether the user is logged in on a platform, and stores that on every agent that works there.

import type { Page } from 'puppeteer-core';
import { type Agent, type PlatformKey, platformChannel, type SiteAccount } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { withCdpTimeout } from './bounded.ts';

/** A platform on which the user has one login that all its agents share. */
export type LoginPlatform = 'twitter' | 'instagram' | 'facebook' | 'linkedin' | 'threads' | 'reddit';

export interface PlatformLogin {
  name: string;
  /** The platform's domains; their subdomains count too. */
  hosts: string[];
  loginPage: string;
  /** The cookie that only a logged-in browser has. */
  cookie: string;
  /** The cookie with the name under which the user writes, for logins that have several names. */
  nameCookie?: string;
  /** Where a logged-out user is led to; see `isLoginAddress`. */
  loggedOutPaths: string[];
  /** Whether the page looks the way only logged-in users see it. */
  isLoggedInPage(page: Page): Promise<boolean>;
  /** The account that is logged in, if the page shows it. Loads nothing. */
  readAccount?(page: Page): Promise<SiteAccount | undefined>;
  /** Like `readAccount`, but loads the page that shows the account. */
  findAccount?(page: Page): Promise<SiteAccount | undefined>;
  /**
   * Whether the name in the agent's settings means this account. For sites that write names in several ways.
   */
  isAccount?(account: SiteAccount, own: string): boolean;
}

export type PlatformLogins = Record<LoginPlatform, PlatformLogin>;

export type LoginCheck =
  | { ok: true; platform: LoginPlatform; loggedIn: boolean; checkedAt: string; required: true }
  | { ok: true; platform: null; loggedIn: null; required: false };

const LOOK_MS = 5_000;
const PLATFORMS: LoginPlatform[] = ['instagram', 'linkedin', 'threads', 'reddit', 'facebook'];

/**
 * The platform whose login an agent of this kind uses; undefined when it needs none. The oldest agents have
 * no platform; they are on X.
 */
export function loginPlatform(key: PlatformKey | undefined): LoginPlatform | undefined {
  const channel = key ? platformChannel(key) : 'x';
  return channel === 'x' ? 'twitter' : PLATFORMS.find((platform) => platform === channel);
}

export interface Logins {
  /** Checks the session cookie if possible, otherwise what the page shows. */
  isLoggedIn(platform: LoginPlatform, page: Page): Promise<boolean>;
  /**
   * Whether the user is logged in on this agent's platform. Also stores the result on every agent of that
   * platform.
   */
  checkAgentLoginOnPage(
    agent: Pick<Agent, 'platform'> | PlatformKey,
    page: Page,
    source: string,
  ): Promise<LoginCheck>;
  /**
   * The platform on which the user has to log in before this agent can continue; undefined if no login is
   * missing. All work for agents is checked here, so that no missing login is overlooked.
   */
  missingLogin(
    agent: Pick<Agent, 'platform'>,
    page: Page,
    source: string,
  ): Promise<LoginPlatform | undefined>;
  persistPlatformLoginStatus(
    platform: LoginPlatform,
    loggedIn: boolean,
    options: { source: string },
  ): { ok: true; platform: LoginPlatform; loggedIn: boolean; checkedAt: string };
}

export function createLogins(host: Host, platforms: PlatformLogins): Logins {
  const logins: Logins = {
    async isLoggedIn(platform, page) {
      const login = platforms[platform];
      if (hasSessionCookie(login, await page.browserContext().cookies())) return true;
      if (!isOnPlatform(login, page.url()) || isLoginAddress(page.url(), login.loggedOutPaths)) return false;
      // A page that is just navigating, or does not answer, proves no login.
      return withCdpTimeout(() => login.isLoggedInPage(page), LOOK_MS, 'login check').catch(() => false);
    },

    async checkAgentLoginOnPage(agent, page, source) {
      const platform = loginPlatform(typeof agent === 'string' ? agent : agent.platform);
      if (!platform) return { ok: true, required: false, platform: null, loggedIn: null };
      const loggedIn = await logins.isLoggedIn(platform, page);
      return { ...logins.persistPlatformLoginStatus(platform, loggedIn, { source }), required: true };
    },

    async missingLogin(agent, page, source) {
      const login = await logins.checkAgentLoginOnPage(agent, page, source);
      return login.required && !login.loggedIn ? login.platform : undefined;
    },

    persistPlatformLoginStatus(platform, loggedIn, { source }) {
      const checkedAt = new Date().toISOString();
      const agents = host.store.loadAgents();
      const affected = agents.filter((agent) => loginPlatform(agent.platform) === platform);
      for (const agent of affected) {
        Object.assign(agent, { loggedIn, loginCheckedAt: checkedAt, loginStatusSource: source });
        if (loggedIn) agent.lastLoggedInAt = checkedAt;
      }
      if (affected.length > 0) {
        host.store.saveAgents(agents);
        host.broadcastCalendarUpdate({ agentsChanged: true });
      }
      return { ok: true, platform, loggedIn, checkedAt };
    },
  };
  return logins;
}

interface Cookie {
  name: string;
  value: string;
  domain: string;
}

export const hasSessionCookie = (login: PlatformLogin, cookies: Cookie[]): boolean =>
  sessionOf(login, cookies) !== '';

/** A text that is different for each login, and for each name of a login; empty without a login. */
export function sessionOf({ loginPage, cookie, nameCookie }: PlatformLogin, cookies: Cookie[]): string {
  const { hostname } = new URL(loginPage);
  // A cookie that is only valid for the platform's former domain does not count as a login.
  const read = (wanted?: string) =>
    cookies.find(
      ({ name, value, domain }) =>
        name === wanted && value !== '' && isUnder([domain.replace(/^\./, '')], hostname),
    )?.value;
  const session = read(cookie);
  return session ? `${session} ${read(nameCookie) ?? ''}` : '';
}

/**
 * Whether the address contains one of `loggedOutPaths`. Names of people, groups and tags can look similar.
 */
export function isLoginAddress(address: string, loggedOutPaths: string[]): boolean {
  const path = URL.parse(address)?.pathname ?? '';
  const places = loggedOutPaths.join('|');
  return new RegExp(`(?<!/(tags|groups|in|company))(${places})(/|\\.php|$)`).test(path);
}

/** Whether one of the platforms asks for a login here. */
export const isLoginPage = (platforms: PlatformLogins, url: string): boolean =>
  Object.values(platforms).some(
    (login) => isOnPlatform(login, url) && isLoginAddress(url, login.loggedOutPaths),
  );

export function isOnPlatform({ hosts }: PlatformLogin, url: string): boolean {
  return URL.canParse(url) && isUnder(hosts, new URL(url).hostname);
}

const isUnder = (hosts: string[], name: string) =>
  hosts.some((host) => name === host || name.endsWith(`.${host}`));
