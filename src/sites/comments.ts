// Searches the comments below a post. Sites show only a few of them at first, and hide the others behind a
// button.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { mayBeSamePerson, normHandle } from '../shared/shared.ts';
import type { Answer } from './labels.ts';
import { SendError } from './outgoing.ts';
import type { Sighting } from './own-list.ts';
import { type Action, actOnPage } from './page-functions.ts';
import { waitFor } from './polling.ts';
import { holdsText, wordsOf } from './same-text.ts';

const DRAWN_MS = 15_000;
/** Unfolding comments more often than this would look like a machine. */
const MAX_UNFOLDS = 6;
const LATE_MS = 3000;

export interface ShownComment {
  /** The author's name as the site shows it. */
  author: string;
  /** The name or number in the address of the author's profile, where the site has both that and a name. */
  profile?: string;
  /** The text of the comment, possibly with other texts that the site shows in it. */
  text: string;
  /** The site marks the comment as the user's own. */
  isOwn?: boolean;
}

/** How a site shows the comments below a post. */
export interface Comments {
  /**
   * The site shows full names, while the settings may contain only part of a name, or the address of a
   * profile.
   */
  hasFullNames?: true;
  /** Whether the page has finished showing the post with its first comments, if it has any. */
  areDrawn(page: Page): Promise<boolean>;
  /** Reads the comments that the page shows now. */
  read(page: Page): Promise<ShownComment[]>;
  /**
   * Shows more comments in a language whose words nobody knows here, and returns whether there were more. Without
   * it, nobody can tell there.
   */
  unfold?(page: Page): Promise<Answer>;
}

export interface CommentOptions {
  /** The name of the account that comments; empty when it is not known. */
  own: string;
  /** Do not write anything if there are too many comments to be sure that the user has not commented yet. */
  mustBeSure?: boolean;
  /** The agent has just read the post on this page, and has not tried to comment on it yet. */
  mayBeOpen?: boolean;
}

/** Throws when the user has already commented on the post. */
export async function assertNoComment(
  page: Page,
  comments: Comments,
  { own, mustBeSure = false }: CommentOptions,
): Promise<void> {
  const { areDrawn, read } = comments;
  // A page that loads slowly shows no comments yet, which would look as if nobody had commented.
  await waitFor(() => areDrawn(page), { ms: DRAWN_MS });
  const isThere = await unfoldUntil(page, comments, async () => (await read(page)).some(isBy(own, comments)));
  if (isThere) throw new SendError('You have commented there already.', 'already-answered');
  if (isThere === undefined && mustBeSure) {
    throw new SendError('The site does not show whether you have commented there already.', 'unverified');
  }
}

/** Whether the account has written this text below the open post. Other people may have written the same. */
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
  const isThere = await unfoldUntil(page, comments, async () => {
    const same = (await read(page)).filter((comment) => holdsText(text, comment.text));
    isSaid ||= same.length > 0;
    return same.some(isBy(own, comments));
  });
  if (isThere) return {};
  const isKnown = isDrawn && isThere === false && (hasName(own, comments) || !isSaid);
  return isKnown ? 'not-there' : 'cannot-tell';
}

/**
 * Whether a comment may be from the account. Names are not unique, but no comment is better than a second
 * one.
 */
function isBy(own: string, comments: Pick<Comments, 'hasFullNames'>) {
  const isSame = (author: string) =>
    comments.hasFullNames ? mayBeSamePerson(author, own) : normHandle(author) === normHandle(own);
  return ({ author, profile, isOwn }: ShownComment) =>
    isOwn === true || (own !== '' && (profile === own.toLowerCase() || isSame(author)));
}

/** For some accounts only the number in the profile's address is known, and few comments show that number. */
const hasName = (own: string, { hasFullNames }: Pick<Comments, 'hasFullNames'>) =>
  hasFullNames ? /\p{L}/u.test(own) : own !== '';

/**
 * Unfolds more and more comments until the right one is found. Undefined when there are too many, or when the
 * page does not tell whether these are all.
 */
async function unfoldUntil(
  page: Page,
  { unfold }: Comments,
  isFound: () => Promise<boolean>,
): Promise<boolean | undefined> {
  for (let unfolds = 0; unfolds < MAX_UNFOLDS; unfolds++) {
    if (await waitFor(isFound, { ms: LATE_MS })) return true;
    let isMore = await actOnPage(page, showMore);
    if (isMore === 'unknown') isMore = (await unfold?.(page)) ?? 'unknown';
    if (isMore !== 'yes') return isMore === 'no' ? false : undefined;
    await pause(1500);
  }
  return undefined;
}

/** Clicks the button that shows more comments, and returns whether there is one. */
const showMore: Action<[], Answer> = {
  scrolls: true,
  run(dom) {
    const isMore = (control: Element) => dom.says(control, 'more-comments') === 'yes';
    const control = dom
      .findAll('div[role="button"], button')
      .find((button) => [button, ...dom.findAll('[aria-label]', button)].some(isMore));
    control?.click();
    return control ? 'yes' : dom.says('', 'more-comments');
  },
};
