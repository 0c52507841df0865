// A browser with a stand-in, in which ada is logged in.

import type { CookieData, Page } from 'puppeteer-core';
import { afterAll } from 'vitest';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { inInventedLanguage } from '../doubles/invented-language.ts';
import { type Site, type SiteAnswer, type SiteRequest, type Sites, serveSites } from '../doubles/sites.ts';

export interface OpenSite extends AsyncDisposable {
  sites: Sites;
  page: Page;
  logIn(name?: string): Promise<void>;
  /**
   * From now on, the site uses invented words, and its pages claim to be in this language, such as "eo". A function
   * is asked about each request.
   */
  speak(language: string | ((request: SiteRequest) => string)): void;
}

interface Double {
  site: Site;
  session(name: string): CookieData | CookieData[];
}

/** What the sites show by their marks, as well as in words. */
const MARKS =
  / (?:data-testid=\\?"(?:userFollowIndicator|socialContext)\\?"|slot=\\?"comment-reply\\?")|(?<=Replying to )<a [^>]*>(?=@\w+<)/g;

/**
 * Pages in English without these marks: sites change them, and not all of their layouts have them. What they say
 * is enough there.
 */
function withWordsAlone(answer: SiteAnswer): SiteAnswer {
  if (typeof answer === 'string') return answer.replace(MARKS, '');
  return typeof answer?.body === 'string' ? { ...answer, body: answer.body.replace(MARKS, '') } : answer;
}

/** A browser that finds the stand-ins of these hosts, whichever test they belong to just now. */
async function startBrowser(hosts: string[]) {
  const now: { site?: Site } = {};
  const site: Site = (request) => now.site?.(request);
  const sites = await serveSites(Object.fromEntries(hosts.map((host) => [host, site])));
  const browser = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  return { hosts: String(hosts), now, sites, browser };
}

/** Browsers that no test uses at the moment. A new one for each test would take half of the time. */
const idle: Awaited<ReturnType<typeof startBrowser>>[] = [];

afterAll(async () => {
  for (const { browser, sites } of idle.splice(0)) {
    await browser.close();
    await sites.close();
  }
});

export async function openSite(double: Double, ...hosts: string[]): Promise<OpenSite> {
  const names = new Set<string>();
  const requests: SiteRequest[] = [];
  let languageFor = (_request: SiteRequest) => '';
  const place = idle.findIndex((one) => one.hosts === String(hosts) && one.browser.connected);
  const used = place < 0 ? await startBrowser(hosts) : idle.splice(place, 1)[0];
  used.now.site = async (request) => {
    requests.push(request);
    const language = languageFor(request);
    return language
      ? inInventedLanguage({ ...double, names }, language, request)
      : withWordsAlone(await double.site(request));
  };
  // Cookies, cache and storage are its own.
  const context = await used.browser.createBrowserContext();
  const page = await context.newPage();
  const logIn = (name = 'ada') => {
    names.add(name);
    return context.setCookie(...[double.session(name)].flat());
  };
  await logIn();
  return {
    sites: { ...used.sites, requests },
    page,
    logIn,
    speak(language) {
      languageFor = typeof language === 'function' ? language : () => language;
    },
    async [Symbol.asyncDispose]() {
      used.now.site = undefined;
      await context.close();
      idle.push(used);
    },
  };
}
