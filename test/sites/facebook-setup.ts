// A browser on the stand-in of Facebook, in which ada is logged in.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { createFacebook, type FacebookDouble } from '../doubles/facebook/facebook.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';

export interface Setup extends AsyncDisposable {
  facebook: FacebookDouble;
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

export async function openFacebook(conversations = ''): Promise<Setup> {
  const facebook = createFacebook({ conversations, thinks: 20 });
  const sites = await serveSites({ 'facebook.com': facebook.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...facebook.session(name));
  await logIn();
  return {
    facebook,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
