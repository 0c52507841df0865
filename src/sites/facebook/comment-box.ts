// The box in which comments are written. Other boxes on the page look the same: those for answers to a
// comment, for open conversations, and for the posts behind the opened one.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Editor, focusEditor, readEditor } from '../editor.ts';
import { SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement } from '../page-functions.ts';
import { waitFor } from '../polling.ts';

const BOX_MS = 15_000;
const OPENING_MS = 2500;
const SEND_MS = 4000;

/** Where the opened post can be. Some posts open in a dialog above their author's profile. */
const PLACES = ['[role="dialog"]:has([role="article"])', '[role="main"]', 'body'];

const find = (page: Page) => findElement(page, findBox, PLACES);

/**
 * Shows the comments. Reels and some posts hide them until "Comment" is clicked. Resolves to false while the
 * page is still loading.
 */
export async function openComments(page: Page): Promise<boolean> {
  return (await find(page)) !== null || actOnPage(page, clickComment, PLACES);
}

export async function openBox(page: Page): Promise<Editor> {
  await waitFor(() => openComments(page), { ms: BOX_MS });
  // When comments are not allowed, the click can lead to another page.
  const box = await waitFor(() => find(page).catch(() => null), { ms: OPENING_MS });
  if (!box) throw new SendError('comment box not found', 'no-composer');
  await box.evaluate((element) => element.scrollIntoView({ block: 'center', behavior: 'instant' }));
  await pause(700);
  return box;
}

/** Sends the text in the box. `release` is called before each click or key that may send it. */
export async function submit(page: Page, box: Editor, release: () => Promise<void>): Promise<void> {
  await release();
  if ((await focusEditor(box)) && (await actOnPage(page, clickNearest, 'facebook.post-comment'))) return;
  if (await focusEditor(box)) await page.keyboard.press('Enter');
  if (await waitFor(async () => !(await readEditor(box)), { ms: SEND_MS })) return;
  // In some boxes the Enter key makes a line break, and the button has another name.
  await release();
  if (await focusEditor(box)) await actOnPage(page, clickNearest, 'facebook.send');
}

function findBox(dom: Dom, places: string[]): HTMLElement | undefined {
  const labelOf = (box: Element) =>
    `${box.getAttribute('aria-label')} ${box.getAttribute('aria-placeholder')}`;
  const commentLinks = dom.findAll('[role="article"] a[href*="comment_id="]');
  /** Comments are articles with an address of their own, mostly inside the article of their post. */
  const isInComment = (box: Element) => {
    const article = box.closest('[role="article"]');
    const isComment = commentLinks.some((link) => link.closest('[role="article"]') === article);
    return article !== null && (isComment || article.parentElement?.closest('[role="article"]') != null);
  };
  const boxesIn = (root: ParentNode) =>
    dom
      .findAll('div[contenteditable="true"]', root)
      .filter(
        (box) => !isInComment(box) && dom.says(box, 'facebook.other-field') !== 'yes' && dom.isVisible(box),
      );
  const place = places.map((selector) => dom.find(selector)).find((element) => element !== null);
  const boxes = place ? boxesIn(place) : [];
  const isComposer = (box: Element) => box.matches('[role="textbox"], [data-lexical-editor="true"]');
  /** A box for answers is named after the person who gets them. */
  const names = commentLinks.map(dom.textOf).filter((name) => name.length > 3);
  const isForAll = (box: Element) => !names.some((name) => labelOf(box).includes(name));
  return (
    boxes.find((box) => isComposer(box) && isForAll(box)) ??
    boxes.find(isComposer) ??
    boxes[0] ??
    // Outside of the post, a box counts only if it says that it is for comments.
    boxesIn(document).find(
      (box) => !place?.matches('[role="dialog"]') && dom.says(box, 'facebook.comment-field') === 'yes',
    )
  );
}

const clickComment: Action<[places: string[]], boolean> = {
  run(dom, places) {
    const place = places.map((selector) => dom.find(selector)).find((element) => element !== null);
    const controls = dom
      .findAll('div[role="button"], a[role="link"], button, [aria-label]', place ?? document)
      .filter((control) => dom.isVisible(control) && control.getAttribute('role') !== 'article');
    const named = (label: 'facebook.comment' | 'facebook.comments') =>
      controls.find((control) => dom.says(dom.labelOf(control), label) === 'yes');
    const control = named('facebook.comment') ?? named('facebook.comments');
    control?.click();
    return control !== undefined;
  },
};

/**
 * Clicks the button with this name that is nearest to the focused box, since other boxes have such a button too.
 */
const clickNearest: Action<[name: 'facebook.post-comment' | 'facebook.send'], boolean> = {
  run(dom, name) {
    const box = dom.focused()?.closest('[contenteditable="true"]');
    const isWanted = (control: HTMLElement) =>
      dom.says(control, name) === 'yes' &&
      control.ariaDisabled !== 'true' &&
      !control.matches(':disabled') &&
      control.getClientRects().length > 0;
    const isGuess = name === 'facebook.send';
    const farthest = isGuess ? (box?.closest('form') ?? box?.parentElement?.parentElement) : document.body;
    for (let around = box?.parentElement; around; around = around.parentElement) {
      const button = dom.findAll('div[role="button"], button', around).find(isWanted);
      button?.click();
      if (button || around === farthest) return button !== undefined;
    }
    return false;
  },
};
