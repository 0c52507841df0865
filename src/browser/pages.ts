// What both ways of browsing offer: the application's own browser, and a desktop Chrome of the user.

import type { CookieData, Page } from 'puppeteer-core';

/** A page nobody sees, with the user's logins. `close` ends it; so does closing the page. */
export interface HiddenPage {
  page: Page;
  close(): Promise<void>;
}

/** For code that opens pages of its own. It closes each page when done, also after a failure. */
export interface BrowserHandle {
  newPage(): Promise<Page>;
}

export type RecycleReason = 'not-painting' | 'stalled' | 'hard-cap' | 'nav-aborted' | 'resume';

/** Where the user logs in. */
export interface LoginRoom {
  /** The page as it is now: it may have been replaced meanwhile. */
  page(): Promise<Page>;
  /** The login is over; the page stays as it is. */
  leave(): void;
}

export interface BrowserPages {
  /** Starts the browser and the agent view when they are missing. */
  ensureBrowserRunning(): Promise<void>;
  /**
   * The page that all agents share, also after a crash or a lost connection. Closing it does nothing. Nothing
   * here locks it: only take it during a turn of the run queue. Throws "In-app browser view not found.".
   */
  getAgentPage(): Promise<Page>;
  /**
   * The same page, proven to paint; repaired or rebuilt where needed. `log` gets the warnings.
   * Throws `BrowserNotPaintingError`.
   */
  getPaintingAgentPage(options?: { log?: (level: 'warn', msg: string) => void }): Promise<Page>;
  /** Ends the work on the agent page: the user may use it, and unseen it costs nothing. */
  restAgentPage(): void;
  /** Gives the agent page to look at, without taking it from the user or an agent at work there. */
  withAnyPage<T>(look: (page: Page) => Promise<T>): Promise<T>;
  /**
   * Replaces the agent view by a new one with the same logins. Every call that still waits for the old
   * page fails at once, which is how a hung run lets go of the browser.
   */
  recycleView(reason: RecycleReason): Promise<void>;
  /** Opens a hidden page beside the shared one. Throws "Hidden browser page not found.". */
  newHiddenPage(): Promise<HiddenPage>;
  /** Gives a handle: its `newPage` is the agent page while a visible task holds it, else a hidden one. */
  launchOrConnectBrowser(): Promise<BrowserHandle>;
  setTaskVisible(on: boolean): void;
  /** Before the computer sleeps: the next request for a page connects again. */
  forgetConnection(): Promise<void>;
  /** Ends the browser politely, so that logins reach the disk. */
  shutDown(): Promise<void>;
}

/** What logging in needs besides. */
export interface LoginPages {
  enterLoginRoom(): Promise<LoginRoom>;
  /** Addresses of all open pages. */
  openAddresses(): Promise<string[]>;
  cookies(): Promise<CookieData[]>;
}
