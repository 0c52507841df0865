// A headless Chromium for tests that look at pages. It ends with the test process, whatever happens.

import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { findBrowser, rootSwitches } from '../../src/platform/platform.ts';

/** Without them each page gets a process of its own, which takes three times the work. */
const ONE_PROCESS = ['--disable-back-forward-cache', '--disable-features=RenderDocument'];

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
