// Commenting on a post, and finding a comment again.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError, showsTarget } from '../../browser/browser.ts';
import { messageOf, normHandle } from '../../shared/shared.ts';
import {
  assertNoComment,
  type CommentOptions,
  type Comments,
  findAmongComments,
  type ShownComment,
} from '../comments.ts';
import { type Editor, emptyEditor, fillEditor, focusEditor, readEditor } from '../editor.ts';
import { lettersOf, plainCharacters } from '../keyboard.ts';
import { isFresh } from '../loading.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import type { Sighting } from '../own-list.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { holdsText } from '../same-text.ts';
import { isLoginPage, open } from './navigation.ts';

const BOXES = ['…', '...'].flatMap((dots) =>
  ['aria-label', 'placeholder'].map((name) => `textarea[${name}="Add a comment${dots}"]`),
);
const CONFIRM_MS = 12_000;

/** Throws when the account has already commented, or when the comment does not appear in the end. */
export async function executeComment(
  page: Page,
  url: string,
  outgoing: Outgoing,
  options: CommentOptions,
): Promise<void> {
  await show(page, url);
  await assertNoComment(page, comments, options);
  const box = await openBox(page);
  const text = plainCharacters(outgoing.text, { dashes: true });
  try {
    // Typed line breaks would send the comment.
    if (!(await fillEditor(page, box, text, text.includes('\n') ? ['insert'] : ['insert', 'type']))) {
      throw new SendError('comment text never registered in the box (input not accepted)', 'not-inserted');
    }
    await pause(600);
    // The button is enabled once the site has noticed the text.
    const button = await waitFor(() => findElement(page, findSubmit), { ms: 3000 });
    await outgoing.release();
    if (button) await button.evaluate((element) => (element as HTMLElement).click());
    else if (await focusEditor(box)) await page.keyboard.press('Enter');
    await confirm(page, box, text, options.own);
  } catch (error) {
    // Remove the text, so that it is not sent as another comment later.
    await emptyEditor(page, box).catch(() => {});
    throw error;
  }
}

/** Reloads the post and looks for a comment of the account below it. */
export async function findComment(page: Page, url: string, text: string, own: string): Promise<Sighting> {
  await open(page, url, 3000);
  if (isLoginPage(page)) throw new SendError('login wall', 'login_required');
  return findAmongComments(page, comments, own, text);
}

const findBox = (page: Page) => findElement(page, findFirst, BOXES);

const comments: Comments = {
  // The comment box appears together with the comments.
  areDrawn: (page) => findBox(page).then((box) => box !== null),
  read: (page) => readPage(page, readComments),
};

/** Each comment has a time. Its author is the person whose name is nearest to it. */
function readComments(dom: Dom): ShownComment[] {
  const nameIn = (element: Element) =>
    (dom.findAll('a[href]', element) as HTMLAnchorElement[]).flatMap(
      ({ pathname }) => /^\/([\w.]+)\/?$/.exec(pathname)?.[1] ?? [],
    )[0];
  return dom.findAll('main time, [role="dialog"] time').map((time) => {
    let comment: Element = time;
    let author: string | undefined;
    for (let around = time.parentElement; around; around = around.parentElement) {
      const isBeyond = dom.findAll('time', around).length > 1 || around.matches('main, [role="dialog"]');
      if (!isBeyond) comment = around;
      author ??= nameIn(around);
      if (isBeyond && author) break;
    }
    return { author: author?.toLowerCase() ?? '', text: dom.allText(comment, 'textarea, [contenteditable]') };
  });
}

async function show(page: Page, url: string): Promise<void> {
  try {
    if (showsTarget(page.url(), url) && (await isFresh(page))) await pause(3000);
    else await open(page, url, 3000);
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    throw new SendError(`could not navigate to post: ${messageOf(error)}`, 'not-ready');
  }
  if (isLoginPage(page)) throw new SendError('login wall', 'login_required');
}

/** Clicks the comment box, and returns the new one with which the site replaces it. */
async function openBox(page: Page): Promise<Editor> {
  let box = await findBox(page);
  if (!box) {
    await actOnPage(page, scrollToComments);
    await pause(1200);
    box = await findBox(page);
  }
  await box?.evaluate((element) => {
    (element as HTMLElement).click();
    (element as HTMLElement).focus();
  });
  await pause(800);
  const opened = await findBox(page);
  if (!opened) throw new SendError('comment box not found', 'no-composer');
  return opened;
}

/** An empty box is not enough proof, because the site also empties it when it drops a comment. */
async function confirm(page: Page, box: Editor, text: string, own: string): Promise<void> {
  const isLeft = async () => {
    const left = await readEditor(box);
    return left !== '' && lettersOf(left) === lettersOf(text);
  };
  const isOurs = (comment: ShownComment) =>
    holdsText(text, comment.text) && (!own || comment.author === normHandle(own));
  const isShown = async () => !lettersOf(text) || (await comments.read(page)).some(isOurs);
  const isThere = await waitFor(async () => !(await isLeft()) && (await isShown()), { ms: CONFIRM_MS });
  if (isThere) return;
  throw new SendError(
    (await isLeft())
      ? 'comment not confirmed — text still in box after submit'
      : 'comment not confirmed — Instagram does not show it below the post',
    'unconfirmed',
  );
}

const findFirst = (dom: Dom, selectors: string[]) =>
  selectors.map((selector) => dom.find(selector)).find((element) => element !== null);

function findSubmit(dom: Dom): HTMLElement | undefined {
  return dom
    .findAll('div[role="button"], button, [type="submit"]')
    .find(
      (control) =>
        dom.says(control, 'instagram.post') === 'yes' &&
        control.ariaDisabled !== 'true' &&
        !control.matches(':disabled'),
    );
}

const scrollToComments: Action<[], void> = {
  scrolls: true,
  run: () => scrollTo(0, document.body.scrollHeight / 2),
};
