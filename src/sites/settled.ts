// Reading pages that the site may replace at any moment by its own navigation.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Reader, readPage } from './page-functions.ts';

const AGAIN_MS = 1500;
const REPLACED = /execution context was destroyed|cannot find context|target closed|detached/i;

/** A page that is replaced while it is read is read once more. */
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
