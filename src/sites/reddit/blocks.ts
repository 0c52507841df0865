// Pages that Reddit shows in place of others. The one for an account that reads too much is no ban: everything
// works again after half an hour. Others want something from the user first.

import type { Page } from 'puppeteer-core';
import { readPage } from '../page-functions.ts';
import { waitForElement } from '../settled.ts';

const BLOCK_PHRASES =
  /blocked by network security|whoa there,? pardner|you['’]?re doing that too much|take a break for a couple of minutes/i;
/** The block page is short. People write the same words, but on longer pages. */
const BLOCK_PAGE_MAX_CHARS = 2000;

const REDDIT_CONTENT_SELECTOR =
  'shreddit-post, shreddit-comment, [data-testid="post-content"], [slot="text-body"], shreddit-profile-karma-item';

export class SoftLimitError extends Error {
  override name = 'SoftLimitError';
  readonly where: string;

  /** `where` completes "Reddit showed a block page while …". */
  constructor(where: string) {
    super(`Reddit showed a block page while ${where}`);
    this.where = where;
  }
}

export const isBlockText = (text: string) => text.length <= BLOCK_PAGE_MAX_CHARS && BLOCK_PHRASES.test(text);

/** Whether the page is such a block page. Never throws. */
export async function detectBlockPage(page: Page, content = REDDIT_CONTENT_SELECTOR): Promise<boolean> {
  const shown = await readPage(
    page,
    (dom, selector) => ({ text: dom.linesOf(document.body), hasContent: dom.find(selector) !== null }),
    content,
  ).catch(() => undefined);
  return shown !== undefined && !shown.hasContent && isBlockText(shown.text);
}

/**
 * Whether the page wants something from the user first, such as new terms accepted. All usual pages lead to
 * communities. A page that does not load, or is blocked, wants nothing. Never throws.
 */
export async function wantsUser(page: Page): Promise<boolean> {
  if (await waitForElement(page, 'a[href*="/r/"]').catch(() => true)) return false;
  const text = await readPage(page, (dom) => dom.linesOf(document.body)).catch(() => '');
  return /^https:/.test(page.url()) && text.trim() !== '' && !isBlockText(text);
}
