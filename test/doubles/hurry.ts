// Pauses of human length for tests that cannot wait: the clock jumps, and the page gets the time it needs.
//
//   vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));
//   beforeEach(() => hurry(page));

import type { Page } from 'puppeteer-core';
import { vi } from 'vitest';

const PATIENCE_MS = 10_000;

let page: Page | undefined;
let ahead = 0;

export function hurry(on: Page): void {
  page = on;
  ahead = 0;
  const now = Date.now.bind(Date);
  vi.spyOn(Date, 'now').mockImplementation(() => now() + ahead);
}

/** In place of the function of this name in `node:timers/promises`. */
export async function setTimeout<T>(ms = 0, value?: T): Promise<T | undefined> {
  ahead += ms;
  if (ms >= 250 && page) await settle(page);
  return value;
}

/** The page drew itself, got every answer that it waited for, and asks for nothing more. */
async function settle(page: Page): Promise<void> {
  let asked = true;
  const note = () => {
    asked = true;
  };
  page.on('request', note);
  while (asked) {
    asked = false;
    await draw(page);
    await page.waitForNetworkIdle({ idleTime: 20, timeout: PATIENCE_MS }).catch(() => {});
    await draw(page);
  }
  page.off('request', note);
}

async function draw(page: Page): Promise<void> {
  const drawn = page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  const late = new Promise((resolve) => globalThis.setTimeout(resolve, PATIENCE_MS));
  await Promise.race([drawn.catch(() => {}), late]);
}
