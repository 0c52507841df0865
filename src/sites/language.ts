// The language that a site speaks with the user. Most agents need it in English.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, isOnPlatform, type LoginPlatform, sessionOf } from '../browser/browser.ts';
import { type PlatformKey, platformFacts } from '../shared/shared.ts';
import { isEnglish } from './labels.ts';
import { load } from './loading.ts';
import { hasLoginEnded, notLoggedIn } from './logged-in.ts';
import { platformLogins } from './logins.ts';
import { OTHER_LANGUAGE, SendError } from './outgoing.ts';

/**
 * Throws a message for the user when this kind of agent does not find its way on the open page, or when the page
 * is in another language because the login has ended. Does nothing while the page shows another site. True if the
 * page was in another language, and is in English after it was loaded anew: what was read before proves nothing.
 */
export async function assertLanguage(page: Page, kind: PlatformKey, site: LoginPlatform): Promise<boolean> {
  const login = platformLogins[site];
  if (platformFacts(kind)?.inAnyLanguage || !isOnPlatform(login, page.url())) return false;
  if (isEnglish(await languageOf(page))) return false;
  // To strangers, sites speak the language of the browser.
  if (!sessionOf(login, await page.browserContext().cookies())) return false;
  // The page may still be open from before the user changed the language.
  await load(page, page.url().replace(/#.*/, ''), site);
  const language = await languageOf(page);
  if (isEnglish(language) || isLoginAddress(page.url(), login.loggedOutPaths)) return true;
  if (await hasLoginEnded(page, site)) throw notLoggedIn(site);
  const reason = `${login.name} is in ${nameOf(language)}. Agents need it in English: change that in the site's settings.`;
  throw new SendError(reason, OTHER_LANGUAGE);
}

/** Empty when the page does not answer, which is reported elsewhere. */
const languageOf = (page: Page): Promise<string> =>
  page.evaluate(() => document.documentElement.lang).catch(() => '');

function nameOf(language: string): string {
  try {
    return new Intl.DisplayNames('en', { type: 'language' }).of(language.split(/[-_]/)[0]) ?? language;
  } catch {
    return 'another language';
  }
}
