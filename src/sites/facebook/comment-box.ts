// The box in which comments are written. Others on the page look the same: those for answers to somebody's comment,
// conversations that are open beside the post, and the posts behind the one that was opened.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Editor, focusEditor, readEditor } from '../editor.ts';
import { SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement } from '../page-functions.ts';
import { waitFor } from '../polling.ts';

const BOX_MS = 15_000;
const OPENING_MS = 2500;
const SEND_MS = 4000;

/** Where a post is that has a page of its own: some open above the profile of their author. */
const PLACES = ['[role="dialog"]:has([role="article"])', '[role="main"]', 'body'];

const find = (page: Page) => findElement(page, findBox, PLACES);

/** On reels and on some posts it shows, with the comments, only once somebody wants to comment. False on a slow page. */
export async function openComments(page: Page): Promise<boolean> {
  return (await find(page)) !== null || actOnPage(page, clickComment, PLACES);
}

export async function openBox(page: Page): Promise<Editor> {
  await waitFor(() => openComments(page), { ms: BOX_MS });
  // Where nobody may comment, that can lead to another page.
  const box = await waitFor(() => find(page).catch(() => null), { ms: OPENING_MS });
  if (!box) throw new SendError('comment box not found', 'no-composer');
  await box.evaluate((element) => element.scrollIntoView({ block: 'center', behavior: 'instant' }));
  await pause(700);
  return box;
}

/** Sends what stands in the box. `release` is asked before each click or key that may do so. */
export async function submit(page: Page, box: Editor, release: () => Promise<void>): Promise<void> {
  await release();
  if (await box.evaluate(clickNearest, '^post comment$', false)) return;
  if (await focusEditor(box)) await page.keyboard.press('Enter');
  if (await waitFor(async () => !(await readEditor(box)), { ms: SEND_MS })) return;
  // In some boxes the key makes a line break, and the button has another name.
  await release();
  await box.evaluate(clickNearest, '^(post comment|comment|post|send|reply)$', true);
}

function findBox(dom: Dom, places: string[]): HTMLElement | undefined {
  const labelOf = (box: Element) =>
    `${box.getAttribute('aria-label')} ${box.getAttribute('aria-placeholder')}`;
  const boxesIn = (root: ParentNode) =>
    dom
      .findAll('div[contenteditable="true"]', root)
      .filter((box) => !/message|\breply\b/i.test(labelOf(box)) && dom.isVisible(box));
  const place = places.map((selector) => dom.find(selector)).find((element) => element !== null);
  const boxes = place ? boxesIn(place) : [];
  const isComposer = (box: Element) => box.matches('[role="textbox"], [data-lexical-editor="true"]');
  return (
    boxes.find(isComposer) ??
    boxes[0] ??
    // Elsewhere a box has to say what it is for.
    boxesIn(document).find((box) => !place?.matches('[role="dialog"]') && /comment/i.test(labelOf(box)))
  );
}

const clickComment: Action<[places: string[]], boolean> = {
  run(dom, places) {
    const place = places.map((selector) => dom.find(selector)).find((element) => element !== null);
    const controls = dom
      .findAll('div[role="button"], a[role="link"], button, [aria-label]', place ?? document)
      .filter((control) => dom.isVisible(control) && control.getAttribute('role') !== 'article');
    const control =
      controls.find((control) => /^(leave a )?comment$/i.test(dom.labelOf(control))) ??
      controls.find((control) => /^(?!post ).*\bcomment\b/i.test(dom.labelOf(control)));
    control?.click();
    return control !== undefined;
  },
};

/** Clicks the button of that name that stands nearest to the box: others on the page have one, too. */
function clickNearest(box: Element, name: string, isGuess: boolean): boolean {
  const wanted = new RegExp(name, 'i');
  const isWanted = (control: HTMLElement) => {
    const label = control.getAttribute('aria-label') ?? (isGuess ? control.textContent : '') ?? '';
    const isOff = control.ariaDisabled === 'true' || control.matches(':disabled');
    return wanted.test(label.trim()) && !isOff && control.getClientRects().length > 0;
  };
  const farthest = isGuess ? (box.closest('form') ?? box.parentElement?.parentElement) : document.body;
  for (let around = box.parentElement; around; around = around.parentElement) {
    const button = [...around.querySelectorAll<HTMLElement>('div[role="button"], button')].find(isWanted);
    button?.click();
    if (button || around === farthest) return button !== undefined;
  }
  return false;
}
