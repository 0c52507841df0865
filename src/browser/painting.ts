// Checks that a view still gives pictures. Without them a run would fail later, somewhere deep inside.

import { type BackgroundBrowser, capturePage, type View } from '../platform/platform.ts';
import { leaveTrace } from '../shared/shared.ts';
import { CdpTimeoutError, withCdpTimeout } from './bounded.ts';
import type { Shown } from './display.ts';
import type { KeptView } from './kept-view.ts';

/** The agent view gave no picture, not even after it was rebuilt. */
export class BrowserNotPaintingError extends Error {
  constructor(detail: string) {
    super(`In-app browser is not rendering (${detail}). Restart Tarvo AI if this persists.`);
    this.name = 'BrowserNotPaintingError';
  }
}

const PICTURE_MS = 5_000;
/** The last attempt waits longer: nothing is left to repair, and perhaps the computer is only busy. */
const LAST_PICTURE_MS = 30_000;
const ANSWER_MS = 10_000;

interface Proof {
  view(): Promise<View>;
  /** Puts the view where it belongs once more. */
  place(view: View): Promise<void>;
  rebuild(): Promise<void>;
  warn(msg: string): void;
}

/** The view, once it has given a picture; repaired or rebuilt on the way where that is needed. */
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

/** Brings the pictures of a page back while the user looks at it, one repair at a time. */
export function createRepair({ browser, views, isAtWork, place, warn }: RepairOptions) {
  let isUnderWay = false;

  async function repair(which: Shown): Promise<void> {
    const { [which]: kept } = views;
    const view = kept.current();
    if (!view) return;
    await browser.wakeViews();
    await place(view);
    // Rebuilding would take the page from an agent at work, whose run is watched over already.
    if (isAtWork(which)) return;
    const rebuild = async () => {
      const url = view.page.url();
      await kept.replace();
      await (await kept.get()).page.goto(url);
    };
    await provePainting({ view: kept.get, place, rebuild, warn });
  }

  return async (which: Shown): Promise<void> => {
    if (isUnderWay) return;
    isUnderWay = true;
    await repair(which).catch((error) => leaveTrace('view', error));
    isUnderWay = false;
  };
}

/** Whether the page's scripts still answer, or another page is being loaded. */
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
