// The messages that the site itself shows on a page. People also write "something went wrong", and that must
// not be confused with a message of the site.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';
import { followRequests } from '../requests.ts';
import { postElement, postText } from './cards.ts';

/** Names and texts that people wrote, also in quoted posts and previews of links. */
export const WRITTEN_BY_PEOPLE = [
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
  .concat(postText, '[contenteditable]', '[role="heading"]', 'h1', 'h2')
  .join(', ');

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

/** What the site says on the open profile. */
export async function readNotice(page: Page): Promise<Notice> {
  const { isNobody, ...notice } = await readPage(page, noticeOf, WRITTEN_BY_PEOPLE);
  const slowDown = notice.slowDown || (await isRefused(page));
  return { ...notice, slowDown, gone: notice.gone || (isNobody && !slowDown) };
}

/** Whether the page shows no posts because the site refused its requests, whatever language it says that in. */
export const isRefused = async (page: Page): Promise<boolean> =>
  followRequests(page).wereTooMany &&
  !(await readPage(page, (dom, post) => dom.find(post) !== null, postElement));

/** Whether the site says that a search found nothing. While the page is loading, it does not say anything. */
export const hasNoResults = (page: Page): Promise<boolean> =>
  readPage(
    page,
    (dom, except) => {
      const column = dom.find('[data-testid="primaryColumn"]');
      return column !== null && dom.says(dom.allText(column, except), 'x.no-results') === 'yes';
    },
    WRITTEN_BY_PEOPLE,
  );

function noticeOf(dom: Dom, except: string) {
  const column = dom.find('[data-testid="primaryColumn"]');
  const words = column ? dom.allText(column, except) : '';
  const missing = dom.says(words, 'x.missing');
  return {
    slowDown: dom.says(words, 'x.slow-down') === 'yes',
    gone: missing === 'yes' || dom.says(words, 'x.protected') === 'yes',
    missing: missing === 'yes',
    empty: column === null,
    /** In another language, the site says something in place of the person. */
    isNobody: missing === 'unknown' && words !== '' && dom.find('[data-testid="UserName"]') === null,
  };
}
