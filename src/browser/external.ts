// An older mode, kept behind a switch: agents control a desktop Chrome next to the application, in ordinary
// tabs that the user sees.

import { spawn } from 'node:child_process';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { findBrowser, nameCauses, rootSwitches } from '../platform/platform.ts';
import { pause } from './bounded.ts';
import type { BrowserPages, LoginPages } from './pages.ts';

const START_MS = 15_000;
const PROTOCOL_TIMEOUT_MS = 60_000;

export interface ExternalOptions {
  profileDir: string;
  port: number;
}

export interface ExternalPages extends BrowserPages, LoginPages {
  /** A new tab in front, for a link that the user opens. */
  showUserView(): Promise<Page>;
}

export function createExternalPages({ profileDir, port }: ExternalOptions): ExternalPages {
  let connection: Promise<Browser> | null = null;

  const connect = () =>
    puppeteer.connect({
      browserURL: `http://127.0.0.1:${port}`,
      defaultViewport: null,
      protocolTimeout: PROTOCOL_TIMEOUT_MS,
    });
  const startAndConnect = async (): Promise<Browser> => {
    const running = await connect().catch(() => null);
    if (running) return running;
    startChrome(profileDir, port);
    for (const giveUpAt = Date.now() + START_MS; Date.now() < giveUpAt; ) {
      await pause(100);
      const browser = await connect().catch(() => null);
      if (browser) return browser;
    }
    throw new Error('Google Chrome did not start.');
  };
  const browser = async (): Promise<Browser> => {
    connection ??= startAndConnect();
    const attempt = connection;
    // Another caller that waited for the same attempt may have started the next one already.
    const giveUp = () => {
      if (connection === attempt) connection = null;
    };
    const connected = await attempt.catch((error) => {
      giveUp();
      throw error;
    });
    if (connected.connected) return connected;
    giveUp();
    return browser();
  };
  const known = new WeakSet<Page>();
  const prepared = (page: Page) => {
    if (!known.has(page)) nameCauses(page);
    known.add(page);
    return page;
  };
  const newTab = async () => prepared(await (await browser()).newPage());
  const firstTab = async () => {
    const [first] = await (await browser()).pages();
    return first ? prepared(first) : newTab();
  };

  const forgetConnection = async () => {
    const connected = await connection?.catch(() => null);
    connection = null;
    await connected?.disconnect();
  };

  return {
    async ensureBrowserRunning() {
      await browser();
    },
    getAgentPage: firstTab,
    getPaintingAgentPage: firstTab,
    restAgentPage() {},
    async recycleView() {},
    async newHiddenPage() {
      const page = await newTab();
      return { page, close: () => page.close() };
    },
    async launchOrConnectBrowser() {
      await browser();
      return { newPage: newTab };
    },
    setTaskVisible() {},
    async showUserView() {
      const page = await newTab();
      await page.bringToFront();
      return page;
    },
    forgetConnection,
    /** This Chrome is the user's own: it keeps running. */
    shutDown: forgetConnection,

    async withAnyPage(look) {
      const page = await newTab();
      try {
        return await look(page);
      } finally {
        await page.close();
      }
    },
    async enterLoginRoom() {
      const page = await newTab();
      return { page: async () => page, leave() {} };
    },
    async openAddresses() {
      return (await browser())
        .targets()
        .flatMap((target) => (target.type() === 'page' ? [target.url()] : []));
    },
    cookies: async () => (await browser()).cookies(),
  };
}

/**
 * Starts Chrome as a plain process: the automation library would start it with switches that reveal the
 * automation.
 */
function startChrome(profileDir: string, port: number): void {
  let program: string;
  try {
    program = findBrowser();
  } catch {
    throw new Error('Google Chrome not found. Please install Chrome.');
  }
  const switches = [
    `--remote-debugging-port=${port}`,
    `--user-data-dir=${profileDir}`,
    '--no-first-run',
    '--no-default-browser-check',
    ...rootSwitches(),
  ];
  spawn(program, switches, { stdio: 'ignore', detached: true })
    .on('error', () => {}) // noticed when nothing answers on the port
    .unref();
}
