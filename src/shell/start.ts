// Starts and ends the application.

import { subscribe, unsubscribe } from 'node:diagnostics_channel';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  clockIsSet,
  findBrowser,
  findDisplay,
  isLinkBrowser,
  openSecretBox,
  printInto,
  takeInstanceLock,
  trustWhatTheComputerTrusts,
  userDataFolder,
  watchSleep,
} from '../platform/platform.ts';
import { isClockPossible, messageOf } from '../shared/shared.ts';
import { PROTECTION_LOST, UNREADABLE_FILE } from '../store/store.ts';
import type { Application } from './compose.ts';
import { createRegistry } from './registry.ts';
import { afterSleep } from './sleep.ts';
import { startTimedJobs } from './timed-jobs.ts';
import { followTheUser } from './travel.ts';
import { openAppWindow } from './window.ts';

const NAME = 'Tarvo AI';
const LONGEST_SPAWN_MS = 1_000;
/** How long to wait for a service to end. */
const LONGEST_GOODBYE = 5_000;
/** How long the start waits for the computer's certificates. macOS may ask the network about each of them. */
const LONGEST_TRUST = 5_000;
const SAME_BROWSER =
  'Links that you click in other programs can get lost while Tarvo AI runs, since it uses the same browser as you. Install Microsoft Edge or Chromium, then start Tarvo AI once with its path in TARVO_BROWSER, as the README shows.';
const NO_KEYCHAIN =
  'This computer has no keychain that Tarvo AI can use: you will sign in and enter your keys again at each start.';

export interface StartOptions {
  appVersion: string;
  /** Folder with the bundled pages. */
  pagesDir: string;
  pauseAutomation: boolean;
  /** Errors that occurred before the start, as sentences for the user. */
  troubles: string[];
}

/** Resolves when the first page is open, or at once when the application is already running. */
export async function start({ pagesDir, troubles, ...options }: StartOptions): Promise<void> {
  const userDataDir = userDataFolder(NAME);
  let app: Application | undefined;
  const comeForward = () => {
    app?.pages.comeForward().catch((error) => console.error(`[window] ${messageOf(error)}`));
  };
  const lock = await takeInstanceLock(userDataDir, comeForward).catch((error) => {
    throw new Error(`${NAME} cannot use its folder ${userDataDir}: ${messageOf(error)}.`);
  });
  if (!lock) return console.log(`${NAME} is already running.`);
  if (process.platform === 'win32' && process.env.TARVO_LOG_STDOUT !== '1') {
    printInto(join(userDataDir, 'console.log'));
  }

  /** Shows a warning to the user, or stores it until the services exist. */
  const warn = (text: string) => (app ? app.warn(text) : troubles.push(text));
  let isProtectionLost = false;
  process.on('warning', (warning) => {
    if (warning.name !== UNREADABLE_FILE) return;
    isProtectionLost ||= (warning as NodeJS.ErrnoException).code === PROTECTION_LOST;
    if (isProtectionLost) app?.pauseUntilResumed();
    warn(warning.message);
  });

  const registry = createRegistry();
  const newWindow = async () => {
    const window = await openAppWindow(registry, { userDataDir, pagesDir });
    const { reason } = findDisplay();
    if (reason) console.log(reason); // without a display, nobody sees the window
    return window;
  };
  // The window starts to open before any service can answer its pages, which are loaded last.
  const spawned = nextProcess();
  let firstWindow: ReturnType<typeof newWindow> | undefined = newWindow();
  firstWindow.catch(() => {});

  const trusted = trustWhatTheComputerTrusts().catch((error) =>
    console.error(`[certificates] ${messageOf(error)}`),
  );

  let leaving = false;
  const quit = async () => {
    if (leaving) return;
    leaving = true;
    lock.hangUp();
    app?.management.stop();
    const goodbyes = [app?.email.shutDown(), app?.browser.shutDown(), app?.pages.window()?.close()];
    await Promise.race([Promise.allSettled(goodbyes), wait(LONGEST_GOODBYE)]);
    process.exit();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);

  // Loading the services blocks this thread. Wait until the process of the window's browser has been started,
  // so that it can start up in the meantime.
  await Promise.race([spawned, firstWindow.catch(() => {}), wait(LONGEST_SPAWN_MS)]);
  const [secrets, { compose }] = await Promise.all([
    openSecretBox({ service: NAME, account: 'data key' }),
    import('./compose.ts'),
  ]);
  app = await compose({
    ...options,
    userDataDir,
    env: process.env,
    secrets,
    registry,
    openWindow() {
      const window = firstWindow ?? newWindow();
      firstWindow = undefined;
      return window;
    },
    // On macOS, an application continues without its window.
    onWindowClosed(wasQuit) {
      if (wasQuit || process.platform !== 'darwin') return void quit();
      console.log('Agents go on working. "npm start" brings the window back, Ctrl+C ends them.');
    },
    onSignedIn() {
      // The window is behind the browser in which the user has signed in.
      comeForward();
      timedJobs.signedIn();
      return openDashboard(app as Application);
    },
    quit,
  });
  const { host, account, browser, email, engine, jobs, management, pages } = app;

  // The terminal may be closed, and then printing fails. That must not end the program.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  // An error in one service must not end the others.
  for (const fault of ['uncaughtException', 'unhandledRejection']) {
    process.on(fault, (error) => console.error('[shell]', error));
  }
  if (!secrets.available) troubles.push(NO_KEYCHAIN);
  if (isLinkBrowser(findBrowser())) troubles.push(SAME_BROWSER);
  if (isProtectionLost) app.pauseUntilResumed();
  troubles.forEach(warn);
  const sleep = watchSleep(() => {
    email.woken();
    return afterSleep(host, engine, browser);
  });
  await Promise.race([trusted, wait(LONGEST_TRUST)]);
  void management.startIfEnabled();
  host.trackEvent('app_launched');

  const isSignedIn = await account.checkSession();
  // After the computer has slept, the browser's page is replaced. Jobs that are due wait until that is done.
  const timedJobs = startTimedJobs([followTheUser(host, engine, pages.window), ...jobs], sleep.look);
  if (!isSignedIn) return pages.openSignIn();
  timedJobs.signedIn();
  await openDashboard(app);
}

/** Resolves once this process has started a child process. */
function nextProcess(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const onSpawn = () => {
    unsubscribe('child_process', onSpawn);
    // The event is sent right before the process starts.
    setImmediate(resolve);
  };
  subscribe('child_process', onSpawn);
  return promise;
}

/** Opens the dashboard and starts the agents. The session must be valid. */
async function openDashboard({ host, warn, browser, engine, pages }: Application): Promise<void> {
  const startSchedulers = () => {
    try {
      return engine.startSchedulersAfterInit();
    } catch (error) {
      // A full disk must not end the application.
      warn(messageOf(error));
      return () => {};
    }
  };
  let runLate: (() => void) | undefined;
  if (isClockPossible()) {
    // The schedulers start before the page reads the agents. Otherwise it would show them as paused until their
    // browser has started.
    runLate = startSchedulers();
  } else {
    const day = new Date().toLocaleDateString([], { dateStyle: 'long' });
    const msg = `This computer's clock shows ${day}. Agents go on by themselves once it is right.`;
    host.sendLog({ level: 'warn', msg });
  }
  await pages.openDashboard();
  await clockIsSet();
  runLate ??= startSchedulers();
  try {
    // The user's own Chrome is opened only when an agent needs it.
    if (!browser.legacy) await browser.ensureBrowserRunning();
    await browser.migrateLogins();
  } catch (error) {
    host.sendLog({ level: 'error', msg: messageOf(error) });
  }
  runLate();
}
