// Skips the long pauses with which agents imitate people. The clock is moved forward instead, and the page gets only the
// time that it really needs:
//
//   vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));
//   beforeEach(() => hurry(page));

import type { HTTPRequest, Page } from 'puppeteer-core';
import { onTestFinished, vi } from 'vitest';

/** How long to wait for a page, since some sites never answer. */
const TIMEOUT_MS = 10_000;
/** In tests that cover days every answer is needed, however busy the machine is. */
const TIMEOUT_FOR_DAYS_MS = 240_000;
const LATE_MS = 8000;

let page: Page | undefined;
let ahead = 0;
let isClockOurs = false;
/** Nothing has changed on the page since the last pause. */
let isSettled = false;
/** The page has sent a request since it was drawn. */
let hasAsked = false;
/** `drawLate` is active, and the page was loaded when the pauses had this total length. */
let isLate = false;
let cameAt = 0;
/**
 * With `drawLate`, real time does not count. Otherwise, on a slow machine, time limits would be reached
 * before the page is drawn.
 */
let stoppedAt: number | undefined;
/** Requests of the page without an answer yet. */
const awaited = new Set<HTTPRequest>();

export function hurry(on: Page): void {
  turnTo(on);
  const now = Date.now.bind(Date);
  vi.spyOn(Date, 'now').mockImplementation(() => (stoppedAt ?? now()) + ahead);
}

/** For tests that cover days: until the test ends, only pauses and `vi.setSystemTime` move the clock. */
export function hurryThroughDays(on: Page, start: string): void {
  turnTo(on);
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(start) });
  isClockOurs = true;
  onTestFinished(() => {
    isClockOurs = false;
    vi.useRealTimers();
  });
}

function turnTo(on: Page): void {
  if (page !== on) watch(on);
  page = on;
  ahead = 0;
}

/** The total length of all pauses since `hurry`, regardless of how slow the machine is. */
export const pausedMs = () => ahead;

/** Replaces the function with this name in `node:timers/promises`. */
export async function setTimeout<T>(ms = 0, value?: T): Promise<T | undefined> {
  ahead += ms;
  if (isClockOurs) vi.setSystemTime(Date.now() + ms);
  if (ms >= 250 && page && !isSettled) {
    if (isLate && ahead - cameAt >= LATE_MS) {
      await page.evaluate(() => dispatchEvent(new Event('draw-late'))).catch(() => {});
    }
    await settle(page);
    isSettled = true;
    // Any new action on the page takes at least one turn of the event loop.
    setImmediate(() => {
      isSettled = false;
    });
  }
  return value;
}

/** Until the test ends, pages show the content of this element only after pauses of eight seconds. */
export async function drawLate(on: Page, selector: string): Promise<void> {
  const { identifier } = await on.evaluateOnNewDocument((selector) => {
    addEventListener('DOMContentLoaded', () => {
      const place = document.querySelector(selector);
      const drawn = [...(place?.childNodes ?? [])];
      place?.replaceChildren();
      addEventListener('draw-late', () => place?.append(...drawn), { once: true });
    });
  }, selector);
  isLate = true;
  stoppedAt = Date.now() - ahead;
  onTestFinished(async () => {
    isLate = false;
    stoppedAt = undefined;
    await on.removeScriptToEvaluateOnNewDocument(identifier);
  });
}

/** Waits until the page has been drawn, has received all answers, and requests nothing more. */
async function settle(page: Page): Promise<void> {
  const end = performance.now() + timeout();
  do {
    hasAsked = false;
    await draw(page);
    while (awaited.size > 0 && performance.now() < end) await later(2);
  } while (hasAsked && performance.now() < end);
  // Do not wait again for answers that have not arrived by now.
  awaited.clear();
}

async function draw(page: Page): Promise<void> {
  const drawn = page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  await Promise.race([drawn.catch(() => {}), later(timeout())]);
}

const timeout = () => (isClockOurs ? TIMEOUT_FOR_DAYS_MS : TIMEOUT_MS);

const later = (ms: number) => new Promise((resolve) => globalThis.setTimeout(resolve, ms));

function watch(page: Page): void {
  awaited.clear();
  page.on('request', (request) => {
    hasAsked = true;
    awaited.add(request);
  });
  page.on('requestfinished', (request) => awaited.delete(request));
  page.on('requestfailed', (request) => awaited.delete(request));
  // After a navigation, requests of the previous page are never answered, nor are those of a page that was
  // replaced before it loaded.
  page.on('framenavigated', (frame) => {
    if (frame !== page.mainFrame()) return;
    cameAt = ahead;
    const latest = [...awaited].findLast((request) => request.isNavigationRequest());
    awaited.clear();
    if (latest) awaited.add(latest);
  });
}
