// A browser with a stand-in, in which ada is logged in.

import type { CookieData, Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { inInventedLanguage } from '../doubles/invented-language.ts';
import { type Site, type Sites, serveSites } from '../doubles/sites.ts';

export interface OpenSite extends AsyncDisposable {
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
  /** From now on, the site uses invented words, and its pages claim to be in this language, such as "eo". */
  speak(language: string): void;
}

interface Double {
  site: Site;
  session(name: string): CookieData | CookieData[];
}

export async function openSite(double: Double, ...hosts: string[]): Promise<OpenSite> {
  const names = new Set<string>();
  let language = '';
  const site: Site = (request) =>
    language ? inInventedLanguage({ ...double, names }, language, request) : double.site(request);
  const sites = await serveSites(Object.fromEntries(hosts.map((host) => [host, site])));
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await browser.pages();
  const logIn = (name = 'ada') => {
    names.add(name);
    return browser.setCookie(...[double.session(name)].flat());
  };
  await logIn();
  return {
    sites,
    page,
    logIn,
    speak(spoken) {
      language = spoken;
    },
    async [Symbol.asyncDispose]() {
      await browser.close();
      await sites.close();
    },
  };
}
