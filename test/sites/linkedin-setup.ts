// A browser on the stand-in of LinkedIn, in which ada is logged in.

import type { Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { createLinkedIn, type LinkedInDouble } from '../doubles/linkedin/linkedin.ts';
import { type Sites, serveSites } from '../doubles/sites.ts';

export interface Setup extends AsyncDisposable {
  linkedin: LinkedInDouble;
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

export async function openLinkedIn(conversations = ''): Promise<Setup> {
  const linkedin = createLinkedIn({ conversations, thinks: 20 });
  const sites = await serveSites({ 'linkedin.com': linkedin.site });
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...linkedin.session(name));
  await logIn();
  return {
    linkedin,
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
