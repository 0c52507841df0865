// An ordinary browser in the background: a separate process with a permanent profile. Its pages are tabs of a
// minimised window. It is started and connected when a page is needed, and again after it was lost.

import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, CDPSession, CookieData, Page, Protocol, Target } from 'puppeteer-core';
import { browserSession } from '../browser-session.ts';
import { ALWAYS_THERE, ANSWER_MS, iconOf } from '../network.ts';
import { openAddress } from '../outside.ts';
import { renewFocusEmulation } from './focus.ts';
import { type HostWindow, openHostWindow } from './host-window.ts';
import { restrictPages, trustUser } from './permissions.ts';
import { type BrowserProcess, endOrphan, type ProcessOptions, startProcess } from './process.ts';
import { type ManagedView, manageView, PARKED_SIZE, type View, type ViewOptions } from './view.ts';

export { readCookies } from './earlier-profile.ts';
export { enableFocusEmulation } from './focus.ts';
export { type CaptureOptions, capturePage } from './frames.ts';
export { nameCauses, PARKED_SIZE, type Popups, type View, type ViewOptions } from './view.ts';

const FIND_MS = 10_000;
/** How long a page may take to load an address into a window that it has opened. */
const ADDRESS_MS = 10_000;

export interface BackgroundBrowserOptions extends ProcessOptions {
  /** Sites whose pages may use the clipboard. All other permissions are refused without asking. */
  clipboardSites?: string[];
}

export interface BackgroundBrowser {
  /** Starts the process and connects to it if necessary. Throws a message for the user. */
  start(): Promise<void>;
  openView(options: ViewOptions): Promise<View>;
  /** Finds a lasting view after the connection was lost; null when its tab was closed or does not answer. */
  findView(targetId: string, options: ViewOptions): Promise<View | null>;
  /** Closes a lasting view whatever it is doing, even if the connection was lost. */
  closeView(view: View): Promise<void>;
  /** Closes the windows that pages have opened, unless the user is working in the browser's own window. */
  closePopups(): Promise<void>;
  /** The addresses of all open pages, including windows that pages have opened. */
  openAddresses(): Promise<string[]>;
  cookies(): Promise<CookieData[]>;
  setCookies(cookies: CookieData[]): Promise<void>;
  /**
   * Shows a view in the browser's own window, where everything works that is impossible in the application's
   * window.
   */
  bringToFront(view: View): Promise<void>;
  /** Hides the browser's own window again. */
  sendToBack(): Promise<void>;
  /** Makes all views paint again that have stopped. */
  wakeViews(): Promise<void>;
  /**
   * Whether the browser has a network that leads anywhere. It may know of a proxy that this process does not
   * know. False while it does not run.
   */
  hasNetwork(): Promise<boolean>;
  /** The full version of the engine; known after the first start. */
  version(): string | undefined;
  /** Closes the connection. The process and its lasting views stay. */
  disconnect(): Promise<void>;
  /** Ends the process properly, even one that was left behind when the application crashed. */
  end(): Promise<void>;
}

interface Connection {
  browser: Browser;
  session: CDPSession;
  /** The minimised window with the views; null after the user has closed it. */
  host: Promise<HostWindow> | null;
  views: Map<string, ManagedView>;
  /** Windows that pages were allowed to open. */
  popups: Set<string>;
}

export function createBackgroundBrowser(options: BackgroundBrowserOptions): BackgroundBrowser {
  let running: BrowserProcess | null = null;
  let connecting: Promise<Connection> | null = null;
  let active: Connection | null = null;
  let version: string | undefined;
  /** The view that the user is using in the browser's own window. */
  let inFront: View | null = null;
  let ended = false;
  let anchorId: string | undefined;
  const passing = new Set<string>();

  const connection = () => {
    if (ended) return Promise.reject(new Error('Connection closed: the browser has ended.'));
    connecting ??= connect().catch((error) => {
      connecting = null;
      throw error;
    });
    return connecting;
  };

  async function connect(): Promise<Connection> {
    const browser = await reachProcess();
    try {
      return await prepare(browser);
    } catch (error) {
      // Closes a connection whose preparation failed. Otherwise it would continue to close new windows.
      await browser.disconnect();
      throw error;
    }
  }

  async function prepare(browser: Browser): Promise<Connection> {
    const session = await browserSession(browser);
    const current: Connection = { browser, session, host: null, views: new Map(), popups: new Set() };
    active = current;
    browser.once('disconnected', () => drop(current));
    browser.newPage = async () => (await self.openView({ popups: 'refuse' })).page;
    const { targetInfos } = await session.send('Target.getTargets');
    const known = new Set(targetInfos.map(({ targetId }) => targetId));
    session.on('Target.targetCreated', ({ targetInfo }) => {
      // A target with a subtype is a page that the browser loads in advance.
      if (targetInfo.type === 'page' && !targetInfo.subtype && !known.has(targetInfo.targetId)) {
        receiveWindow(current, targetInfo).catch(() => {}); // it has already closed
      }
    });
    session.on('Target.targetDestroyed', ({ targetId }) => forget(current, targetId));

    version = (await browser.version()).split('/')[1];
    // These tabs were opened for single tasks, which lost them with the connection.
    for (const targetId of passing) session.send('Target.closeTarget', { targetId }).catch(() => {});
    passing.clear();
    if (anchorId && !known.has(anchorId)) anchorId = undefined;
    await Promise.all([
      hostOf(current),
      session.send('Target.setDiscoverTargets', { discover: true }),
      restrictPages(session, options.clipboardSites ?? []),
    ]);
    return current;
  }

  function hostOf(current: Connection): Promise<HostWindow> {
    current.host ??= openHostWindow(current.session, anchorId).then(
      (host) => {
        anchorId = host.anchorId;
        return host;
      },
      (error) => {
        current.host = null;
        throw error;
      },
    );
    return current.host;
  }

  async function reachProcess(): Promise<Browser> {
    if (running && !running.isOver()) {
      const browser = await running.connect().catch(() => null);
      if (browser) return browser;
      await running.end();
    }
    running = await startProcess(options);
    return running.connect();
  }

  function drop(lost: Connection): void {
    if (active !== lost) return;
    // Reset before the views are told, because their owners may ask for a new one immediately.
    active = null;
    connecting = null;
    inFront = null;
    for (const view of lost.views.values()) view.markClosed();
  }

  function forget(current: Connection, targetId: string): void {
    const view = current.views.get(targetId);
    current.views.delete(targetId);
    passing.delete(targetId);
    if (view && inFront === view) inFront = null;
    if (anchorId === targetId) {
      current.host = null;
      anchorId = undefined;
    } else if (current.popups.delete(targetId)) park(current);
    view?.markClosed();
    if (view) wakeViews(current).catch(() => {}); // the browser has ended
  }

  /**
   * When a view is closed, the others stop painting until any page gets the focus. Here the empty tab gets
   * it.
   */
  async function wakeViews({ browser }: Connection): Promise<void> {
    const anchor = anchorId && (await pageOf(browser, anchorId));
    if (anchor) await renewFocusEmulation(anchor);
  }

  function park({ host, popups }: Connection): void {
    if (!inFront && popups.size === 0) host?.then((window) => window.park()).catch(() => {});
  }

  /** A page or a click has opened a window, which the browser shows in front of everything else. */
  async function receiveWindow(current: Connection, window: Protocol.Target.TargetInfo): Promise<void> {
    const { targetId, openerId = '' } = window;
    const opener = current.views.get(openerId);
    // A click with a modifier key reports no opener. Our own new tabs are recognised by their address, which
    // is not a web page.
    const isOurs = opener || current.popups.has(openerId) || (!openerId && isWebPage(window.url));
    if (!isOurs) return;
    const asked = opener ? [opener] : [...current.views.values()];
    if (inFront || current.popups.has(openerId) || asked.some(({ popups }) => popups === 'allow')) {
      current.popups.add(targetId);
      return;
    }
    park(current);
    // The address is only loaded in the view that asked for it. A hidden page must not be able to change what
    // another view shows.
    const asker = opener ?? lastToWish(asked, window.url);
    const address = asker?.popups === 'here' ? await addressFor(current, asker, targetId) : undefined;
    await current.session.send('Target.closeTarget', { targetId });
    // No page has asked for it: macOS has given us a link from another program.
    if (process.platform === 'darwin' && !asker) await openAddress(window.url);
    if (address) await asker?.load(address);
  }

  /** The address that the page wanted to open. */
  async function addressFor(current: Connection, asker: ManagedView, targetId: string) {
    const url = asker.wish?.url;
    asker.wish = undefined;
    if (isWebPage(url)) return url;
    // The address is not always known at once: a frame from another site can open a window, and some pages
    // set the address later. So the new window is watched until it has one.
    const address = firstAddress(current.session, targetId);
    current.host?.then((host) => host.minimise(targetId)).catch(() => {}); // it has already closed
    return address;
  }

  async function manage(current: Connection, page: Page, targetId: string, options: ViewOptions) {
    const view = await manageView(page, targetId, options, {
      closeTarget: async (id) => {
        await current.session.send('Target.closeTarget', { targetId: id });
      },
      park: () => park(current),
      refusesFiles: () => !inFront,
    });
    current.views.set(targetId, view);
    return view;
  }

  const self: BackgroundBrowser = {
    async start() {
      await connection();
    },
    async openView(viewOptions) {
      const current = await connection();
      const { targetId, url } = await (await hostOf(current)).openTab();
      passing.add(targetId);
      const isTab = (target: Target) => target.type() === 'page' && target.url() === url;
      try {
        const target = await current.browser.waitForTarget(isTab, { timeout: FIND_MS });
        const page = await target.page();
        if (!page) throw new Error('Target closed');
        const view = await manage(current, page, targetId, viewOptions);
        if (viewOptions.lasting) passing.delete(targetId);
        return view;
      } catch (error) {
        current.session.send('Target.closeTarget', { targetId }).catch(() => {}); // no other code knows of it
        throw error;
      }
    },
    async findView(targetId, viewOptions) {
      const current = await connection();
      const open = current.views.get(targetId);
      if (open) return open;
      const { targetInfos } = await current.session.send('Target.getTargets');
      if (!targetInfos.some((info) => info.targetId === targetId)) return null;
      const page = await pageOf(current.browser, targetId);
      if (page) return manage(current, page, targetId, viewOptions);
      await current.session.send('Target.closeTarget', { targetId }).catch(() => {});
      return null;
    },
    async closeView(view) {
      await view.close();
      const { session } = await connection();
      // If the view's connection was lost, its tab is still open.
      await session.send('Target.closeTarget', { targetId: view.targetId }).catch(() => {});
    },
    async closePopups() {
      const current = active;
      if (!current || inFront) return;
      for (const targetId of current.popups) {
        await current.session.send('Target.closeTarget', { targetId }).catch(() => {}); // it has just closed
      }
    },
    async openAddresses() {
      const { browser } = await connection();
      return browser.targets().flatMap((target) => (target.type() === 'page' ? [target.url()] : []));
    },
    async cookies() {
      return (await connection()).browser.cookies();
    },
    async setCookies(cookies) {
      await (await connection()).browser.setCookie(...cookies);
    },
    async bringToFront(view) {
      const current = await connection();
      if (!view.isOpen()) return;
      inFront = view;
      await trustUser(current.session);
      await view.layOut(null);
      await (await hostOf(current)).show(view.targetId);
    },
    async sendToBack() {
      const current = await connection();
      const view = inFront;
      inFront = null;
      current.popups.clear();
      park(current);
      await restrictPages(current.session, options.clipboardSites ?? []);
      await view?.layOut(PARKED_SIZE).catch(() => {});
    },
    async wakeViews() {
      await wakeViews(await connection());
    },
    async hasNetwork() {
      const anchor = active && anchorId && (await pageOf(active.browser, anchorId));
      if (!anchor) return false;
      return anchor.evaluate(showsAny, ALWAYS_THERE.map(iconOf), ANSWER_MS).catch(() => false);
    },
    version: () => version,
    async disconnect() {
      const current = await connecting?.catch(() => null);
      if (!current) return;
      for (const view of current.views.values()) view.letGo();
      await current.browser.disconnect();
      drop(current);
    },
    async end() {
      ended = true;
      await self.disconnect();
      if (running) await running.end();
      else await endOrphan(options.profileDir);
      running = null;
    },
  };
  return self;
}

/** Runs in a page: whether one of these pictures can be loaded now. */
function showsAny(addresses: string[], ms: number): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  setTimeout(resolve, ms, false);
  let left = addresses.length;
  for (const address of addresses) {
    const picture = new Image();
    picture.onload = () => resolve(true);
    picture.onerror = () => --left === 0 && resolve(false);
    picture.src = `${address}?${Date.now()}`; // not the one that the browser has kept
  }
  return promise;
}

/** The view whose page has requested a window with this address. */
function lastToWish(views: ManagedView[], url: string): ManagedView | undefined {
  const when = ({ wish }: ManagedView) => (wish?.url === url ? wish.at : 0);
  return views.filter(when).sort((one, other) => when(other) - when(one))[0];
}

/** The first web page that a window loads; undefined when it is closed or stays empty. */
async function firstAddress(session: CDPSession, targetId: string): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  const onChange = ({ targetInfo }: Protocol.Target.TargetInfoChangedEvent) => {
    if (targetInfo.targetId === targetId && isWebPage(targetInfo.url)) resolve(targetInfo.url);
  };
  const onEnd = (ended: Protocol.Target.TargetDestroyedEvent) => {
    if (ended.targetId === targetId) resolve(undefined);
  };
  session.on('Target.targetInfoChanged', onChange);
  session.on('Target.targetDestroyed', onEnd);
  try {
    return await Promise.race([promise, pause(ADDRESS_MS, undefined, { ref: false })]);
  } finally {
    session.off('Target.targetInfoChanged', onChange);
    session.off('Target.targetDestroyed', onEnd);
  }
}

const isWebPage = (url?: string): url is string => /^https?:/.test(url ?? '');

/** The page of a tab that existed before this connection. A page that does not answer counts as closed. */
async function pageOf(browser: Browser, targetId: string): Promise<Page | null> {
  for (const target of browser.targets()) {
    if (target.type() !== 'page') continue;
    const session = await target.createCDPSession().catch(() => null);
    const info = await session?.send('Target.getTargetInfo').catch(() => null);
    await session?.detach().catch(() => {});
    if (info?.targetInfo.targetId !== targetId) continue;
    return Promise.race([target.page(), pause(FIND_MS, null, { ref: false })]);
  }
  return null;
}
