// The pages of the browser that belongs to the application.

import type { Dialog, Page } from 'puppeteer-core';
import {
  type AppWindow,
  type BackgroundBrowser,
  enableFocusEmulation,
  PARKED_SIZE,
  type Popups,
} from '../platform/platform.ts';
import { MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { createDisplay, type Display, type Shown } from './display.ts';
import { type KeptView, type KeptViewOptions, keepView } from './kept-view.ts';
import { isLoginPage, type PlatformLogins } from './logins.ts';
import type { BrowserPages, LoginPages, LoginRoom } from './pages.ts';
import { createRepair, provePainting } from './painting.ts';

/**
 * The longest time that a run may take. After it, the page counts as free, even if nobody reported the end of
 * the work.
 */
const WORK_MS = 15 * MINUTE;

const ONLY_THERE = {
  file: "Files can be chosen in the browser's own window.",
  picker: "Type it, or choose it in the browser's own window.",
  menu: "This menu opens in the browser's own window only.",
};
const NO_DOWNLOADS = "Files can be downloaded in the browser's own window.";

export interface InAppPages extends BrowserPages, LoginPages {
  display: Display;
  /** Like `setTaskVisible`, for a task that may lose its turn in the queue. */
  showTaskWhile(isVisible: () => boolean): void;
  showUserView(): Promise<Page>;
}

export interface InAppPagesOptions {
  window(): AppWindow | null | undefined;
  platforms: PlatformLogins;
  onWriting?(): void;
}

export function createInAppPages(
  host: Host,
  browser: BackgroundBrowser,
  { window, platforms, onWriting = () => {} }: InAppPagesOptions,
): InAppPages {
  let isTaskVisible = () => false;
  let working: NodeJS.Timeout | undefined;
  /** Logins that the application waits for, including those that the user abandoned. */
  const openLogins = new Set<LoginRoom>();

  const isAtWork = (which: Shown) => which === 'agent' && working !== undefined;
  const usualHint = (which: Shown) =>
    which === 'agent' && openLogins.size > 0 ? 'Password manager, passkey or a second window needed?' : '';
  const tell = (which: Shown, hint: string) => {
    if (!isAtWork(which)) display.setHint(which, hint);
  };
  const ask = async (which: Shown, dialog: Dialog) => {
    const screen = await display.screen();
    const view = views[which].current();
    if (!view || !screen?.ask(view, dialog)) await dialog.dismiss();
  };
  const keep = (which: Shown, view: KeptViewOptions['view']): KeptView => {
    const kept = keepView(browser, {
      view: () => ({
        ...view(),
        onNavigated(url) {
          display.setHint(which, usualHint(which));
          display.navigated(which, url);
        },
        onFileRefused: () => tell(which, NO_DOWNLOADS),
        onDialog(dialog) {
          // While an agent works, questions of the page are accepted, since an agent cannot wait. Otherwise
          // the user decides.
          if (isAtWork(which)) dialog.accept().catch(() => {});
          else ask(which, dialog).catch(() => {}); // the page or the window has gone
        },
      }),
      async onOpened(opened) {
        await opened.paint(which === 'agent' && working !== undefined);
        display.navigated(which, opened.page.url());
        // The window may be changing its page right now. The next page then asks for the view itself.
        await display.place(opened).catch(() => {});
      },
      // The user may have closed the browser's own window, and the view with it.
      onLost(url) {
        if (!display.isOnScreen(which)) return;
        const reload = async () => {
          const { page } = await kept.get();
          // If an agent is at work, it decides itself which page to load.
          if (!isAtWork(which) && /^https?:/.test(url)) await page.goto(url);
        };
        reload().catch(() => {}); // the view is opened again when it is next used
      },
    });
    return kept;
  };
  /**
   * Signing in through another account ("Sign in with ...") needs a popup, so pages may open windows during a
   * login.
   */
  const popups = (): Popups => (openLogins.size > 0 ? 'allow' : 'here');
  const agentView = keep('agent', () => ({ popups: popups() }));
  const userView = keep('user', () => ({ popups: 'here' }));
  const views = { agent: agentView, user: userView };
  const display = createDisplay({
    window,
    views,
    openOwnWindow: (view) => browser.bringToFront(view),
    closeOwnWindow: () => browser.sendToBack(),
    isLoginPage: (url) => isLoginPage(platforms, url),
    onAddress: (url) => host.emit('browser-meta', { url }),
    // What the user writes during a run is a login for which the run waits.
    onWriting: (which) => which === 'agent' && !isAtWork(which) && onWriting(),
    onMissing: (which, what) => tell(which, ONLY_THERE[what]),
    onFreeze: (which) => repair(which),
  });

  const repair = createRepair({
    browser,
    views,
    place: display.place,
    isAtWork,
    warn: (msg) => host.sendLog({ level: 'warn', msg }),
  });

  const loginsChanged = () => {
    const view = agentView.current();
    if (view) view.popups = popups();
    display.setHint('agent', usualHint('agent'));
    if (openLogins.size === 0) browser.closePopups().catch(() => {}); // the browser has gone
  };

  const restAgentPage = () => {
    clearTimeout(working);
    working = undefined;
    display.setBusy(false);
    agentView
      .current()
      ?.paint(false)
      .catch(() => {}); // the view has gone
  };
  /** Call this first: it dismisses a question of the page that waits for the user and would block it. */
  const beginWork = () => {
    clearTimeout(working);
    working = setTimeout(restAgentPage, WORK_MS).unref();
    display.setBusy(true);
  };
  /** The page in its current state, for callers that only read from it. */
  const findAgentPage = async () => {
    await browser.start();
    try {
      return (await agentView.get()).page;
    } catch (cause) {
      throw new Error('In-app browser view not found.', { cause });
    }
  };
  /** Restores focus and layout, which are lost when the connection breaks. */
  const getReady = async () => {
    // An agent works here now, so the user must have abandoned the login.
    if (openLogins.size > 0) {
      openLogins.clear();
      loginsChanged();
    }
    const view = await agentView.get();
    await Promise.all([enableFocusEmulation(view.page), view.paint(true)]);
    if (!display.isOnScreen('agent')) await view.layOut(PARKED_SIZE);
    return view.page;
  };

  const pages: InAppPages = {
    display,
    restAgentPage,
    async ensureBrowserRunning() {
      await browser.start();
      await agentView.get();
    },
    async getAgentPage() {
      beginWork();
      await findAgentPage();
      await agentView.getAlive();
      return getReady();
    },
    async getPaintingAgentPage({ log } = {}) {
      beginWork();
      await pages.ensureBrowserRunning();
      await provePainting({
        view: agentView.get,
        place: display.place,
        rebuild: agentView.replace,
        warn: (msg) => log?.('warn', msg),
      });
      return getReady();
    },
    async recycleView() {
      await agentView.replace();
    },
    async newHiddenPage() {
      await browser.start();
      try {
        const view = await browser.openView({ popups: 'refuse' });
        await view.paint(true);
        return { page: view.page, close: view.close };
      } catch (cause) {
        throw new Error('Hidden browser page not found.', { cause });
      }
    },
    async launchOrConnectBrowser() {
      await browser.start();
      return {
        async newPage() {
          if (!isTaskVisible()) return (await pages.newHiddenPage()).page;
          return pages.getAgentPage();
        },
      };
    },
    setTaskVisible(on) {
      isTaskVisible = () => on;
    },
    showTaskWhile(isVisible) {
      isTaskVisible = isVisible;
    },
    async showUserView() {
      await browser.start();
      const { page } = await userView.getAlive();
      await enableFocusEmulation(page);
      display.display('user');
      return page;
    },
    async withAnyPage(look) {
      return look(await findAgentPage());
    },
    async enterLoginRoom() {
      restAgentPage();
      await findAgentPage();
      const room: LoginRoom = {
        page: findAgentPage,
        leave() {
          if (!openLogins.delete(room)) return;
          display.expectKeys(false);
          loginsChanged();
        },
      };
      openLogins.add(room);
      loginsChanged();
      display.expectKeys(true);
      return room;
    },
    openAddresses: browser.openAddresses,
    cookies: browser.cookies,
    forgetConnection: () => browser.disconnect(),
    shutDown: () => browser.end(),
  };
  return pages;
}
