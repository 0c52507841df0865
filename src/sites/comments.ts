// Looking for something among the comments below a post. Sites show a few of them, and fold the others away.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { mayBeSamePerson, normHandle } from '../shared/shared.ts';
import { SendError } from './outgoing.ts';
import type { Sighting } from './own-list.ts';
import { type Action, actOnPage } from './page-functions.ts';
import { waitFor } from './polling.ts';
import { holdsText, wordsOf } from './same-text.ts';

const DRAWN_MS = 15_000;
/** Opening more comments than this would look like a machine. */
const MOST_UNFOLDS = 6;
const LATE_MS = 3000;

export interface ShownComment {
  /** As the site names people. */
  author: string;
  /** Other things of the comment may stand beside its words. */
  text: string;
  /** The site marks it as the user's own. */
  isOwn?: boolean;
}

/** How a site shows what people say to a post. */
export interface Comments {
  /** People have their full names there, of which the agent's settings may hold a part, or the address of the profile. */
  hasFullNames?: true;
  /** The post is there and its first comments, where it has any. */
  areDrawn(page: Page): Promise<boolean>;
  /** Those that the page shows. */
  read(page: Page): Promise<ShownComment[]>;
}

export interface CommentOptions {
  /** Who comments; empty where nobody knows. */
  own: string;
  /** Nothing is written where nobody can tell whether the user has commented: among very many, theirs stays unseen. */
  mustBeSure?: boolean;
}

/** Throws when the user has commented there by hand. */
export async function demandNoComment(
  page: Page,
  comments: Comments,
  { own, mustBeSure = false }: CommentOptions,
): Promise<void> {
  const { areDrawn, read } = comments;
  // On a slow page nobody would seem to have commented.
  await waitFor(() => areDrawn(page), { ms: DRAWN_MS });
  const isThere = await unfoldUntil(page, async () => (await read(page)).some(isBy(own, comments)));
  if (isThere) throw new SendError('You have commented there already.', 'already-answered');
  if (isThere === undefined && mustBeSure) {
    throw new SendError('The site does not show whether you have commented there already.', 'unverified');
  }
}

/** Whether the account has said that below the post, which is shown. Others may have said the same. */
export async function findAmongComments(
  page: Page,
  comments: Comments,
  own: string,
  text: string,
): Promise<Sighting> {
  const { areDrawn, read } = comments;
  if (!wordsOf(text)) return 'cannot-tell';
  const isDrawn = await waitFor(() => areDrawn(page), { ms: DRAWN_MS });
  let isSaid = false;
  const isThere = await unfoldUntil(page, async () => {
    const same = (await read(page)).filter((comment) => holdsText(text, comment.text));
    isSaid ||= same.length > 0;
    return same.some(isBy(own, comments));
  });
  if (isThere) return {};
  const isKnown = isDrawn && isThere === false && (hasName(own, comments) || !isSaid);
  return isKnown ? 'not-there' : 'cannot-tell';
}

/** Names are not unique: better no comment than a second one. */
function isBy(own: string, comments: Pick<Comments, 'hasFullNames'>) {
  const isSame = (author: string) =>
    comments.hasFullNames ? mayBeSamePerson(author, own) : normHandle(author) === normHandle(own);
  return ({ author, isOwn }: ShownComment) => isOwn === true || (own !== '' && isSame(author));
}

/** Some people are known by the number in the address of their profile, which stands beside no comment. */
const hasName = (own: string, { hasFullNames }: Pick<Comments, 'hasFullNames'>) =>
  hasFullNames ? /\p{L}/u.test(own) : own !== '';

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
