// The pages of the browser that belongs to the application.

import type { Page } from 'puppeteer-core';
import {
  type AppWindow,
  type BackgroundBrowser,
  enableFocusEmulation,
  PARKED_SIZE,
  type Popups,
} from '../platform/platform.ts';
import type { Host } from '../store/store.ts';
import { createDisplay, type Display, type Shown } from './display.ts';
import { type KeptView, type KeptViewOptions, keepView } from './kept-view.ts';
import type { BrowserPages, LoginPages, LoginRoom } from './pages.ts';
import { provePainting } from './painting.ts';

/** As long as a run may take: whoever forgets to say that the work is over costs no more than this. */
const WORK_MS = 15 * 60_000;

export interface InAppPages extends BrowserPages, LoginPages {
  display: Display;
  /** Like `setTaskVisible`, for a task that may lose its turn. */
  showTaskWhile(isVisible: () => boolean): void;
  showUserView(): Promise<Page>;
}

export function createInAppPages(
  host: Host,
  browser: BackgroundBrowser,
  window: () => AppWindow | null | undefined,
): InAppPages {
  let isTaskVisible = () => false;
  let working: NodeJS.Timeout | undefined;
  /** One that the user gave up for another goes on being waited for. */
  const openLogins = new Set<LoginRoom>();

  const keep = (which: Shown, view: KeptViewOptions['view']): KeptView => {
    const kept = keepView(browser, {
      view: () => ({
        ...view(),
        onNavigated(url) {
          if (which === 'user') display.setHint('user', '');
          display.navigated(which, url);
        },
      }),
      async onOpened(opened) {
        await opened.paint(which === 'agent' && working !== undefined);
        display.navigated(which, opened.page.url());
        // The window's page may just be changing: it asks for the view again when it is there.
        await display.place(opened).catch(() => {});
      },
      // The user may have closed the browser's own window with the view in it.
      onLost(url) {
        if (!display.isOnScreen(which)) return;
        const reload = async () => {
          const { page } = await kept.get();
          // An agent at work there knows itself where to go on.
          const isFree = which === 'user' || !working;
          if (isFree && /^https?:/.test(url)) await page.goto(url);
        };
        reload().catch(() => {}); // whoever uses the view next starts it again
      },
    });
    return kept;
  };
  /** Signing in through another account happens in a window of its own. */
  const popups = (): Popups => (openLogins.size > 0 ? 'allow' : 'here');
  const agentView = keep('agent', () => ({ popups: popups() }));
  const userView = keep('user', () => ({
    popups: 'here',
    onFileRefused: () => display.setHint('user', "Files can be downloaded in the browser's own window."),
    onDialog(dialog) {
      const ask = async () => {
        const screen = await display.screen();
        const view = userView.current();
        if (!view || !screen?.ask(view, dialog)) await dialog.dismiss();
      };
      ask().catch(() => {}); // the page or the window has gone
    },
  }));
  const display = createDisplay({
    window,
    views: { agent: agentView, user: userView },
    openOwnWindow: (view) => browser.bringToFront(view),
    closeOwnWindow: () => browser.sendToBack(),
    onAddress: (url) => host.emit('browser-meta', { url }),
  });

  const loginsChanged = () => {
    const view = agentView.current();
    if (view) view.popups = popups();
    const hint = openLogins.size > 0 ? 'Password manager, passkey or a second window needed?' : '';
    display.setHint('agent', hint);
    if (openLogins.size === 0) browser.closePopups().catch(() => {}); // the browser has gone
  };

  const restAgentPage = () => {
    clearTimeout(working);
    working = undefined;
    agentView
      .current()
      ?.paint(false)
      .catch(() => {}); // the view has gone
  };
  /** The page as it is, for whoever only looks at it. */
  const findAgentPage = async () => {
    await browser.start();
    try {
      return (await agentView.get()).page;
    } catch (cause) {
      throw new Error('In-app browser view not found.', { cause });
    }
  };
  /** Focus and layout are lost with a connection. */
  const getReady = async () => {
    // Whoever works here now is not the user: a login that is still waited for was given up.
    if (openLogins.size > 0) {
      openLogins.clear();
      loginsChanged();
    }
    const view = await agentView.get();
    clearTimeout(working);
    working = setTimeout(restAgentPage, WORK_MS).unref();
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
      await findAgentPage();
      await agentView.getAlive();
      return getReady();
    },
    async getPaintingAgentPage({ log } = {}) {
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
      await findAgentPage();
      const room: LoginRoom = {
        page: findAgentPage,
        leave() {
          if (openLogins.delete(room)) loginsChanged();
        },
      };
      openLogins.add(room);
      loginsChanged();
      return room;
    },
    openAddresses: browser.openAddresses,
    cookies: browser.cookies,
    forgetConnection: () => browser.disconnect(),
    shutDown: () => browser.end(),
  };
  return pages;
}
