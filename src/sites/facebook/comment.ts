// Commenting on a post or a reel, and finding a comment again.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError, showsTarget } from '../../browser/browser.ts';
import { messageOf } from '../../shared/shared.ts';
import { type Editor, emptyEditor, fillEditor, readEditor } from '../editor.ts';
import { lettersOf, plainCharacters } from '../keyboard.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { permalinkOf } from './addresses.ts';
import { isLoginPage, open } from './navigation.ts';

const LOAD_MS = 30_000;
const SEND_MS = 4000;
const CONFIRM_MS = 12_000;
/** Of the comments that the site folds away. */
const MOST_UNFOLDS = 6;

/** Throws unless the comment stands below the post in the end. */
export async function executeComment(page: Page, url: string, outgoing: Outgoing): Promise<void> {
  await openPost(page, url);
  const box = await openBox(page);
  const text = plainCharacters(outgoing.text, { dashes: true });
  try {
    // Here the key for a line break sends.
    const ways = text.includes('\n') ? (['paste'] as const) : (['insert', 'type', 'paste'] as const);
    if (!(await fillEditor(page, box, text, [...ways]))) {
      throw new SendError('comment text never registered in the box (input not accepted)', 'not-inserted');
    }
    await pause(500);
    const { count: shownBefore } = await readPage(page, readComment, text);
    await outgoing.release();
    if (
      !(await submit(page, box)) &&
      !(await waitFor(async () => !(await readEditor(box)), { ms: SEND_MS }))
    ) {
      // Some boxes call their button by another name.
      await outgoing.release();
      await box.evaluate(clickNearest, '^(post comment|comment|post|send|reply)$', true);
    }
    await confirm(page, box, text, shownBefore);
  } catch (error) {
    // Nobody else's comment shall begin with it.
    await emptyEditor(page, box).catch(() => {});
    throw error;
  }
}

/** Whether a comment stands below the post, which is loaded afresh. Throws when that cannot be told. */
export async function findComment(page: Page, url: string, text: string): Promise<boolean> {
  await openPost(page, url);
  if (!(await findElement(page, findBox))) await actOnPage(page, clickComment);
  const plain = plainCharacters(text, { dashes: true });
  for (let unfolds = 0; unfolds < MOST_UNFOLDS; unfolds++) {
    const isShown = async () => (await readPage(page, readComment, plain)).count > 0;
    if (await waitFor(isShown, { ms: 3000 })) return true;
    if (!(await actOnPage(page, showMoreComments))) return false;
    await pause(1500);
  }
  throw new SendError('There are too many comments to find one among them.', 'unconfirmed');
}

async function openPost(page: Page, url: string): Promise<void> {
  if (!url) throw new SendError('no permalink for this post', 'not-ready');
  try {
    await open(page, url, { timeout: LOAD_MS, drawMs: 3000 });
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    throw new SendError(`could not navigate to post: ${messageOf(error)}`, 'not-ready');
  }
  if (isLoginPage(page)) throw new SendError('login wall', 'login_required');
  // In place of a post that is gone the site may show others, which can be commented on as well.
  if (!showsTarget(page.url(), url) && !permalinkOf(page.url())) {
    throw new SendError('this post is no longer there', 'not-ready');
  }
  await actOnPage(page, dismissDialog).catch(() => {});
}

/** On reels and on some posts it shows only once somebody wants to comment. */
async function openBox(page: Page): Promise<Editor> {
  let box = await findElement(page, findBox);
  if (!box && (await actOnPage(page, clickComment))) {
    await pause(2500);
    box = await findElement(page, findBox);
  }
  if (!box) throw new SendError('comment box not found', 'no-composer');
  await box.evaluate((element) => element.scrollIntoView({ block: 'center', behavior: 'instant' }));
  await pause(700);
  return box;
}

/** False when the site may have made a line break of the key that sends. */
async function submit(page: Page, box: Editor): Promise<boolean> {
  if (await box.evaluate(clickNearest, '^post comment$', false)) return true;
  const isReady = await box.evaluate((element) => {
    (element as HTMLElement).focus();
    return element.contains(document.activeElement);
  });
  // The key would do something else wherever the user has gone meanwhile.
  if (isReady) await page.keyboard.press('Enter');
  return false;
}

/** An empty box alone proves nothing: the site also lets go of comments that it swallows. */
async function confirm(page: Page, box: Editor, text: string, shownBefore: number): Promise<void> {
  const isLeft = async () => {
    const left = await readEditor(box);
    return left !== '' && lettersOf(left) === lettersOf(text);
  };
  const fate = await waitFor(
    async () => {
      if (await isLeft()) return undefined;
      const { count, notices } = await readPage(page, readComment, text);
      if (count <= shownBefore && lettersOf(text)) return undefined;
      if (notices.some((notice) => REFUSED.test(notice))) return 'refused';
      return notices.some((notice) => /^posting/i.test(notice)) ? undefined : 'posted';
    },
    { ms: CONFIRM_MS },
  );
  if (fate === 'posted') return;
  if (fate === 'refused') {
    throw new SendError('Facebook did not take the comment', 'refused', { isRefused: true });
  }
  throw new SendError(
    (await isLeft())
      ? 'comment not confirmed — text still in box after submit'
      : 'comment not confirmed — Facebook does not show it below the post',
    'unconfirmed',
  );
}

/** The site shows a comment at once, and says beside it when it did not arrive. */
const REFUSED = /^(couldn.t|could not|unable to) (post|comment)|^try again/i;

/** How often the page shows how a comment begins, and what the site itself says beside it. */
function readComment(dom: Dom, text: string): { count: number; notices: string[] } {
  const plain = (written: string) => written.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  const opening = plain(text).slice(0, 60);
  // The post may hold the same words.
  const post = '[data-ad-rendering-role="story_message"], [data-ad-comet-preview="message"]';
  const except = `[contenteditable]:not([contenteditable="false"]), [role="textbox"], textarea, ${post}`;
  const countIn = (element: HTMLElement) => plain(dom.allText(element, except)).split(opening).length - 1;
  const holders = opening ? dom.findAll('[role="article"]').filter((article) => countIn(article) > 0) : [];
  const notices = holders
    .filter((article) => !holders.some((other) => other !== article && article.contains(other)))
    .flatMap((comment) => dom.findAll('*', comment))
    .filter((element) => element.childElementCount === 0 && !element.closest('[dir="auto"]'));
  return { count: opening ? countIn(document.body) : 0, notices: notices.map(dom.textOf) };
}

/** A conversation that is open beside the post is none, nor is the box for an answer to somebody's comment. */
function findBox(dom: Dom): HTMLElement | undefined {
  const boxes = dom.findAll('div[contenteditable="true"]').filter((box) => {
    const label = `${box.getAttribute('aria-label')} ${box.getAttribute('aria-placeholder')}`;
    return !/message|\breply\b/i.test(label) && dom.isVisible(box);
  });
  const isComposer = (box: HTMLElement) =>
    box.matches(
      '[role="textbox"], [data-lexical-editor="true"], [aria-label*="comment" i], [aria-label*="write" i]',
    );
  return boxes.find(isComposer) ?? boxes[0];
}

const clickComment: Action<[], boolean> = {
  run(dom) {
    const controls = dom
      .findAll('div[role="button"], a[role="link"], button, [aria-label]')
      .filter((control) => dom.isVisible(control) && control.getAttribute('role') !== 'article');
    const control =
      controls.find((control) => /^(leave a )?comment$/i.test(dom.labelOf(control))) ??
      controls.find((control) => /^(?!post ).*\bcomment\b/i.test(dom.labelOf(control)));
    control?.click();
    return control !== undefined;
  },
};

const dismissDialog: Action<[], void> = {
  run(dom) {
    dom
      .findAll('div[role="button"], button')
      .find((button) => /^(not now|close|cancel)$/i.test(dom.textOf(button)))
      ?.click();
  },
};

const showMoreComments: Action<[], boolean> = {
  scrolls: true,
  run(dom) {
    const control = dom
      .findAll('div[role="button"], button')
      .find((button) => /^view (all |\d[\d,.]* )?(more |previous )?comments?/i.test(dom.textOf(button)));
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
