// Reading pages that are not finished: the site may replace them at any moment by its own navigation, and
// draws them piece by piece.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Reader, readPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

const AGAIN_MS = 1500;
const DRAWN_MS = 8000;
const REPLACED = /execution context was destroyed|cannot find context|target closed|detached/i;

/** Reads a page, and once more when it is replaced meanwhile. */
export async function readSettled<Arguments extends unknown[], Result>(
  page: Page,
  reader: Reader<Arguments, Result>,
  ...args: Arguments
): Promise<Result> {
  try {
    return await readPage(page, reader, ...args);
  } catch (error) {
    if (!REPLACED.test(String(error))) throw error;
    await pause(AGAIN_MS);
    return readPage(page, reader, ...args);
  }
}

/** Waits for an element, which a slow page draws late. False when it does not come in time. */
export async function waitForElement(page: Page, selector: string, ms = DRAWN_MS): Promise<boolean> {
  const isThere = () => readSettled(page, (dom, selector) => dom.find(selector) !== null, selector);
  return (await waitFor(isThere, { ms })) === true;
}
