// Looking for something among the comments below a post. Sites show a few of them, and fold the others away.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../browser/browser.ts';
import { lettersOf } from './keyboard.ts';
import { SendError } from './outgoing.ts';
import { type Action, actOnPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

const DRAWN_MS = 15_000;
/** Whoever has more patience looks like a machine. */
const MOST_UNFOLDS = 6;
const LATE_MS = 3000;

/** How a site shows what people say to a post. */
export interface Comments {
  /** The post is there and its first comments, where it has any. */
  areDrawn(page: Page): Promise<boolean>;
  readAccount(page: Page): Promise<SiteAccount | undefined>;
  /** Both look at the comments that the page shows. */
  hasCommentBy(page: Page, name: string): Promise<boolean>;
  hasComment(page: Page, text: string): Promise<boolean>;
}

export interface CommentOptions {
  /** Nothing is written where nobody can tell whether the user has commented: among very many, theirs stays unseen. */
  mustBeSure?: boolean;
}

/** Throws when the user has commented there by hand. */
export async function demandNoComment(
  page: Page,
  { areDrawn, readAccount, hasCommentBy }: Comments,
  { mustBeSure = false }: CommentOptions,
): Promise<void> {
  // On a slow page nobody would seem to have commented.
  await waitFor(() => areDrawn(page), { ms: DRAWN_MS });
  // The site's menu comes after the post.
  const own = await waitFor(() => readAccount(page).catch(() => undefined), { ms: LATE_MS });
  const isThere = own && (await unfoldUntil(page, () => hasCommentBy(page, own.name)));
  if (isThere) throw new SendError('You have commented there already.', 'already-answered');
  if (isThere === undefined && mustBeSure) {
    throw new SendError('The site does not show whether you have commented there already.', 'unverified');
  }
}

/** Whether a comment is there. Throws when that cannot be told: it has no words, or too many others are there, or none. */
export async function isAmongComments(
  page: Page,
  { areDrawn, hasComment }: Comments,
  text: string,
): Promise<boolean> {
  if (!lettersOf(text)) {
    throw new SendError('A comment without words cannot be found again.', 'unconfirmed');
  }
  const isDrawn = await waitFor(() => areDrawn(page), { ms: DRAWN_MS });
  const isThere = await unfoldUntil(page, () => hasComment(page, text));
  if (isThere || (isDrawn && isThere === false)) return isThere;
  throw isDrawn
    ? new SendError('There are too many comments to find one among them.', 'unconfirmed')
    : new SendError('The site does not show what people say to this post.', 'unconfirmed');
}

/** Looks among more and more comments; undefined when there are too many. */
async function unfoldUntil(page: Page, isFound: () => Promise<boolean>): Promise<boolean | undefined> {
  for (let unfolds = 0; unfolds < MOST_UNFOLDS; unfolds++) {
    if (await waitFor(isFound, { ms: LATE_MS })) return true;
    if (!(await actOnPage(page, showMore))) return false;
    await pause(1500);
  }
  return undefined;
}

const showMore: Action<[], boolean> = {
  scrolls: true,
  run(dom) {
    const namesOf = (button: HTMLElement) =>
      [button, ...dom.findAll('[aria-label]', button)].map(dom.labelOf);
    const control = dom
      .findAll('div[role="button"], button')
      .find((button) => namesOf(button).some((name) => /^(view|see|load) .*\bcomments?$/i.test(name)));
    control?.click();
    return control !== undefined;
  },
};
