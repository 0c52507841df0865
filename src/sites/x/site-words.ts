// The messages that the site itself shows on a page. People also write "something went wrong", and that must
// not be confused with a message of the site.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';
import { followRequests } from '../requests.ts';
import { postElement } from './cards.ts';

/** Names and texts that people wrote, also in quoted posts and previews of links. */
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
  /** The site shows nothing about this person. */
  gone: boolean;
  /** The person does not exist, or no longer exists. */
  missing: boolean;
  /** The page is empty, which says nothing about the person. */
  empty: boolean;
}

export async function readNotice(page: Page): Promise<Notice> {
  const words = await readPage(page, siteWords, WRITTEN_BY_PEOPLE);
  return {
    slowDown: SLOW_DOWN.test(words ?? '') || (await isRefused(page)),
    gone: GONE.test(words ?? ''),
    missing: MISSING.test(words ?? ''),
    empty: words === null,
  };
}

/** Whether the page shows no posts because the site refused its requests, whatever language it says that in. */
export const isRefused = async (page: Page): Promise<boolean> =>
  followRequests(page).wereTooMany &&
  !(await readPage(page, (dom, post) => dom.find(post) !== null, postElement));

/** Whether the site says that a search found nothing. While the page is loading, it does not say anything. */
export async function hasNoResults(page: Page): Promise<boolean> {
  return /\bno results for\b/i.test((await readPage(page, siteWords, WRITTEN_BY_PEOPLE)) ?? '');
}

function siteWords(dom: Dom, except: string): string | null {
  const column = dom.find('[data-testid="primaryColumn"]');
  return column && dom.allText(column, except);
}
