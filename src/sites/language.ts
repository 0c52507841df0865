// The language that a site speaks with the user. Most agents need it in English.

import type { Page } from 'puppeteer-core';
import { isOnPlatform, type LoginPlatform, sessionOf } from '../browser/browser.ts';
import { type PlatformKey, platformFacts } from '../shared/shared.ts';
import { isEnglish } from './labels.ts';
import { platformLogins } from './logins.ts';
import { OTHER_LANGUAGE, SendError } from './outgoing.ts';

/**
 * Throws a message for the user when this kind of agent does not find its way on the open page. Does nothing
 * while the page shows another site.
 */
export async function assertLanguage(page: Page, kind: PlatformKey, site: LoginPlatform): Promise<void> {
  const login = platformLogins[site];
  if (platformFacts(kind)?.inAnyLanguage || !isOnPlatform(login, page.url())) return;
  // A page that does not answer is reported elsewhere.
  const language = await page.evaluate(() => document.documentElement.lang).catch(() => '');
  if (isEnglish(language)) return;
  // To strangers, sites speak the language of the browser.
  if (!sessionOf(login, await page.browserContext().cookies())) return;
  const reason = `${login.name} is in ${nameOf(language)}. Agents need it in English: change that in the site's settings.`;
  throw new SendError(reason, OTHER_LANGUAGE);
}

function nameOf(language: string): string {
  try {
    return new Intl.DisplayNames('en', { type: 'language' }).of(language.split(/[-_]/)[0]) ?? language;
  } catch {
    return 'another language';
  }
}
