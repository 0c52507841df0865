// Lets the user log in inside the application: shows the login page as soon as no agent works on the view,
// and checks it until the user is logged in.

import type { Page } from 'puppeteer-core';
import { type Handlers, MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { pause } from './bounded.ts';
import {
  hasSessionCookie,
  isLoginAddress,
  isOnPlatform,
  type LoginPlatform,
  type Logins,
  loginPlatform,
  type PlatformLogins,
  sessionOf,
} from './logins.ts';
import type { BrowserPages, LoginPages } from './pages.ts';

const TELL_AFTER_MS = 1_500;
const LOAD_MS = 30_000;
const LOOK_EVERY_MS = 3_000;
const WAIT_MS = 15 * MINUTE;
/** Most sites lead whoever is logged in away from their login page before this many looks. */
const LOOKS_BEFORE_ASKING = 2;

const NOT_SEEN = 'Could not auto-detect login. If you ARE logged in, click "I’m logged in — verify" below.';
const NO_COOKIE = 'Still not seeing a login cookie. Please complete login in the browser tab.';

/** The user's turn on the shared view, during which runs wait. Created by the run queue. */
export interface UserBrowserSession {
  /** Resolves when the turn begins, or when the session ends or is refused before that. */
  ready: Promise<void>;
  /** True once it has ended, for whatever reason. */
  done: boolean;
  /** Automation is paused, so there is no queue to wait in, and no agent to disturb. */
  refused?: boolean;
}

export interface UserSessions {
  beginUserBrowserSession(options: { agentId?: string; label?: string }): UserBrowserSession;
  /** Ends the current session; with `only`, only if it is that one. True when a session was ended. */
  endUserBrowserSession(reason: string, only?: UserBrowserSession): boolean;
}

/** Sessions for when there is no run queue. The turn begins at once. */
export function createOpenSessions(): UserSessions {
  let held: UserBrowserSession | null = null;
  const end: UserSessions['endUserBrowserSession'] = (_reason, only) => {
    if (!held || (only && only !== held)) return false;
    held.done = true;
    held = null;
    return true;
  };
  return {
    beginUserBrowserSession() {
      end('superseded');
      held = { ready: Promise.resolve(), done: false };
      return held;
    },
    endUserBrowserSession: end,
  };
}

export interface InteractiveLoginOptions extends UserSessions {
  pages: LoginPages & Pick<BrowserPages, 'newHiddenPage'>;
  logins: Logins;
  platforms: PlatformLogins;
}

export interface InteractiveLogin {
  openLoginPage(platform: LoginPlatform, label?: string): Promise<boolean>;
  handlers: Handlers;
}

export function createInteractiveLogin(
  host: Host,
  { pages, logins, platforms, beginUserBrowserSession, endUserBrowserSession }: InteractiveLoginOptions,
): InteractiveLogin {
  async function openLoginPage(platform: LoginPlatform, label = `Log in to ${platforms[platform].name}`) {
    const askedAt = Date.now();
    const session = beginUserBrowserSession({ label });
    try {
      await waitForTurn(host, session);
      // The user left before the turn began, and the page still belongs to an agent.
      if (session.done && !session.refused) return false;
      host.showAgentBrowser(null, label, { askedAt, userOn: 'agent' });
      const room = await pages.enterLoginRoom();
      try {
        const { loginPage, loggedOutPaths } = platforms[platform];
        const cookieNow = async () => sessionOf(platforms[platform], await pages.cookies());
        const earlier = await cookieNow();
        let looks = 0;
        let isEarlierValid = false;
        await load(await room.page(), loginPage);
        const loggedIn = await waitForLogin(async () => {
          const page = await room.page();
          // After sleep or a crash the view is new and empty, so the login page is loaded again. Once the
          // session is over, the view belongs to an agent and must be left alone.
          if (!session.done && !/^https?:/.test(page.url())) await load(page, loginPage);
          // A site may have ended the earlier login without deleting its cookie. It then stays on its login page.
          if (earlier && isLoginAddress(page.url(), loggedOutPaths) && (await cookieNow()) === earlier) {
            // Some sites also show that page to people who are logged in.
            if (++looks === LOOKS_BEFORE_ASKING) {
              showsAccount(platform).then((answer) => {
                isEarlierValid = answer;
              });
            }
            return isEarlierValid;
          }
          return logins.isLoggedIn(platform, page);
        });
        logins.persistPlatformLoginStatus(platform, loggedIn, { source: 'login-flow' });
        return loggedIn;
      } finally {
        room.leave();
      }
    } finally {
      endUserBrowserSession('login-settled', session);
    }
  }

  /** Whether the site shows an account on its other pages. Looks out of the user's sight. Never rejects. */
  async function showsAccount(platform: LoginPlatform): Promise<boolean> {
    const { findAccount, loggedOutPaths } = platforms[platform];
    try {
      const { page, close } = await pages.newHiddenPage();
      try {
        const account = await findAccount?.(page);
        return account !== undefined && !isLoginAddress(page.url(), loggedOutPaths);
      } finally {
        await close();
      }
    } catch {
      return false;
    }
  }

  const login = (platform: LoginPlatform) => async () => {
    const { name } = platforms[platform];
    host.sendLog({ level: 'info', msg: `Opening ${name} login...` });
    try {
      const loggedIn = await openLoginPage(platform);
      return loggedIn ? { ok: true as const, error: null } : { ok: false as const, error: NOT_SEEN };
    } catch (error) {
      const { message } = error as Error;
      host.sendLog({ level: 'error', msg: `Browser error: ${message}` });
      return { ok: false as const, error: message };
    }
  };

  return {
    openLoginPage,
    handlers: {
      'open-browser-for-login': login('twitter'),
      'open-browser-for-instagram-login': login('instagram'),
      'open-browser-for-facebook-login': login('facebook'),
      'open-browser-for-linkedin-login': login('linkedin'),
      'open-browser-for-threads-login': login('threads'),
      'open-browser-for-reddit-login': login('reddit'),
      'confirm-login': async (key) => {
        const platform = loginPlatform(key);
        if (!platform) return { ok: false, error: NO_COOKIE };
        try {
          const { [platform]: wanted } = platforms;
          const isOpen = (await pages.openAddresses()).some((url) => isOnPlatform(wanted, url));
          // Without an open page of the platform there is nothing to check, and nothing to store on the
          // agents.
          if (!isOpen) return { ok: false, error: NO_COOKIE };
          const loggedIn = hasSessionCookie(wanted, await pages.cookies());
          logins.persistPlatformLoginStatus(platform, loggedIn, { source: 'manual-verify' });
          return loggedIn ? { ok: true } : { ok: false, error: NO_COOKIE };
        } catch (error) {
          return { ok: false, error: (error as Error).message };
        }
      },
    },
  };
}

async function waitForTurn(host: Host, { ready }: UserBrowserSession): Promise<void> {
  const timer = setTimeout(
    () =>
      host.sendLog({
        level: 'info',
        msg: 'An agent is finishing up — your login page opens as soon as it does.',
      }),
    TELL_AFTER_MS,
  );
  await ready.finally(() => clearTimeout(timer));
}

/** Ignores a slow page, and one that redirects at once because the user is logged in. */
async function load(page: Page, url: string): Promise<void> {
  try {
    await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS });
  } catch (error) {
    const { name, message } = error as Error;
    if (name !== 'TimeoutError' && !message.includes('net::ERR_ABORTED')) throw error;
  }
}

async function waitForLogin(isLoggedIn: () => Promise<boolean>): Promise<boolean> {
  const giveUpAt = Date.now() + WAIT_MS;
  for (let failures = 0; ; ) {
    try {
      if (await isLoggedIn()) return true;
      failures = 0;
    } catch (error) {
      // The view may be in the middle of being replaced, so a few failures are ignored.
      if (++failures > 2) throw error;
    }
    if (Date.now() + LOOK_EVERY_MS > giveUpAt) return false;
    await pause(LOOK_EVERY_MS);
  }
}
