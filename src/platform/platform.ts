// The desktop: the application's window, the agents' browser process, keychain, clipboard, power,
// single instance. Knows nothing of Tarvo, so that another shell could take its place.

import type { CDPSession, Page } from 'puppeteer-core';

export { findBrowser, findDisplay, removeProfileLock, rootSwitches } from './chromium.ts';

/** Seals short texts with a key that only the operating system's keychain holds. */
export interface SecretBox {
  /** False without a keychain: callers refuse or keep the text in memory. */
  available: boolean;
  /** Base64 of the sealed text. Throws when not available. */
  seal(text: string): string;
  /** Null when the text cannot be opened with this computer's key. */
  open(sealed: string): string | null;
}

/** The application's one window, showing one local page at a time. */
export interface AppWindow {
  page: Page;
  /** Protocol session of the page; lives as long as the window. */
  client: CDPSession;
  /** Shows a page of the pages folder ("main/index.html"); resolves when it has loaded. */
  load(file: string): Promise<void>;
  /** Sends an event to the loaded page's subscribers; dropped when nobody listens. */
  send(event: string, payload: unknown): void;
  /** Restores and activates the window. */
  focus(): Promise<void>;
  close(): Promise<void>;
  isOpen(): boolean;
  /** After a resize, maximise, restore, full screen or zoom has settled. */
  onResized(listener: () => void): void;
  onClosed(listener: () => void): void;
}
