// The one browser in which the user is logged in and the agents work: who gets which page, how it is
// shown in the window, how it is kept working, and where the user is logged in.

import type { Page } from 'puppeteer-core';
import type { Agent, PlatformKey } from '../shared/shared.ts';

export { CdpTimeoutError, withCdpTimeout } from './bounded.ts';
export { type NavAbortStreak, navAbortStreak } from './nav-abort-streak.ts';
export {
  isNavigationAbort,
  NavigationAbortedError,
  RateLimitError,
  type SafeGotoOptions,
  safeGoto,
} from './navigation.ts';
export { BrowserNotPaintingError } from './painting.ts';

/** A platform on which the user has one login that all its agents share. */
export type LoginPlatform = 'twitter' | 'instagram' | 'facebook' | 'linkedin' | 'threads' | 'reddit';

/** A page nobody sees, with the user's logins. `close` ends it; so does closing the page. */
export interface HiddenPage {
  page: Page;
  close(): Promise<void>;
}

/** What code that opens pages of its own is given. Pages are closed when done, also after a failure. */
export interface BrowserHandle {
  newPage(): Promise<Page>;
}

/** The person holds the shared view, and runs wait. Made by the run queue. */
export interface UserBrowserSession {
  /** Settles when the turn has come, or when the session ended before that. */
  ready: Promise<void>;
  /** True once it has ended, for whatever reason. */
  done: boolean;
}

export type LoginCheck =
  | { ok: true; platform: LoginPlatform; loggedIn: boolean; checkedAt: string; required: true }
  | { ok: true; platform: null; loggedIn: null; required: false };

export type RecycleReason = 'not-painting' | 'stalled' | 'hard-cap' | 'nav-aborted' | 'resume';

export interface AgentBrowser {
  /** True when agents drive a desktop Chrome of the user in place of the views here. */
  legacy: boolean;

  /** Starts the browser and the agent view when they are missing. */
  ensureBrowserRunning(): Promise<void>;
  /**
   * The page that all agents share, also after a crash or a lost connection. Closing it does nothing.
   * Nothing here locks it: whoever takes it has the turn of the run queue.
   * Throws "In-app browser view not found.".
   */
  getAgentPage(): Promise<Page>;
  /**
   * The same page, proven to paint; repaired or rebuilt where needed. `log` gets the warnings.
   * Throws `BrowserNotPaintingError`.
   */
  getPaintingAgentPage(options?: { log?: (level: 'warn', msg: string) => void }): Promise<Page>;
  /** The work on the agent page is over: a page that nobody looks at stops painting and costs nothing. */
  restAgentPage(): void;
  /**
   * Replaces the agent view by a new one with the same logins. Every call that still waits for the old
   * page fails at once, which is how a hung run lets go of the browser.
   */
  recycleView(reason: RecycleReason): Promise<void>;
  /** A page of its own beside the shared one. Throws "Hidden browser page not found.". */
  newHiddenPage(): Promise<HiddenPage>;
  /** Its `newPage` gives the agent page while a visible task holds it, else a new hidden page. */
  launchOrConnectBrowser(): Promise<BrowserHandle>;
  setTaskVisible(on: boolean): void;
  /** JPEG as base64, of the whole view or of a rectangle in page pixels. Never hangs. */
  capturePage(
    page: Page,
    options?: { quality?: number; clip?: { x: number; y: number; width: number; height: number } },
  ): Promise<string>;

  /** Makes the agent view the one that the window shows where the page has room for it. */
  showAgentView(): void;
  /** The same for the page of links that the user opens, which it gives. */
  showUserView(): Promise<Page>;
  /** Takes the view off the window; its page goes on working. */
  hide(): void;
  /** Before the window loads another page: nothing is shown there, and no task is visible. */
  hideBrowserOverlay(): void;

  /** Whether the user is logged in where this agent works; kept on every agent of that platform. */
  checkAgentLoginOnPage(agent: Agent | PlatformKey, page: Page, source: string): Promise<LoginCheck>;
  persistPlatformLoginStatus(
    platform: LoginPlatform,
    loggedIn: boolean,
    options: { source: string },
  ): { ok: true; platform: LoginPlatform; loggedIn: boolean; checkedAt: string };
  /** Shows the login page and waits until the user is logged in, at most 15 minutes. */
  openLoginPage(platform: LoginPlatform, label?: string): Promise<boolean>;

  /** Before the computer sleeps: the next request for a page connects again. */
  forgetConnection(): void;
  /** Ends the browser politely, so that logins reach the disk. */
  shutDown(): Promise<void>;
}
