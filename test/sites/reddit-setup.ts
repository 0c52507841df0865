// A browser on the stand-in of Reddit, in which ada is logged in.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { createReddit, type RedditDouble } from '../doubles/reddit/reddit.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';

export interface Setup extends AsyncDisposable {
  reddit: RedditDouble;
  sites: Sites;
  page: Page;
  logIn(): Promise<void>;
}

export async function openReddit(threads = ''): Promise<Setup> {
  const reddit = createReddit({ threads, thinks: 20 });
  const sites = await serveSites({ 'reddit.com': reddit.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = () => browser.setCookie(reddit.session('ada'));
  await logIn();
  return {
    reddit,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
