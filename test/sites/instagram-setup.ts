// A browser on the stand-in of Instagram, in which ada is logged in.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { createInstagram, type InstagramDouble } from '../doubles/instagram/instagram.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';

export interface Setup extends AsyncDisposable {
  instagram: InstagramDouble;
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

export async function openInstagram(conversations = '', people = ''): Promise<Setup> {
  const instagram = createInstagram({ conversations, people, thinks: 20 });
  const sites = await serveSites({ 'instagram.com': instagram.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...instagram.session(name));
  await logIn();
  return {
    instagram,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
