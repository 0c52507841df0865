// A browser on the stand-in of X, in which ada is logged in, with the books of her account.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';
import { createX, type XDouble } from '../doubles/x/x.ts';

export interface Setup extends AsyncDisposable {
  x: XDouble;
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

export async function openX(conversations = '', people?: string): Promise<Setup> {
  const x = createX({ conversations, people, thinks: 20 });
  const sites = await serveSites({ 'x.com': x.site, 'twitter.com': x.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...x.session(name));
  await logIn();
  return {
    x,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
