// How the application comes up and goes down.

import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  findBrowser,
  findDisplay,
  openSecretBox,
  openWindow,
  takeInstanceLock,
  userDataFolder,
  watchSleep,
} from '../platform/platform.ts';
import { messageOf, methodChannels, subscriptionEvents } from '../shared/shared.ts';
import { UNREADABLE_FILE } from '../store/store.ts';
import { type Application, compose } from './compose.ts';
import { createRegistry } from './registry.ts';
import { afterSleep } from './sleep.ts';
import { startTimedJobs } from './timed-jobs.ts';

const NAME = 'Tarvo AI';
/** A service that takes longer to end is left behind. */
const LONGEST_GOODBYE = 5_000;

export interface StartOptions {
  appVersion: string;
  /** Folder of the bundled pages. */
  pagesDir: string;
  pauseAutomation: boolean;
  /** What went wrong before, in sentences for the user. */
  troubles: string[];
}

/** Resolves when the first page is open, or at once when the application runs already. */
export async function start({
  appVersion,
  pagesDir,
  pauseAutomation,
  troubles,
}: StartOptions): Promise<void> {
  const userDataDir = userDataFolder(NAME);
  let app: Application | undefined;
  const lock = await takeInstanceLock(userDataDir, () => {
    app?.pages.comeForward().catch((error) => console.error(`[window] ${messageOf(error)}`));
  });
  if (!lock) return;

  const registry = createRegistry();
  const { headless, reason } = findDisplay();
  const openAppWindow = async () =>
    openWindow({
      browserPath: findBrowser(),
      profileDir: join(userDataDir, 'window'),
      pagesDir,
      size: { width: 1500, height: 1000 },
      minimum: { width: 860, height: 720 },
      iconClass: 'tarvo-ai',
      headless,
      port: Number(process.env.TARVO_WINDOW_PORT) || undefined,
      log: (message) => console.error(`[window] ${message}`),
      globalName: 'tarvo',
      methods: methodChannels,
      subscriptions: subscriptionEvents,
      handle: registry.answer,
    });
  // The slowest part begins first; its page comes once there is somebody to answer it.
  let early: ReturnType<typeof openAppWindow> | undefined = openAppWindow();
  early.catch(() => {});

  let leaving = false;
  const quit = async () => {
    if (leaving) return;
    leaving = true;
    const goodbyes = [app?.browser.shutDown(), app?.pages.window()?.close()];
    await Promise.race([Promise.allSettled(goodbyes), wait(LONGEST_GOODBYE)]);
    process.exit();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);

  const secrets = await openSecretBox({ service: NAME, account: 'data key' });
  app = await compose({
    appVersion,
    userDataDir,
    env: process.env,
    secrets,
    registry,
    pauseAutomation,
    openWindow() {
      const window = early ?? openAppWindow();
      early = undefined;
      return window;
    },
    // On macOS an application lives on without its window.
    onWindowClosed: () => process.platform !== 'darwin' && quit(),
    onSignedIn: () => enter(app as Application),
    quit,
  });
  const { host, account, browser, engine, jobs, pages } = app;

  const warn = (msg: string) => host.sendLog({ level: 'warn', msg });
  for (const trouble of troubles) warn(trouble);
  if (reason) warn(reason);
  if (!secrets.available) warn(NO_KEYCHAIN);
  process.on('warning', ({ name, message }) => name === UNREADABLE_FILE && warn(message));
  watchSleep(() => afterSleep(host, engine, browser));
  startTimedJobs(jobs);
  host.trackEvent('app_launched');

  if (await account.checkSession()) await enter(app);
  else await pages.openSignIn();
}

const NO_KEYCHAIN =
  'This computer has no keychain that Tarvo AI can use: you will sign in and enter your keys again at each start.';

/** What a valid session opens. */
async function enter({ host, browser, engine, pages }: Application): Promise<void> {
  await pages.openDashboard();
  try {
    await browser.ensureBrowserRunning();
    await browser.migrateLogins();
  } catch (error) {
    host.sendLog({ level: 'error', msg: messageOf(error) });
  }
  engine.startSchedulersAfterInit();
}
