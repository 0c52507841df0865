// Checks that a view still delivers pictures. Without them, a run would fail later with an error that is hard
// to understand.

import { type BackgroundBrowser, capturePage, type View } from '../platform/platform.ts';
import { logFailure } from '../shared/shared.ts';
import { CdpTimeoutError, withCdpTimeout } from './bounded.ts';
import type { Shown } from './display.ts';
import type { KeptView } from './kept-view.ts';

/** The agents' view delivered no picture, even after it was rebuilt. */
export class BrowserNotPaintingError extends Error {
  constructor(detail: string) {
    super(`In-app browser is not rendering (${detail}). Restart Tarvo AI if this persists.`);
    this.name = 'BrowserNotPaintingError';
  }
}

const PICTURE_MS = 5_000;
/** The last attempt waits longer: there is nothing left to repair, and the computer may just be busy. */
const LAST_PICTURE_MS = 30_000;
const ANSWER_MS = 10_000;

interface Proof {
  view(): Promise<View>;
  /** Puts the view back in its place. */
  place(view: View): Promise<void>;
  rebuild(): Promise<void>;
  warn(msg: string): void;
}

/** Returns the view once it has delivered a picture. Repairs or rebuilds it if necessary. */
export async function provePainting({ view, place, rebuild, warn }: Proof): Promise<View> {
  const repairs = [
    async () => {
      warn('Browser is not rendering; re-attaching the view.');
      await place(await view());
    },
    async () => {
      warn('Browser still not rendering; rebuilding the view.');
      await rebuild();
    },
  ];
  for (;;) {
    const shown = await view();
    const before = shown.navigations();
    const failure = await givesNoPicture(shown, repairs.length > 0 ? PICTURE_MS : LAST_PICTURE_MS);
    if (!failure) return shown;
    if (shown.isBusyLoading(before)) {
      warn('Browser paint check inconclusive (page busy); continuing.');
      return shown;
    }
    const repair = repairs.shift();
    if (!repair) throw new BrowserNotPaintingError(failure);
    await repair();
  }
}

export interface RepairOptions extends Pick<Proof, 'place' | 'warn'> {
  browser: Pick<BackgroundBrowser, 'wakeViews'>;
  views: Record<Shown, KeptView>;
  isAtWork(which: Shown): boolean;
}

/**
 * Repairs a page that stopped delivering pictures while the user was looking at it. Runs one repair at a
 * time.
 */
export function createRepair({ browser, views, isAtWork, place, warn }: RepairOptions) {
  let isInProgress = false;

  async function repair(which: Shown): Promise<void> {
    const { [which]: kept } = views;
    const view = kept.current();
    if (!view) return;
    await browser.wakeViews();
    await place(view);
    // Rebuilding would take the page away from a working agent. Its run is already supervised.
    if (isAtWork(which)) return;
    const rebuild = async () => {
      const url = view.page.url();
      await kept.replace();
      await (await kept.get()).page.goto(url);
    };
    await provePainting({ view: kept.get, place, rebuild, warn });
  }

  return async (which: Shown): Promise<void> => {
    if (isInProgress) return;
    isInProgress = true;
    await repair(which).catch((error) => logFailure('view', error));
    isInProgress = false;
  };
}

/** Whether the page's scripts still answer, or it is loading another page. */
export async function isAlive(view: View): Promise<boolean> {
  const before = view.navigations();
  try {
    await withCdpTimeout(() => view.page.evaluate('1'), ANSWER_MS, 'page check');
    return true;
  } catch (error) {
    return !(error instanceof CdpTimeoutError) || view.isBusyLoading(before);
  }
}

async function givesNoPicture(view: View, timeout: number): Promise<string | null> {
  try {
    const clip = { x: 0, y: 0, width: 8, height: 8 };
    await capturePage(view.page, { quality: 1, clip, timeout });
    return null;
  } catch (error) {
    const { message } = error as Error;
    return message.includes('timed out') ? `no picture within ${timeout / 1000} seconds` : message;
  }
}
