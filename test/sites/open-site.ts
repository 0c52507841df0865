// A browser with a stand-in, in which ada is logged in.

import type { CookieData, Page } from 'puppeteer-core';
import { splitWords } from '../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { inInventedLanguage } from '../doubles/invented-language.ts';
import { type Site, type SiteAnswer, type Sites, serveSites } from '../doubles/sites.ts';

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

export async function openSite(double: Double, ...hosts: string[]): Promise<OpenSite> {
  const names = new Set<string>();
  let language = '';
  const site: Site = async (request) =>
    language
      ? inInventedLanguage({ ...double, names }, language, request)
      : withWordsAlone(await double.site(request));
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
