// The application's only window: a separate browser process without an open port, which only shows local
// pages.

import { existsSync, mkdirSync, statfsSync, writeFileSync } from 'node:fs';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath, pathToFileURL } from 'node:url';
import puppeteer, { type Browser, type CDPSession, type Page } from 'puppeteer-core';
import { rootSwitches } from '../chromium.ts';
import { openAddress } from '../outside.ts';
import { freeProfile } from '../profile.ts';
import { type BridgeOptions, connectBridge } from './bridge.ts';
import { type Clipboard, createClipboard } from './clipboard.ts';
import { createPicker, type Picker } from './pick.ts';
import { keepPlace, readPlace, type Size } from './place.ts';

export interface AppWindow extends Picker {
  page: Page;
  /** The protocol session of the page. Exists as long as the window. */
  client: CDPSession;
  clipboard: Clipboard;
  /**
   * Loads a page of the pages folder ("main/index.html"). True when its scripts have run; false when another
   * page was requested in the meantime, or the window was closed.
   */
  load(file: string): Promise<boolean>;
  /** Sends an event to the subscribers in the loaded page. Dropped if there are none. */
  send(event: string, payload: unknown): void;
  /** Restores and activates the window. */
  focus(): Promise<void>;
  close(): Promise<void>;
  isOpen(): boolean;
  /** Called once a resize, maximise, restore, full screen or zoom has settled. */
  onResized(listener: () => void): void;
  /** The page is about to be replaced by another one, and sends nothing more. */
  onPageLeft(listener: () => void): void;
  /** The page's process has crashed. Call `load` to show the page again. */
  onCrashed(listener: () => void): void;
  /**
   * `wasQuit`: the user quit the program, and did not only close its window. The two differ on macOS only.
   */
  onClosed(listener: (wasQuit: boolean) => void): void;
}

export interface WindowOptions extends BridgeOptions {
  browserPath: string;
  /** Browser profile folder for this window only: no other browser may use it. */
  profileDir: string;
  pagesDir: string;
  /** Size at the first start. Later the window opens where it was last time. */
  size: Size;
  minimum: Size;
  /** Window class, by which a Linux desktop finds the application's icon. */
  iconClass: string;
  /** Colour of the window before its first page. */
  background?: string;
  headless: boolean;
  /** Opens a DevTools port for the window, for developers. */
  port?: number;
  log(message: string): void;
}

/** The environment names a display that cannot be reached. */
export class UnreachableDisplayError extends Error {}

/** How long the browser may take to start on a busy computer. */
const START_MS = 120_000;

export async function openWindow(options: WindowOptions): Promise<AppWindow> {
  mkdirSync(options.profileDir, { recursive: true, mode: 0o700 });
  await freeProfile(options.profileDir);
  const browser = await launch(options);
  try {
    return await takeOver(browser, options);
  } catch (error) {
    await browser.close();
    throw error;
  }
}

async function launch(options: WindowOptions): Promise<Browser> {
  const last = readPlace(placeFile(options));
  const { width, height } = last ?? options.size;

  try {
    return await puppeteer.launch({
      executablePath: options.browserPath,
      userDataDir: options.profileDir,
      pipe: true,
      timeout: START_MS,
      headless: options.headless,
      defaultViewport: null,
      ignoreDefaultArgs: [
        '--enable-automation', // this option would put a bar about test software above the page
        ...(hasSharedMemory() ? ['--disable-dev-shm-usage'] : []),
      ],
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      args: [
        // Our scripts are not added to the start page: they would run before the bridge exists.
        `--app=${pathToFileURL(startPage(options)).href}`,
        `--class=${options.iconClass}`,
        `--window-size=${width},${height}`,
        ...(last ? [`--window-position=${last.left},${last.top}`] : []),
        ...(options.port ? [`--remote-debugging-port=${options.port}`] : []),
        // Animations that nobody sees would keep a processor busy.
        ...(options.headless ? ['--screen-info={1920x1080}', '--force-prefers-reduced-motion'] : []),
        ...rootSwitches(),
      ],
    });
  } catch (error) {
    throw inOwnWords(error as Error, options.browserPath);
  }
}

/**
 * Whether /dev/shm has room. Pages then share memory there, and not in the folder for temporary files, where
 * a full disk would crash the window at the first click. Containers often have almost no /dev/shm.
 */
function hasSharedMemory(): boolean {
  try {
    const { blocks, bsize } = statfsSync('/dev/shm');
    return blocks * bsize >= 512 * 1024 * 1024;
  } catch {
    return false;
  }
}

/** Rewords the errors of the client library, which are written for programmers. */
function inOwnWords({ message }: Error, browserPath: string): Error {
  if (message.startsWith('Missing X server')) {
    return new UnreachableDisplayError(`The display ${process.env.DISPLAY} cannot be reached.`);
  }
  const said = message
    .replace(/^Protocol error.*$|^Failed to launch.*?stderr:|TROUBLESHOOTING:.*$/gs, '')
    .trim();
  return new Error(`${browserPath} did not start${said ? `: ${said}` : '. Start it by hand to see why.'}`);
}

async function takeOver(browser: Browser, options: WindowOptions): Promise<AppWindow> {
  const { log } = options;
  const pagesDir = resolve(options.pagesDir);
  const [page] = await browser.pages();
  // On a busy computer the start page loads late, and would interrupt any call made on the page before that.
  const started = () => location.protocol === 'file:' && document.readyState === 'complete';
  const isThere = await page.evaluate(started).catch(() => false); // cheaper than polling
  if (!isThere) await page.waitForFunction(started, { polling: 20 });
  const client = await page.createCDPSession();

  const resized: (() => void)[] = [];
  const left: (() => void)[] = [];
  const crashed: (() => void)[] = [];
  const closed: ((wasQuit: boolean) => void)[] = [];
  const [place, bridge, clipboard] = await Promise.all([
    keepPlace(page, client, placeFile(options), options.minimum),
    connectBridge(client, options, (url) => isPageOf(pagesDir, url), {
      onResized() {
        place.settled();
        for (const listener of resized) listener();
      },
      onPageLeft() {
        for (const listener of left) listener();
      },
    }),
    createClipboard(page),
  ]);

  browser.on('targetcreated', async (target) => {
    if (target.type() !== 'page' || target === page.target()) return;
    const address = target.url();
    await (await target.page())?.close().catch(() => {});
    // macOS also gives us links from other programs.
    if (!target.opener()) await openAddress(address);
  });
  const gone = new Promise((resolve) => browser.once('disconnected', resolve));
  let wasQuit = true;
  gone.then(() => {
    for (const listener of closed) listener(wasQuit);
  });
  page.on('close', async () => {
    await Promise.race([gone, pause(1000, undefined, { ref: false })]);
    if (!browser.connected) return;
    // On macOS the browser keeps running without a window until the user quits it.
    wasQuit = false;
    browser.close().catch(() => {});
  });
  page.on('dialog', (dialog) => {
    const answer = dialog.type() === 'beforeunload' ? dialog.accept() : dialog.dismiss();
    answer.catch(() => {});
  });
  page.on('pageerror', (error) => log(`The page reported an error: ${error}`));
  page.on('error', () => {
    log('The page of the window has crashed.');
    for (const listener of crashed) listener();
  });

  let latest = 0;
  let loading: Promise<unknown> = Promise.resolve();
  const show = async (path: string, turn: number) => {
    if (turn !== latest || !browser.connected) return false;
    try {
      await page.goto(pathToFileURL(path).href, { waitUntil: 'domcontentloaded' });
      await forgetHistory(client);
    } catch (error) {
      // When the window closes, its page ends a moment before the browser does.
      await Promise.race([gone, pause(1000, undefined, { ref: false })]);
      if (browser.connected) throw error;
    }
    return turn === latest && browser.connected;
  };

  return {
    page,
    client,
    clipboard,
    ...createPicker(client),
    async load(file) {
      const path = resolve(pagesDir, file);
      if (!isInside(pagesDir, path)) throw new Error(`Not a page of the window: ${file}`);
      const turn = ++latest;
      const shown = loading.then(() => show(path, turn));
      loading = shown.catch(() => {});
      return shown;
    },
    send: bridge.send,
    focus: () => page.bringToFront(),
    close: () => browser.close(),
    isOpen: () => browser.connected,
    onResized: (listener) => void resized.push(listener),
    onPageLeft: (listener) => void left.push(listener),
    onCrashed: (listener) => void crashed.push(listener),
    onClosed: (listener) => void closed.push(listener),
  };
}

const placeFile = ({ profileDir }: WindowOptions) => join(profileDir, 'window-place.json');

/**
 * Writes the page that the window starts with. It is a file because the later pages are files too, and load
 * faster in the same process. With an empty title, the window would show the address.
 */
function startPage({ profileDir, background = 'white' }: WindowOptions): string {
  const file = join(profileDir, `start-${background.replace(/\W/g, '')}.html`);
  if (!existsSync(file)) writeFileSync(file, `<title>\u200b</title><body bgcolor="${background}">`);
  return file;
}

/**
 * Clears the history, so that the mouse's back button does nothing. The browser may register a new page late.
 */
async function forgetHistory(client: CDPSession): Promise<void> {
  for (let attempt = 0; attempt < 50; attempt++) {
    const forgotten = await client.send('Page.resetNavigationHistory').then(
      () => true,
      () => false,
    );
    if (forgotten) return;
    await pause(20);
  }
}

function isPageOf(pagesDir: string, url: string): boolean {
  try {
    return isInside(pagesDir, fileURLToPath(url));
  } catch {
    return false; // there is no such file
  }
}

function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '' && !way.startsWith('..') && !isAbsolute(way);
}
