// Reads pages that are still loading. The site may replace them at any moment, and shows them piece by piece.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Reader, readPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

const AGAIN_MS = 1500;
const DRAWN_MS = 8000;
const REPLACED = /execution context was destroyed|cannot find context|target closed|detached/i;

/** Reads a page, and tries once more if it is replaced in the meantime. */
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

/** Waits for an element that may appear late. Resolves to false when it does not appear in time. */
export async function waitForElement(page: Page, selector: string, ms = DRAWN_MS): Promise<boolean> {
  const isThere = () => readSettled(page, (dom, selector) => dom.find(selector) !== null, selector);
  return (await waitFor(isThere, { ms })) === true;
}
