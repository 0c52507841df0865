// Everything about the desktop: the application's window, the agents' browser process, keychain, clipboard,
// power, single instance. Contains nothing specific to Tarvo, so that it could be replaced by another shell.

export {
  type BackgroundBrowser,
  capturePage,
  createBackgroundBrowser,
  enableFocusEmulation,
  nameCauses,
  PARKED_SIZE,
  type Popups,
  readCookies,
  type View,
  type ViewOptions,
} from './browser/browser.ts';
export { trustWhatTheComputerTrusts } from './certificates.ts';
export { findBrowser, findDisplay, isLinkBrowser, rootSwitches } from './chromium.ts';
export { clockIsSet } from './clock.ts';
export { printInto } from './console.ts';
export { downloadsFolder, profileFolder, userDataFolder } from './folders.ts';
export { takeInstanceLock } from './instance-lock.ts';
export {
  isLoopback,
  type LoopbackAnswer,
  type LoopbackRequest,
  type LoopbackServer,
  serveLoopback,
} from './loopback.ts';
export { hasNetwork } from './network.ts';
export { openAddress, openFolder } from './outside.ts';
export { createSleepBlocker, watchSleep } from './power.ts';
export { openSecretBox, type SecretBox } from './secret-box.ts';
export { followTimeZone } from './time-zone.ts';
export { createViewScreen, type Missing, type ViewScreen } from './view/view.ts';
export { type AppWindow, openWindow, UnreachableDisplayError, type WindowOptions } from './window/window.ts';
