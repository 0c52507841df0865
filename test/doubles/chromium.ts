// Starts a headless Chromium for tests with pages. It always ends with the test process.

import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { findBrowser, rootSwitches } from '../../src/platform/platform.ts';

/** Without these options, each page gets its own process, and another one is kept ready, which takes four times the work. */
const ONE_PROCESS = [
  '--disable-back-forward-cache',
  '--disable-features=RenderDocument,SpareRendererForSitePerProcess',
];

/** Close it in `afterAll`, or declare it with `await using`. Its profile is temporary. */
export function launchTestBrowser(options: LaunchOptions = {}): Promise<Browser> {
  return puppeteer.launch({
    executablePath: findBrowser(),
    pipe: true,
    defaultViewport: { width: 1500, height: 1000 },
    ...options,
    args: [...rootSwitches(), ...ONE_PROCESS, ...(options.args ?? [])],
  });
}
