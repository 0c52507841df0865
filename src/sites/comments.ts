// Looking for something among the comments below a post. Sites show a few of them, and fold the others away.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { SendError } from './outgoing.ts';
import { type Action, actOnPage } from './page-functions.ts';
import { waitFor } from './polling.ts';

/** Whoever has more patience looks like a machine. */
const MOST_UNFOLDS = 6;
const LATE_MS = 3000;

type Look = () => Promise<boolean>;

/** Who comments; empty where nobody can tell. */
export interface Commenter {
  name: string;
  /** Nothing is written where there are too many comments to find one of theirs among them. */
  mustBeSure?: boolean;
}

/** Throws when the user has commented there by hand, which `hasCommented` sees among the comments that are shown. */
export async function demandNoComment(
  page: Page,
  { name, mustBeSure = false }: Commenter,
  hasCommented: Look,
): Promise<void> {
  const isThere = name === '' ? false : await unfoldUntil(page, hasCommented);
  if (isThere) throw new SendError('You have commented there already.', 'already-answered');
  if (isThere === undefined && mustBeSure) {
    throw new SendError('There are too many comments to see whether you have answered there.', 'unverified');
  }
}

/** Whether it is there. Throws when there are too many comments to tell. */
export async function isAmongComments(page: Page, isFound: Look): Promise<boolean> {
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
