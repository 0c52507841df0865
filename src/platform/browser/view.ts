// One tab of the background browser: a page that works unseen and believes that it is looked at.

import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Dialog, Page } from 'puppeteer-core';
import { enableFocusEmulation, lastingSession } from './focus.ts';
import { askForFrames } from './frames.ts';

/** The layout of a page that is not shown. */
export const PARKED_SIZE = { width: 1280, height: 900 };

const ANSWER_MS = 2_000;
/** A load that takes longer than this no longer excuses a page that does not answer. */
const LOADING_MS = 30_000;

/** What happens with a window that the page asks for: opened, loaded in this view, or refused. */
export type Popups = 'allow' | 'here' | 'refuse';

export interface ViewOptions {
  /** `page.close()` does nothing, and the tab outlives a lost connection. */
  lasting?: boolean;
  popups: Popups;
  /**
   * Answers the page's dialogs; without it each is accepted at once. The question whether to leave a page is
   * always accepted.
   */
  onDialog?: (dialog: Dialog) => void;
  /** The tab is gone though nobody closed the view: its window was closed, or the browser was lost. */
  onLost?: () => void;
  /** The page wanted to download a file, which only the browser's own window lets it do. */
  onFileRefused?: () => void;
  /** The page shows another address. */
  onNavigated?: (url: string) => void;
}

export interface View {
  targetId: string;
  page: Page;
  popups: Popups;
  isOpen(): boolean;
  /** The page's renderer has died: only loading a page brings it back. */
  isCrashed(): boolean;
  /** A page is being loaded, or another one has come since `before` (a value of `navigations`). */
  isBusyLoading(before?: number): boolean;
  navigations(): number;
  /**
   * Lays the page out for an area; without one the layout follows the window. Like `paint` it never
   * fails: a page that hangs stays as it is.
   */
  layOut(size: { width: number; height: number; scale?: number } | null): Promise<void>;
  /** Off, an unseen page paints two or three times a second and costs next to nothing. */
  paint(on: boolean): Promise<void>;
  /** Ends the page at once, whatever it is doing: pending calls fail. */
  close(): Promise<void>;
}

/** What the browser does for its views. */
interface Keeper {
  closeTarget(targetId: string): Promise<void>;
  /** Puts the browser's window out of sight again, after a question brought it up. */
  park(): void;
  refusesFiles(): boolean;
}

export interface ManagedView extends View {
  lasting: boolean;
  /** The window that the page asked for last. */
  wish?: { url: string; at: number };
  load(url: string): Promise<void>;
  /** The tab is gone or out of reach. */
  markClosed(): void;
  /** Marks a tab that we leave ourselves: nobody needs to hear that it is lost. */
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
  // The page may tell of a crash before our own session does, and listeners may ask for the view at once.
  page.on('error', () => {
    load.crashed = true;
  });
  const isClosed = page.isClosed.bind(page);
  let open = true;
  let painting = false;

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
      const { width = 0, height = 0, scale = 1 } = size ?? {};
      const layout = { width, height, deviceScaleFactor: scale, mobile: false };
      return patiently(
        size
          ? client.send('Emulation.setDeviceMetricsOverride', layout)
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
    // Code that works on the page may have its own handler, which goes first.
    setImmediate(() => {
      if (!dialog.handled) {
        if (options.onDialog && !leaving) options.onDialog(dialog);
        else dialog.accept().catch(() => {});
      }
      if (leaving) keeper.park();
    });
  });
  nameCauses(page);
  // The client does not notice that a page is closed once its connection was let go of.
  page.isClosed = () => !view.isOpen();
  // The client's own versions of these two would take the user's focus, or end a page that others still use.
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

/** Callers look for words such as "Target closed". When a wait fails, the client has them in the cause. */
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
    // For a page that cannot be reached the browser shows an error page with an address of its own.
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
