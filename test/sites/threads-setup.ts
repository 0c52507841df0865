// A browser on the stand-in of Threads, in which ada is logged in.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';
import { createThreads, type ThreadsDouble } from '../doubles/threads/threads.ts';

export interface Setup extends AsyncDisposable {
  threads: ThreadsDouble;
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

export async function openThreads(conversations = ''): Promise<Setup> {
  const threads = createThreads({ conversations, thinks: 20 });
  const sites = await serveSites({ 'threads.com': threads.site, 'threads.net': threads.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...threads.session(name));
  await logIn();
  return {
    threads,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
