// The desktop: the application's window, the agents' browser process, keychain, clipboard, power,
// single instance. Knows nothing of Tarvo, so that another shell could take its place.

export {
  type BackgroundBrowser,
  createBackgroundBrowser,
  enableFocusEmulation,
  PARKED_SIZE,
  type Rectangle,
  type View,
  type ViewOptions,
} from './browser/browser.ts';
export { findBrowser, findDisplay, removeProfileLock, rootSwitches } from './chromium.ts';
export { createViewScreen, type MeasuredArea, type ViewScreen } from './view/view.ts';
export { type AppWindow, openWindow, type WindowOptions } from './window/window.ts';

/** Seals short texts with a key that only the operating system's keychain holds. */
export interface SecretBox {
  /** False without a keychain: callers refuse or keep the text in memory. */
  available: boolean;
  /** Base64 of the sealed text. Throws when not available. */
  seal(text: string): string;
  /** Null when the text cannot be opened with this computer's key. */
  open(sealed: string): string | null;
}
