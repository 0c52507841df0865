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
import type { BrowserPages, LoginPages } from './pages.ts';
import { isAlive, provePainting } from './painting.ts';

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
  let popups: Popups = 'here';
  let isTaskVisible = () => false;
  let working: NodeJS.Timeout | undefined;
  /** A login that the user gave up for another one goes on being waited for. */
  let openLogins = 0;

  const keep = (which: Shown, view: KeptViewOptions['view']): KeptView => {
    const kept = keepView(browser, {
      view: () => ({
        ...view(),
        onNavigated: (url) => display.navigated(which, url),
      }),
      async onOpened(opened) {
        await opened.paint(which === 'agent' && working !== undefined);
        await display.place(opened);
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
  const agentView = keep('agent', () => ({ popups }));
  const userView = keep('user', () => ({
    popups: 'here',
    onDialog(dialog) {
      const ask = async () => {
        const screen = await display.screen();
        const view = userView.current();
        if (!view || !screen?.ask(view, dialog)) await dialog.accept();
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
      if (!(await isAlive(await agentView.get()))) await agentView.replace();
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
        newPage: async () => (isTaskVisible() ? pages.getAgentPage() : (await pages.newHiddenPage()).page),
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
      const { page } = await userView.get();
      await enableFocusEmulation(page);
      display.display('user');
      return page;
    },
    async withAnyPage(look) {
      return look(await findAgentPage());
    },
    async enterLoginRoom() {
      await findAgentPage();
      const allow = (next: Popups, hint: string) => {
        popups = next;
        const view = agentView.current();
        if (view) view.popups = next;
        display.setHint(hint);
      };
      // Signing in through another account happens in a window of its own.
      allow('allow', 'Password manager, passkey or a second window needed?');
      openLogins++;
      return {
        page: findAgentPage,
        leave() {
          openLogins--;
          if (openLogins === 0) allow('here', '');
        },
      };
    },
    openAddresses: browser.openAddresses,
    cookies: browser.cookies,
    forgetConnection: () => browser.disconnect(),
    shutDown: () => browser.end(),
  };
  return pages;
}
