// Looking for something among the comments below a post. Sites show a few of them, and fold the others away.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { SiteAccount } from '../browser/browser.ts';
import { lettersOf } from './keyboard.ts';
import { SendError } from './outgoing.ts';
import { type Action, actOnPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

/** Whoever has more patience looks like a machine. */
const MOST_UNFOLDS = 6;
const LATE_MS = 3000;

type Look = () => Promise<boolean>;

/** How the site shows who is logged in, and whether somebody of that name is among the comments that it shows. */
export interface OwnComments {
  readAccount(page: Page): Promise<SiteAccount | undefined>;
  hasCommentBy(page: Page, name: string): Promise<boolean>;
}

export interface CommentOptions {
  /** Nothing is written where nobody can tell whether the user has commented: among very many, theirs stays unseen. */
  mustBeSure?: boolean;
}

/** Throws when the user has commented there by hand. */
export async function demandNoComment(
  page: Page,
  { readAccount, hasCommentBy }: OwnComments,
  { mustBeSure = false }: CommentOptions,
): Promise<void> {
  // The site's menu comes after the post.
  const own = await waitFor(() => readAccount(page).catch(() => undefined), { ms: LATE_MS });
  const isThere = own && (await unfoldUntil(page, () => hasCommentBy(page, own.name)));
  if (isThere) throw new SendError('You have commented there already.', 'already-answered');
  if (isThere === undefined && mustBeSure) {
    throw new SendError('The site does not show whether you have commented there already.', 'unverified');
  }
}

/** Whether a comment is there. Throws when it has no words, or when there are too many comments to tell. */
export async function isAmongComments(page: Page, text: string, isFound: Look): Promise<boolean> {
  if (!lettersOf(text)) {
    throw new SendError('A comment without words cannot be found again.', 'unconfirmed');
  }
  const isThere = await unfoldUntil(page, isFound);
  if (isThere !== undefined) return isThere;
  throw new SendError('There are too many comments to find one among them.', 'unconfirmed');
}

/** Looks among more and more comments; undefined when there are too many. */
async function unfoldUntil(page: Page, isFound: Look): Promise<boolean | undefined> {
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
