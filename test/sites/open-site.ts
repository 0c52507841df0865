// A browser with a stand-in, in which ada is logged in.

import type { CookieData, Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { type Site, type Sites, serveSites } from '../doubles/sites.ts';

export interface OpenSite extends AsyncDisposable {
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
}

interface Double {
  site: Site;
  session(name: string): CookieData | CookieData[];
}

export async function openSite(double: Double, ...hosts: string[]): Promise<OpenSite> {
  const sites = await serveSites(Object.fromEntries(hosts.map((host) => [host, double.site])));
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => browser.setCookie(...[double.session(name)].flat());
  await logIn();
  return {
    sites,
    page,
    logIn,
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
