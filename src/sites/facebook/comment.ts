// Commenting on a post or a reel, and finding a comment again.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError, showsTarget } from '../../browser/browser.ts';
import { messageOf } from '../../shared/shared.ts';
import { assertNoComment, type CommentOptions, type Comments, findAmongComments } from '../comments.ts';
import { type Editor, emptyEditor, fillEditor, readEditor, type WritingWay } from '../editor.ts';
import { lettersOf, plainCharacters } from '../keyboard.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import type { Sighting } from '../own-list.ts';
import { type Action, actOnPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { permalinkOf } from './addresses.ts';
import { openBox, openComments, submit } from './comment-box.ts';
import { isLoginPage, open } from './navigation.ts';
import { readComment, readComments, unfoldComments } from './shown-comment.ts';

const LOAD_MS = 30_000;
const CONFIRM_MS = 12_000;

/** Throws when the account has already commented, or when the comment does not appear in the end. */
export async function executeComment(
  page: Page,
  url: string,
  outgoing: Outgoing,
  options: CommentOptions,
): Promise<void> {
  await openPost(page, url, options);
  // Reels show comments only next to the comment box.
  const box = await openBox(page);
  await assertNoComment(page, comments, options);
  const text = plainCharacters(outgoing.text, { dashes: true });
  // In this box, the key for a line break sends the text.
  const ways: WritingWay[] = text.includes('\n') ? ['paste'] : ['insert', 'type', 'paste'];
  try {
    if (!(await fillEditor(page, box, text, ways))) {
      throw new SendError('comment text never registered in the box (input not accepted)', 'not-inserted');
    }
    await pause(500);
    const { count: shownBefore } = await readComment(page, text);
    await submit(page, box, outgoing.release);
    if (await isConfirmed(page, box, text, shownBefore)) return;
  } catch (error) {
    // Remove the text, so that it is not sent as another comment later.
    await emptyEditor(page, box).catch(() => {});
    throw error;
  }
  if (typeof (await findComment(page, url, text, options.own)) === 'object') return;
  throw new SendError('comment not confirmed — Facebook does not show it below the post', 'unconfirmed');
}

/** Reloads the post and looks for a comment of the account below it. */
export async function findComment(page: Page, url: string, text: string, own: string): Promise<Sighting> {
  await openPost(page, url);
  return findAmongComments(page, comments, own, text);
}

const comments: Comments = {
  hasFullNames: true,
  areDrawn: openComments,
  read: readComments,
  unfold: unfoldComments,
};

async function openPost(page: Page, url: string, { mayBeOpen = false } = {}): Promise<void> {
  if (!url) throw new SendError('no permalink for this post', 'not-ready');
  try {
    await open(page, url, { timeout: LOAD_MS, drawMs: 3000, mayBeOpen });
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    throw new SendError(`could not navigate to post: ${messageOf(error)}`, 'not-ready');
  }
  if (isLoginPage(page)) throw new SendError('login wall', 'login_required');
  // When a post no longer exists, the site may show others in its place, which also have a comment box.
  if (!showsTarget(page.url(), url) && !permalinkOf(page.url())) {
    throw new SendError('this post is no longer there', 'not-ready');
  }
  const isAsked = await actOnPage(page, dismissQuestion).catch(() => false);
  if (isAsked) await page.keyboard.press('Escape');
}

/** An empty box is not enough proof, because the site also empties it when it drops a comment. */
async function isConfirmed(page: Page, box: Editor, text: string, shownBefore: number): Promise<boolean> {
  const isLeft = async () => {
    const left = await readEditor(box);
    return left !== '' && lettersOf(left) === lettersOf(text);
  };
  const fate = await waitFor(
    async () => {
      if (await isLeft()) return undefined;
      if (!lettersOf(text)) return 'posted';
      const { count, hasAddress, isRefused } = await readComment(page, text);
      if (count <= shownBefore) return undefined;
      return isRefused ? 'refused' : hasAddress && 'posted';
    },
    { ms: CONFIRM_MS },
  );
  if (fate === 'refused') {
    throw new SendError('Facebook did not take the comment', 'refused', { isRefused: true });
  }
  if (!fate && (await isLeft())) {
    throw new SendError('comment not confirmed — text still in box after submit', 'unconfirmed');
  }
  return fate === 'posted';
}

/**
 * Closes a question of the site that blocks the page. Returns true when one may be left whose buttons are in
 * another language.
 */
const dismissQuestion: Action<[], boolean> = {
  run(dom) {
    const buttons = 'div[role="button"], button';
    const button = dom
      .findAll(buttons)
      .find((button) => dom.says(dom.textOf(button), 'facebook.not-now') === 'yes');
    button?.click();
    const question = dom.find('[role="dialog"]:not(:has([role="article"]))');
    const isQuestion = question !== null && dom.findAll(buttons, question).length > 1;
    return !button && isQuestion && dom.says('', 'facebook.not-now') === 'unknown';
  },
};
