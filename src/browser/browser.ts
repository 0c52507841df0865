// The one browser in which the user is logged in and the agents work. Decides who gets which page, shows
// pages in the window, keeps them working, and knows where the user is logged in.

import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { type AppWindow, createBackgroundBrowser, profileFolder } from '../platform/platform.ts';
import type { Handlers } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { createExternalPages } from './external.ts';
import { createInAppPages } from './in-app.ts';
import { createInteractiveLogin, createOpenSessions, type UserSessions } from './interactive-login.ts';
import { linkRequests } from './links.ts';
import {
  createLogins,
  type LoginPlatform,
  type Logins,
  loginPlatform,
  type PlatformLogins,
} from './logins.ts';
import { EXTERNAL_PROFILE, migrateLogins } from './migration.ts';
import type { BrowserPages } from './pages.ts';
import { createTrialView, type TrialView } from './trial-view.ts';
import { chromeUserAgent } from './user-agent.ts';

export { capturePage, enableFocusEmulation } from '../platform/platform.ts';
export { withCdpTimeout } from './bounded.ts';
export type { UserBrowserSession, UserSessions } from './interactive-login.ts';
export {
  isLoginAddress,
  isOnPlatform,
  type LoginPlatform,
  loginPlatform,
  type PlatformLogin,
  sessionOf,
} from './logins.ts';
export { type NavAbortStreak, navAbortStreak } from './nav-abort-streak.ts';
export {
  isNavigationAbort,
  NavigationAbortedError,
  RateLimitError,
  type SafeGotoOptions,
  safeGoto,
  showsTarget,
} from './navigation.ts';
export type { BrowserHandle, HiddenPage } from './pages.ts';

const DEBUG_PORT = 19_800;

export interface AgentBrowser extends BrowserPages, Omit<Logins, 'isLoggedIn' | 'checkAgentLoginOnPage'> {
  /** True when agents control the user's own desktop Chrome instead of the views here. */
  legacy: boolean;

  /** Shows the agents' page in the window, in the area that the window's page reserves for the browser. */
  showAgentView(): void;
  /** Shows the page for links that the user opens, in the same area, and returns it. */
  showUserView(): Promise<Page>;
  /** Removes the view from the window. Its page continues to work. */
  hide(): void;
  /** Call this before the window loads another page. Hides the view and ends the display of tasks. */
  hideBrowserOverlay(): void;

  /** Runs the work of a trial. Until it ends, nobody else gets the agents' page. */
  duringTrial: TrialView['duringTrial'];

  /** Shows the login page and waits until the user is logged in, at most 15 minutes. */
  openLoginPage(platform: LoginPlatform, label?: string): Promise<boolean>;
  /** Copies the logins of the external browser that earlier versions used, once. Never fails. */
  migrateLogins(): Promise<void>;

  /** Whether the browser has a network that leads anywhere. False while it does not run. */
  hasNetwork(): Promise<boolean>;
  /** The browser's user agent, for requests made outside of it. */
  buildChromeUA(): string;
  handlers: Handlers;
}

export interface AgentBrowserOptions extends Partial<UserSessions> {
  /** The application's window, while it is open. */
  window(): AppWindow | null | undefined;
  /** How to recognise a login on each platform. */
  platforms: PlatformLogins;
  /** The user is typing on the agents' page. */
  onWriting?(): void;
}

export function createBrowser(host: Host, options: AgentBrowserOptions): AgentBrowser {
  const { platforms } = options;
  const { store } = host;
  const open = createOpenSessions();
  const sessions: UserSessions = {
    beginUserBrowserSession: options.beginUserBrowserSession ?? open.beginUserBrowserSession,
    endUserBrowserSession: options.endUserBrowserSession ?? open.endUserBrowserSession,
  };
  const port = Number(process.env.TARVO_DEBUG_PORT) || DEBUG_PORT;
  const legacy = process.env.TARVO_LEGACY_BROWSER === '1';
  const background = createBackgroundBrowser({
    profileDir: profileFolder(store.userDataDir, 'tarvo-browser'),
    port,
    clipboardSites: Object.values(platforms).flatMap(({ hosts }) =>
      hosts.flatMap((name) => [`https://${name}`, `https://www.${name}`]),
    ),
  });
  const external = createExternalPages({ profileDir: join(store.dataDir, EXTERNAL_PROFILE), port });
  const inApp = createInAppPages(host, background, options);
  const pages = legacy ? external : inApp;
  const logins = createLogins(host, platforms);
  const login = createInteractiveLogin(host, { pages, logins, platforms, ...sessions });
  const trial = createTrialView(inApp.display, inApp.showTaskWhile, sessions, inApp.restAgentPage);

  const hide = () => {
    inApp.display.setBounds(null).catch(() => {}); // the window has gone
  };
  const showAgentView = () => {
    if (!legacy) inApp.display.display('agent');
  };
  const refused = { ok: false, legacy: true } as const;

  return {
    ...pages,
    legacy,
    showAgentView,
    showUserView: pages.showUserView,
    duringTrial: trial.duringTrial,
    hide,
    hideBrowserOverlay() {
      if (legacy) return;
      trial.forget();
      inApp.display.display('agent');
      hide();
    },
    missingLogin: logins.missingLogin,
    persistPlatformLoginStatus: logins.persistPlatformLoginStatus,
    openLoginPage: login.openLoginPage,
    async migrateLogins() {
      if (!legacy) await migrateLogins(host, background, port + 1);
    },
    hasNetwork: background.hasNetwork,
    buildChromeUA: () => chromeUserAgent(background.version()),
    handlers: {
      ...login.handlers,
      ...linkRequests(host, pages),
      'show-agent-view'() {
        showAgentView();
        return { ok: true };
      },
      async 'set-browser-bounds'(bounds) {
        if (legacy) return refused;
        await inApp.display.setBounds(bounds && bounds.width > 0 && bounds.height > 0 ? bounds : null);
        return { ok: true };
      },
      'set-trial-browser'(on) {
        if (legacy) return refused;
        if (on) trial.begin();
        else {
          trial.end();
          hide();
        }
        return { ok: true };
      },
      async 'check-agent-login'(agentId) {
        const agent = findAgent(store, agentId);
        if (!agent) return { ok: false, error: 'Agent not found' };
        if (!loginPlatform(agent.platform)) {
          return { ok: true, required: false, platform: null, loggedIn: null };
        }
        try {
          return await pages.withAnyPage((page) =>
            logins.checkAgentLoginOnPage(agent, page, 'mcp-preflight'),
          );
        } catch (error) {
          return { ok: false, error: (error as Error).message };
        }
      },
    },
  };
}
