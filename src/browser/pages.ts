// The functions of both browser modes: the application's own browser, and a desktop Chrome of the user.

import type { CookieData, Page } from 'puppeteer-core';

/** A page nobody sees, with the user's logins. `close` ends it; so does closing the page. */
export interface HiddenPage {
  page: Page;
  close(): Promise<void>;
}

/** For code that opens pages of its own. It must close each page when done, also after an error. */
export interface BrowserHandle {
  newPage(): Promise<Page>;
}

export type RecycleReason = 'not-painting' | 'stalled' | 'hard-cap' | 'nav-aborted' | 'resume';

/** Where the user logs in. */
export interface LoginRoom {
  /** The current page. Ask each time, since it may be replaced. */
  page(): Promise<Page>;
  /** Ends the login. The page stays as it is. */
  leave(): void;
}

export interface BrowserPages {
  /** Starts the browser and the agent view when they are missing. */
  ensureBrowserRunning(): Promise<void>;
  /**
   * The page that all agents share. Survives a crash or a lost connection. Closing it does nothing. Nothing
   * locks it here, so only use it during a turn of the run queue. Throws "In-app browser view not found.".
   */
  getAgentPage(): Promise<Page>;
  /**
   * The same page, checked to deliver pictures, and repaired or rebuilt if it did not. Warnings go to `log`.
   * Throws `BrowserNotPaintingError`.
   */
  getPaintingAgentPage(options?: { log?: (level: 'warn', msg: string) => void }): Promise<Page>;
  /** Ends the work on the agents' page: the user may use it again, and while hidden it costs nothing. */
  restAgentPage(): void;
  /** The agents' page for reading only. Does not take it away from the user or a working agent. */
  withAnyPage<T>(look: (page: Page) => Promise<T>): Promise<T>;
  /**
   * Replaces the agents' view by a new one with the same logins. All calls that wait for the old page fail at
   * once, which releases the browser from a run that hangs.
   */
  recycleView(reason: RecycleReason): Promise<void>;
  /** Opens a hidden page next to the shared one. Throws "Hidden browser page not found.". */
  newHiddenPage(): Promise<HiddenPage>;
  /**
   * The handle's `newPage` returns the agents' page while a visible task uses it, and otherwise a hidden one.
   */
  launchOrConnectBrowser(): Promise<BrowserHandle>;
  setTaskVisible(on: boolean): void;
  /** Call this before the computer sleeps. The next request for a page connects again. */
  forgetConnection(): Promise<void>;
  /** Closes the browser properly, so that it saves the logins. */
  shutDown(): Promise<void>;
}

/** What a login needs in addition. */
export interface LoginPages {
  enterLoginRoom(): Promise<LoginRoom>;
  /** Addresses of all open pages. */
  openAddresses(): Promise<string[]>;
  cookies(): Promise<CookieData[]>;
}
