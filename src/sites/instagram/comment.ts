// Commenting on a post, and finding a comment again.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError, showsTarget } from '../../browser/browser.ts';
import { messageOf } from '../../shared/shared.ts';
import { type CommentOptions, type Comments, demandNoComment, isAmongComments } from '../comments.ts';
import { type Editor, emptyEditor, fillEditor, focusEditor, readEditor } from '../editor.ts';
import { lettersOf, plainCharacters } from '../keyboard.ts';
import { isFresh } from '../loading.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { showsText } from '../shown-text.ts';
import { readAccount } from './account.ts';
import { isLoginPage, open } from './navigation.ts';

const BOXES = ['…', '...'].flatMap((dots) =>
  ['aria-label', 'placeholder'].map((name) => `textarea[${name}="Add a comment${dots}"]`),
);
const CONFIRM_MS = 12_000;

/** Throws unless the comment stands below the post in the end, and when one of the same person does already. */
export async function executeComment(
  page: Page,
  url: string,
  outgoing: Outgoing,
  options: CommentOptions = {},
): Promise<void> {
  await show(page, url);
  await demandNoComment(page, comments, options);
  const box = await openBox(page);
  const text = plainCharacters(outgoing.text, { dashes: true });
  try {
    // Typed line breaks would send.
    if (!(await fillEditor(page, box, text, text.includes('\n') ? ['insert'] : ['insert', 'type']))) {
      throw new SendError('comment text never registered in the box (input not accepted)', 'not-inserted');
    }
    await pause(600);
    // The button works once the site has taken notice of the text.
    const button = await waitFor(() => findElement(page, findSubmit), { ms: 3000 });
    await outgoing.release();
    if (button) await button.evaluate((element) => (element as HTMLElement).click());
    else if (await focusEditor(box)) await page.keyboard.press('Enter');
    await confirm(page, box, text);
  } catch (error) {
    // Nobody else's comment shall begin with it.
    await emptyEditor(page, box).catch(() => {});
    throw error;
  }
}

/** Whether a comment stands below the post, which is loaded afresh. Throws when that cannot be told. */
export async function findComment(page: Page, url: string, text: string): Promise<boolean> {
  await open(page, url, 3000);
  if (isLoginPage(page)) throw new SendError('login wall', 'login_required');
  return isAmongComments(page, comments, text);
}

const findBox = (page: Page) => findElement(page, findFirst, BOXES);

const comments: Comments = {
  // The box comes with them.
  areDrawn: (page) => findBox(page).then((box) => box !== null),
  readAccount,
  hasCommentBy: (page, name) => readPage(page, isAmongAuthors, name),
  hasComment: showsComment,
};

/** What stands beside a time was said by whoever is named first there. */
function isAmongAuthors(dom: Dom, own: string): boolean {
  const authorOf = (time: Element): string | undefined => {
    for (let around = time.parentElement; around; around = around.parentElement) {
      const links = dom.findAll('a[href]', around) as HTMLAnchorElement[];
      const [name] = links.flatMap(({ pathname }) => /^\/([\w.]+)\/?$/.exec(pathname)?.[1] ?? []);
      if (name) return name.toLowerCase();
    }
  };
  return dom.findAll('main time, [role="dialog"] time').some((time) => authorOf(time) === own.toLowerCase());
}

async function showsComment(page: Page, text: string): Promise<boolean> {
  const own = await readAccount(page);
  return own ? readPage(page, hasComment, own.name, text) : showsText(page, text, 0);
}

/** Whether it stands there, and not under somebody else's name: others may have said the same. */
function hasComment(dom: Dom, own: string, text: string): boolean {
  const plain = (written: string | null) => (written ?? '').toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  const opening = plain(text).slice(0, 60);
  const isShown = (element: Element) => !element.matches('script, style, textarea, [contenteditable="true"]');
  /** The smallest elements that hold it. */
  const search = (element: Element): Element[] => {
    const inside = [...element.children].filter(
      (child) => isShown(child) && plain(child.textContent).includes(opening),
    );
    return inside.length > 0 ? inside.flatMap(search) : [element];
  };
  const authorOf = (comment: Element): string | undefined => {
    // Each comment has its own time: where there are two, others have their say.
    for (let around: Element | null = comment; around; around = around.parentElement) {
      if (dom.findAll('time', around).length > 1) return undefined;
      const names = (dom.findAll('a[href]', around) as HTMLAnchorElement[]).flatMap(
        ({ pathname }) => /^\/([\w.]+)\/?$/.exec(pathname)?.[1] ?? [],
      );
      if (names.length > 0) return names[0];
    }
  };
  return search(document.body)
    .filter((element) => element !== document.body)
    .map(authorOf)
    .some((author) => !author || author.toLowerCase() === own.toLowerCase());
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

/** The site puts another box in the place of the one that was clicked. */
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

/** An empty box alone proves nothing: the site also lets go of comments that it swallows. */
async function confirm(page: Page, box: Editor, text: string): Promise<void> {
  const holdsText = async () => {
    const left = await readEditor(box);
    return left !== '' && lettersOf(left) === lettersOf(text);
  };
  const isShown = async () => !lettersOf(text) || (await showsComment(page, text));
  const isThere = await waitFor(async () => !(await holdsText()) && (await isShown()), { ms: CONFIRM_MS });
  if (isThere) return;
  throw new SendError(
    (await holdsText())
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
        dom.textOf(control) === 'Post' && control.ariaDisabled !== 'true' && !control.matches(':disabled'),
    );
}

const scrollToComments: Action<[], void> = {
  scrolls: true,
  run: () => scrollTo(0, document.body.scrollHeight / 2),
};
