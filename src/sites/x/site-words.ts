// What the site itself says on a page. People write "something went wrong" too, and their words must not pass
// for the site's.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';

/** Names and texts that people wrote, also in quoted posts and linked pages. */
export const WRITTEN_BY_PEOPLE = [
  'tweetText',
  'User-Name',
  'card.wrapper',
  'UserCell',
  'UserName',
  'UserDescription',
  'UserLocation',
  'UserUrl',
  'UserProfessionalCategory',
]
  .map((name) => `[data-testid="${name}"]`)
  .concat('[contenteditable]', '[role="heading"]', 'h1', 'h2')
  .join(', ');

const SLOW_DOWN = /rate limit exceeded|something went wrong|temporarily limited/i;
const MISSING = /account suspended|this account doesn.t exist/i;
const GONE = new RegExp(`these posts are protected|${MISSING.source}`, 'i');

export interface Notice {
  /** The site wants fewer requests from the account. */
  slowDown: boolean;
  /** The site shows nothing of this person. */
  gone: boolean;
  /** The person does not exist, or no longer. */
  missing: boolean;
  /** The page has drawn nothing at all, which tells nothing about anybody. */
  empty: boolean;
}

export async function readNotice(page: Page): Promise<Notice> {
  const words = await readPage(page, siteWords, WRITTEN_BY_PEOPLE);
  return {
    slowDown: SLOW_DOWN.test(words ?? ''),
    gone: GONE.test(words ?? ''),
    missing: MISSING.test(words ?? ''),
    empty: words === null,
  };
}

/** Whether the site itself says that a search found nothing; a slow page does not say anything yet. */
export async function hasNoResults(page: Page): Promise<boolean> {
  return /\bno results for\b/i.test((await readPage(page, siteWords, WRITTEN_BY_PEOPLE)) ?? '');
}

function siteWords(dom: Dom, except: string): string | null {
  const column = dom.find('[data-testid="primaryColumn"]');
  return column && dom.allText(column, except);
}
