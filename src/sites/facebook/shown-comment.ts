// Whether a comment has appeared below its post. The site shows a new comment at once, and only later whether
// it was accepted.

import type { Page } from 'puppeteer-core';
import type { ShownComment } from '../comments.ts';
import type { Answer } from '../labels.ts';
import { type Action, actOnPage, type Dom } from '../page-functions.ts';
import { readSettled } from '../settled.ts';

export interface CommentFate {
  /** How often the page shows the beginning of the text, outside of the post and of all editors. */
  count: number;
  /**
   * A comment that was accepted has its own address. Somebody else may have written the same words, so all
   * comments with them must have one.
   */
  hasAddress: boolean;
  isRefused: boolean;
}

const REFUSED = /^(couldn.t|could not|unable to) (post|comment)|^try again/i;

export async function readComment(page: Page, text: string): Promise<CommentFate> {
  const { notices, ...shown } = await readSettled(page, readShown, text);
  return { ...shown, isRefused: notices.some((notice) => REFUSED.test(notice)) };
}

/** The comments below the opened post. */
export function readComments(page: Page): Promise<ShownComment[]> {
  return readSettled(page, (dom) => {
    // Other posts can be visible behind the opened one.
    const post = dom.find('[role="dialog"]:has([role="article"])') ?? document;
    const authors = dom.findAll('[role="article"] a[href*="comment_id="]', post) as HTMLAnchorElement[];
    const profile = /^\/(?:profile\.php\?(?:.*&)?id=|groups\/[^/]+\/user\/)?([\w.-]+)\/?(?:[?&]|$)/;
    return authors.map((link) => ({
      author: dom.textOf(link),
      profile: profile.exec(link.pathname + link.search)?.[1].toLowerCase(),
      text: dom.allText(link.closest('[role="article"]') ?? link, '[contenteditable], textarea'),
    }));
  });
}

/**
 * Shows more comments, whatever the button is called: it is below the last comment, and does not belong to a
 * field for writing.
 */
export const unfoldComments = (page: Page): Promise<Answer> => actOnPage(page, unfold);

const unfold: Action<[], Answer> = {
  scrolls: true,
  run(dom) {
    const post = dom.find('[role="dialog"]:has([role="article"])') ?? document.body;
    const comments = dom
      .findAll('[role="article"] a[href*="comment_id="]', post)
      .flatMap((link) => link.closest('[role="article"]') ?? []);
    const isInComment = (element: Element) => comments.some((comment) => comment.contains(element));
    const fields = dom.findAll('[contenteditable="true"]', post).filter((field) => !isInComment(field));
    const last = comments.at(-1);
    if (fields.length === 0) return 'unknown';
    if (!last) return 'no';

    /** The smallest part of the page that contains the field and some of the comments, or all of them. */
    const around = (field: Element, quantity: 'some' | 'every'): Element =>
      comments[quantity]((comment) => field.contains(comment)) || !field.parentElement
        ? field
        : around(field.parentElement, quantity);
    const isForWriting = (control: Element) =>
      fields.some((field) =>
        [...around(field, 'some').children].some((part) => part.contains(field) && part.contains(control)),
      );
    const control = dom
      .findAll('[role="button"], button', around(fields[0], 'every'))
      .find(
        (button) =>
          last.compareDocumentPosition(button) & Node.DOCUMENT_POSITION_FOLLOWING &&
          !isInComment(button) &&
          !isForWriting(button) &&
          dom.isVisible(button),
      );
    control?.click();
    return control ? 'yes' : 'no';
  },
};

function readShown(dom: Dom, text: string) {
  const plain = (written: string) => written.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  // Long comments are shown only in part.
  const opening = plain(text).slice(0, 60);
  // The post itself may contain the same words, so it is left out.
  const post = '[data-ad-rendering-role="story_message"], [data-ad-comet-preview="message"]';
  const except = `[contenteditable]:not([contenteditable="false"]), [role="textbox"], textarea, ${post}`;
  const countIn = (element: HTMLElement) =>
    opening ? plain(dom.allText(element, except)).split(opening).length - 1 : 0;
  const holders = dom.findAll('[role="article"]').filter((article) => countIn(article) > 0);
  const comments = holders.filter(
    (article) => !holders.some((other) => other !== article && article.contains(other)),
  );
  const notices = comments
    .flatMap((comment) => dom.findAll('*', comment))
    .filter((element) => element.childElementCount === 0 && !element.closest('[dir="auto"]'));
  return {
    count: countIn(document.body),
    hasAddress: comments.length > 0 && comments.every((one) => dom.find('a[href*="comment_id="]', one)),
    notices: notices.map(dom.textOf),
  };
}
