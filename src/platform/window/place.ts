// Remembers the window's position and size. The browser does neither for this kind of window, and has no
// minimum size.

import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import type { CDPSession, Page } from 'puppeteer-core';

export interface Size {
  width: number;
  height: number;
}

export interface Bounds extends Size {
  left: number;
  top: number;
}

/** The window's position when it is not maximised, and whether it is. */
export interface Place extends Bounds {
  maximized: boolean;
}

/** The height of the smallest title bars. If one is taller, enough of it is visible to drag the window. */
const TITLE_BAR = 20;

export function readPlace(file: string): Place | null {
  try {
    const { left, top, width, height, maximized } = JSON.parse(readFileSync(file, 'utf8'));
    if (![left, top, width, height].every(Number.isInteger)) return null;
    return { left, top, width, height, maximized: maximized === true };
  } catch {
    return null;
  }
}

/**
 * Moves and resizes a window as little as possible so that it fits into the area, but not below the minimum
 * size.
 */
function fitInto(area: Bounds, window: Bounds, minimum: Size): Bounds {
  const width = clamp(window.width, minimum.width, area.width);
  const height = clamp(window.height, minimum.height, area.height);
  return {
    left: clamp(window.left, area.left, area.left + area.width - width),
    top: clamp(window.top, area.top, area.top + area.height - height),
    width,
    height,
  };
}

/**
 * Moves the window into the visible area. From then on, saves its position and enforces the minimum size.
 * Call `settled` after each resize.
 */
export async function keepPlace(
  page: Page,
  client: CDPSession,
  file: string,
  minimum: Size,
): Promise<{ settled(): void }> {
  const { windowId } = await client.send('Browser.getWindowForTarget');
  let saved = readPlace(file);

  const read = async () => {
    const { bounds } = await client.send('Browser.getWindowBounds', { windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
    return { place: { left, top, width, height }, state: windowState };
  };
  const workArea = () =>
    page.evaluate((titleBar) => {
      const {
        availLeft = 0,
        availTop = 0,
        availWidth,
        availHeight,
      } = screen as Screen & Partial<Record<string, number>>;
      // If the desktop draws the title bar around the window, there must be room for it above. The inner size
      // is measured in the units of a zoomed page, the outer one is not.
      const zoom = outerWidth / innerWidth;
      const above = outerHeight - innerHeight * zoom < titleBar / 2 ? titleBar : 0;
      return { left: availLeft, top: availTop + above, width: availWidth, height: availHeight - above };
    }, TITLE_BAR);
  const fit = async (area: Bounds, place: Bounds) => {
    const { place: now } = await read();
    const fitted = fitInto(area, place, minimum);
    if (!isSame(fitted, now)) await client.send('Browser.setWindowBounds', { windowId, bounds: fitted });
  };
  const save = async () => {
    const { place, state } = await read();
    if (state !== 'normal' && state !== 'maximized') return;
    const maximized = state === 'maximized';
    const next = { ...(maximized && saved ? saved : place), maximized };
    if (saved && isSame(saved, next) && saved.maximized === maximized) return;
    writeFileSync(`${file}.new`, JSON.stringify(next));
    renameSync(`${file}.new`, file);
    saved = next;
  };

  const area = await workArea();
  const { place } = await read();
  await fit(area, saved ? place : centre(area, place));
  if (saved?.maximized) {
    await client.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } });
  }

  // Moving a window triggers no event, and when it is closed it is too late to ask for its position.
  const timer = setInterval(() => save().catch(() => {}), 3000).unref();
  page.browser().once('disconnected', () => clearInterval(timer));
  let pause: NodeJS.Timeout;
  return {
    settled() {
      clearTimeout(pause);
      // Corrected only when the mouse has stopped. Earlier, the correction would interfere with the user's
      // dragging.
      pause = setTimeout(async () => {
        try {
          const { place, state } = await read();
          const tooSmall = place.width < minimum.width || place.height < minimum.height;
          if (state === 'normal' && tooSmall) await fit(await workArea(), place);
          await save();
        } catch {} // the window was closed
      }, 100);
    },
  };
}

/**
 * Centres the window, but never higher than the window manager has placed it, since the title bar needs room.
 */
function centre(area: Bounds, { top, width, height }: Bounds): Bounds {
  return {
    left: area.left + Math.round((area.width - width) / 2),
    top: Math.max(top, area.top + Math.round((area.height - height) / 2)),
    width,
    height,
  };
}

function isSame(a: Bounds, b: Bounds): boolean {
  return a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height;
}

function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(value, min), max);
}
