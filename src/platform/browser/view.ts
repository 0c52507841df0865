// A tab of the background browser. Its page works while hidden, and believes that it is visible.

import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Dialog, Page } from 'puppeteer-core';
import { enableFocusEmulation, lastingSession } from './focus.ts';
import { askForFrames, keepLayout } from './frames.ts';

/** The size of a hidden page. */
export const PARKED_SIZE = { width: 1280, height: 900 };

const ANSWER_MS = 2_000;
/** If loading takes longer than this, a page that does not answer counts as hanging. */
const LOADING_MS = 30_000;

/** What happens when the page opens a window: it is opened, loaded in this view instead, or refused. */
export type Popups = 'allow' | 'here' | 'refuse';

export interface ViewOptions {
  /** `page.close()` does nothing, and the tab survives a lost connection. */
  lasting?: boolean;
  popups: Popups;
  /**
   * Handles the page's dialogs. Default: each one is accepted. The question whether to leave a page is always
   * accepted.
   */
  onDialog?: (dialog: Dialog) => void;
  /** The tab was closed, but not by us: its window was closed, or the browser has ended. */
  onLost?: () => void;
  /** The page tried to download a file, which is only possible in the browser's own window. */
  onFileRefused?: () => void;
  /** The page has loaded another address. */
  onNavigated?: (url: string) => void;
}

export interface View {
  targetId: string;
  page: Page;
  popups: Popups;
  isOpen(): boolean;
  /** The page's renderer has crashed. Only loading a page helps. */
  isCrashed(): boolean;
  /** True while a page is loading, or if another one was loaded since `before` (a value of `navigations`). */
  isBusyLoading(before?: number): boolean;
  navigations(): number;
  /**
   * Sets the size of the page. Without an area, it has the size of the window. Like `paint`, this never
   * fails: a page that hangs stays as it is.
   */
  layOut(size: { width: number; height: number; scale?: number } | null): Promise<void>;
  /** When switched off, a hidden page only paints two or three times a second and uses almost no CPU time. */
  paint(on: boolean): Promise<void>;
  /** Closes the page immediately, whatever it is doing. Pending calls fail. */
  close(): Promise<void>;
}

/** The functions that the browser provides for its views. */
interface Keeper {
  closeTarget(targetId: string): Promise<void>;
  /** Hides the browser's window again after a dialog has brought it to the front. */
  park(): void;
  refusesFiles(): boolean;
}

export interface ManagedView extends View {
  lasting: boolean;
  /** The last window that the page has requested. */
  wish?: { url: string; at: number };
  load(url: string): Promise<void>;
  /** Call this when the tab was closed or can no longer be reached. */
  markClosed(): void;
  /** For a tab that we leave on purpose: `onLost` is not called. */
  letGo(): void;
}

export async function manageView(
  page: Page,
  targetId: string,
  options: ViewOptions,
  keeper: Keeper,
): Promise<ManagedView> {
  const client = await lastingSession(page);
  const load = followLoading(client, targetId, options.onNavigated);
  // The page may report a crash earlier than our own session, and listeners may use the view immediately.
  page.on('error', () => {
    load.crashed = true;
  });
  const isClosed = page.isClosed.bind(page);
  let open = true;
  let painting = false;
  let layout: Parameters<View['layOut']>[0] = PARKED_SIZE;

  const view: ManagedView = {
    targetId,
    page,
    popups: options.popups,
    lasting: options.lasting ?? false,
    isOpen: () => open && !client.detached,
    isCrashed: () => load.crashed,
    isBusyLoading: (before = load.navigations) =>
      load.navigations !== before || Date.now() - load.since < LOADING_MS,
    navigations: () => load.navigations,
    layOut(size) {
      layout = size;
      const { width = 0, height = 0, scale = 1 } = size ?? {};
      const metrics = { width, height, deviceScaleFactor: scale, mobile: false };
      return patiently(
        size
          ? client.send('Emulation.setDeviceMetricsOverride', metrics)
          : client.send('Emulation.clearDeviceMetricsOverride'),
      );
    },
    async paint(on) {
      if (painting === on) return;
      painting = on;
      await patiently(askForFrames(client, on));
    },
    async close() {
      if (!open) return;
      open = false;
      const closed = new Promise<void>((resolve) => page.once('close', () => resolve()));
      await keeper.closeTarget(targetId).catch(() => {});
      if (!isClosed()) await patiently(closed);
    },
    async load(url) {
      await client.send('Page.navigate', { url });
    },
    markClosed() {
      if (!open) return;
      open = false;
      options.onLost?.();
    },
    letGo() {
      open = false;
    },
  };

  client.on('Page.windowOpen', ({ url }) => {
    view.wish = { url, at: Date.now() };
  });
  client.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
    if (disposition === 'newTab' || disposition === 'newWindow') view.wish = { url, at: Date.now() };
  });
  client.on('Page.downloadWillBegin', () => keeper.refusesFiles() && options.onFileRefused?.());
  page.on('dialog', (dialog) => {
    const leaving = dialog.type() === 'beforeunload';
    // Code that uses the page may have its own handler, which is called first.
    setImmediate(() => {
      if (!dialog.handled) {
        if (options.onDialog && !leaving) options.onDialog(dialog);
        else dialog.accept().catch(() => {});
      }
      if (leaving) keeper.park();
    });
  });
  nameCauses(page);
  keepLayout(page, () => {
    const before = layout;
    return async () => {
      const now = layout;
      if (now === before) return;
      // The browser believes that the page still has this layout, and would do nothing.
      view.layOut(null);
      await view.layOut(now);
    };
  });
  // After the connection was closed, the library does not notice that a page was closed.
  page.isClosed = () => !view.isOpen();
  // The library's own versions of these two functions would take the focus from the user, or close a page
  // that others still use.
  page.bringToFront = async () => {};
  page.close = options.lasting ? async () => {} : () => view.close();

  await Promise.all([
    client.send('Page.enable'),
    client.send('Inspector.enable'),
    enableFocusEmulation(page),
    view.layOut(PARKED_SIZE),
  ]);
  return view;
}

async function patiently(work: Promise<void>): Promise<void> {
  await Promise.race([work.catch(() => {}), pause(ANSWER_MS, undefined, { ref: false })]);
}

/**
 * Callers search messages for texts such as "Target closed". When a wait fails, the library only has them in
 * the error's cause.
 */
export function nameCauses(page: Page): void {
  for (const method of ['waitForFunction', 'waitForSelector'] as const) {
    const wait = page[method].bind(page) as (...args: unknown[]) => Promise<unknown>;
    const telling = (...args: unknown[]) =>
      wait(...args).catch((error: Error) => {
        for (let { cause } = error; cause instanceof Error; cause = cause.cause) {
          error.message += `: ${cause.message}`;
        }
        throw error;
      });
    page[method] = telling as never;
  }
}

function followLoading(client: CDPSession, mainFrame: string, onNavigated?: (url: string) => void) {
  const load = { since: 0, navigations: 0, crashed: false };
  client.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === mainFrame) load.since = Date.now();
  });
  client.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === mainFrame) load.since = 0;
  });
  client.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrame) return;
    load.navigations++;
    // For an unreachable page, the browser shows an error page with its own address.
    onNavigated?.(frame.unreachableUrl ?? frame.url);
  });
  client.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === mainFrame) onNavigated?.(url);
  });
  client.on('Inspector.targetCrashed', () => {
    load.crashed = true;
  });
  client.on('Inspector.targetReloadedAfterCrash', () => {
    load.crashed = false;
  });
  return load;
}
