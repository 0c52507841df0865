// Opens the composer for a reply to a certain post, and to no other post on its page.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { STATUS_PATH, statusId } from './addresses.ts';
import { postElement } from './cards.ts';
import { COMPOSER } from './composer.ts';

const OPENING_MS = 20_000;
const LOOK_MS = 300;
/** Time between two clicks. While the page is not ready, a click may have no effect. */
const CLICK_AGAIN_MS = 2500;
const MAX_CLICKS = 3;

/** Clicks the "Reply" button of the post, and returns the selector of the composer that opens. */
export async function openReplyComposer(page: Page, tweetUrl: string): Promise<string> {
  const id = statusId(tweetUrl) ?? '';
  const end = Date.now() + OPENING_MS;
  let clicks = 0;
  let clickedAt = 0;
  while (Date.now() < end) {
    const { selector, hasDialog } = await readPage(page, readReplyComposer, COMPOSER);
    // A composer that was open before the click belongs to something else.
    if (clicks > 0 && selector) return selector;
    const mayClick = clicks < MAX_CLICKS && Date.now() - clickedAt >= CLICK_AGAIN_MS;
    // Do not click when a dialog is open, or when the page has changed: that could hit another post.
    if (!hasDialog && mayClick && statusId(page.url()) === id) {
      if (await actOnPage(page, clickReply, id, postElement, STATUS_PATH)) {
        clicks++;
        clickedAt = Date.now();
      }
    }
    await pause(LOOK_MS);
  }
  throw new SendError(
    clicks > 0
      ? 'Reply composer did not open for the selected Twitter post'
      : 'Reply button not found for the selected Twitter post',
    'no-composer',
  );
}

/**
 * Finds the composer for the reply. The editor that is always below a post is ignored, since it may belong to
 * another post.
 */
function readReplyComposer(dom: Dom, composer: string): { selector: string | null; hasDialog: boolean } {
  const hasDialog = dom.find('[role="dialog"]') !== null;
  const inDialog = `[role="dialog"] ${composer}`;
  if (dom.find(inDialog)) return { selector: inDialog, hasDialog };
  // On small screens, posts are written on a separate page.
  const inPage = `main ${composer}`;
  const isOwnPage = /^\/compose\/(post|tweet)\/?$/.test(location.pathname);
  const isOnly = !hasDialog && isOwnPage && dom.findAll(inPage).length === 1;
  return { selector: isOnly ? inPage : null, hasDialog };
}

/** Finds the post by the link around its time, since other posts on the page can link to it as well. */
const clickReply: Action<[id: string, card: string, statusPath: string], boolean> = {
  run(dom, id, card, statusPath) {
    const isStatus = new RegExp(statusPath);
    const idOf = (time: Element) => {
      const link = time.closest<HTMLAnchorElement>('a[href*="/status/"]');
      return link && isStatus.exec(link.pathname)?.[1];
    };
    const target = dom
      .findAll(card)
      .filter((element) => !element.closest('[role="dialog"]'))
      .find((element) => dom.findAll('time', element).map(idOf).find(Boolean) === id);
    const reply = target && dom.find('[data-testid="reply"]', target);
    if (!reply || reply.matches(':disabled') || reply.ariaDisabled === 'true') return false;
    target?.scrollIntoView({ block: 'center', behavior: 'instant' });
    reply.click();
    return true;
  },
};
