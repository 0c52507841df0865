// Pauses of human length for tests that cannot wait: the clock jumps, and the page gets the time it needs.
//
//   vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));
//   beforeEach(() => hurry(page));

import type { HTTPRequest, Page } from 'puppeteer-core';
import { onTestFinished, vi } from 'vitest';

/** Some sites never answer. */
const PATIENCE_MS = 10_000;
/** Those of a test that lives through days do: however busy the machine is, it sees what they show. */
const PATIENCE_FOR_DAYS_MS = 240_000;
const LATE_MS = 8000;

let page: Page | undefined;
let ahead = 0;
let isClockOurs = false;
/** Nothing was done to the page since. */
let isSettled = false;
/** The page asked for something since it was drawn. */
let hasAsked = false;
/** Pages draw late, and this one came after so many pauses. */
let isLate = false;
let cameAt = 0;
/** Only pauses count while pages draw late: on a slow machine patience would end before they come. */
let stoppedAt: number | undefined;
/** What the page waits for. */
const awaited = new Set<HTTPRequest>();

export function hurry(on: Page): void {
  turnTo(on);
  const now = Date.now.bind(Date);
  vi.spyOn(Date, 'now').mockImplementation(() => (stoppedAt ?? now()) + ahead);
}

/** For tests that live through days: until the test ends only pauses and `vi.setSystemTime` move the clock. */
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

/** How long the pauses since `hurry` were, however slow the machine is. */
export const pausedMs = () => ahead;

/** In place of the function of this name in `node:timers/promises`. */
export async function setTimeout<T>(ms = 0, value?: T): Promise<T | undefined> {
  ahead += ms;
  if (isClockOurs) vi.setSystemTime(Date.now() + ms);
  if (ms >= 250 && page && !isSettled) {
    if (isLate && ahead - cameAt >= LATE_MS) {
      await page.evaluate(() => dispatchEvent(new Event('draw-late'))).catch(() => {});
    }
    await settle(page);
    isSettled = true;
    // Whoever does something to the page waits for it, and so leaves this turn of the event loop.
    setImmediate(() => {
      isSettled = false;
    });
  }
  return value;
}

/** Until the test ends, pages show what stands in this element only after pauses of eight seconds. */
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

/** The page drew itself, got every answer that it waited for, and asks for nothing more. */
async function settle(page: Page): Promise<void> {
  const end = performance.now() + patience();
  do {
    hasAsked = false;
    await draw(page);
    while (awaited.size > 0 && performance.now() < end) await later(2);
  } while (hasAsked && performance.now() < end);
  // Whatever has not come by now is not waited for again.
  awaited.clear();
}

async function draw(page: Page): Promise<void> {
  const drawn = page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  await Promise.race([drawn.catch(() => {}), later(patience())]);
}

const patience = () => (isClockOurs ? PATIENCE_FOR_DAYS_MS : PATIENCE_MS);

const later = (ms: number) => new Promise((resolve) => globalThis.setTimeout(resolve, ms));

function watch(page: Page): void {
  awaited.clear();
  page.on('request', (request) => {
    hasAsked = true;
    awaited.add(request);
  });
  page.on('requestfinished', (request) => awaited.delete(request));
  page.on('requestfailed', (request) => awaited.delete(request));
  // Of what a page asked for before it was left, nobody hears again; nor of a page that another one took the place of.
  page.on('framenavigated', (frame) => {
    if (frame !== page.mainFrame()) return;
    cameAt = ahead;
    const latest = [...awaited].findLast((request) => request.isNavigationRequest());
    awaited.clear();
    if (latest) awaited.add(latest);
  });
}
