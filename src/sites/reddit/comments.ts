// The comments below a post. Page functions only read them; who answered whom is found out here.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from '../page-functions.ts';
import { sameUser, userName } from './addresses.ts';

const MAX_READ = 15;
const MIN_LENGTH = 20;

/** Authors whose comments are not part of the conversation. */
const BOT_AUTHOR_RE = /^(automoderator|\[deleted\]|\[removed\]|bot|.+[-_\d]bot)$/i;

export interface ScrapedComment {
  /**
   * The position among all comments on the page when it was read. It is not a permanent id: it changes when
   * Reddit sorts again or shows more comments.
   */
  index: number;
  /** At most 1000 characters. */
  text: string;
  /** 0 for an answer to the post itself. */
  depth: number;
  /** The comment contains one of the trigger keywords. */
  relevant: boolean;
  /** The author's name as the page writes it. */
  author: string;
  /** The address of the comment's own page. */
  permalink?: string;
}

/** A comment that the account wrote. */
export interface OwnComment {
  /** Empty when the page has none; the same for `permalink`. */
  thingId: string;
  permalink: string;
  /** ISO time. */
  createdAt: string;
  /** At most 200 characters. */
  text: string;
}

/** The raw content of a comment on the page. */
export interface PageComment {
  index: number;
  thingId: string;
  elementId: string;
  parentId: string;
  author: string;
  depth: number;
  text: string;
  permalink: string;
  /** The times in the comment, the most precise one first. */
  times: string[];
  /** The position of the comment that contains this one in the page, or -1. */
  holder: number;
}

/**
 * The first 15 comments, without those of the account itself, those of bots, deleted ones, and those that say
 * almost nothing. Throws when the page cannot be read.
 */
export async function scrapeComments(
  page: Page,
  ownUsername: string,
  triggerKeywords: string[] = [],
): Promise<ScrapedComment[]> {
  const comments = await readPage(page, readComments, MAX_READ);
  return comments
    .filter((comment) => isConversation(comment, ownUsername))
    .map((comment) => asScraped(comment, triggerKeywords));
}

/** Whether the author is a bot. Also true when the name is missing. */
export function isBotAuthor(author: string | null | undefined): boolean {
  const name = userName(author);
  return name === '' || BOT_AUTHOR_RE.test(name);
}

/** Means the post itself, in place of a comment's position. */
export const POST = -1;

/** Whether the page shows an answer of the user to the comment at this position, or to the post. */
export async function hasAnswered(page: Page, index: number, ownUsername: string): Promise<boolean> {
  const comments = await readPage(page, readComments);
  return index === POST
    ? comments.some(({ author, depth }) => depth === 0 && sameUser(author, ownUsername))
    : index < comments.length && isAnsweredBy(ownUsername, comments, comments[index]);
}

/** The account's first comment on the page that is not older than `since`. */
export async function findOwnCommentSince(
  page: Page,
  ownUsername: string,
  since: number,
): Promise<OwnComment | undefined> {
  for (const { author, times, thingId, permalink, text } of await readPage(page, readComments)) {
    if (!sameUser(author, ownUsername)) continue;
    const at = times.map(readStamp).find((time) => !Number.isNaN(time));
    if (at === undefined || at < since) continue;
    return { thingId, permalink, createdAt: new Date(at).toISOString(), text: text.slice(0, 200) };
  }
  return undefined;
}

/** Reads a time. Reddit writes six decimals, which not every date parser accepts. */
export const readStamp = (written: string) => Date.parse(written.replace(/(\.\d{3})\d+/, '$1'));

/** The text without characters that Reddit uses for formatting. */
export function plainWording(text: string): string {
  return text
    .replace(/\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*\d+[.)]\s/gm, '')
    .replace(/[^\p{L}\p{N}]/gu, '')
    .toLowerCase();
}

export function isConversation({ author, text }: PageComment, ownUsername: string): boolean {
  return !isBotAuthor(author) && !sameUser(author, ownUsername) && text.length >= MIN_LENGTH;
}

export function asScraped(comment: PageComment, triggerKeywords: string[]): ScrapedComment {
  const { index, depth, author, permalink } = comment;
  const text = comment.text.slice(0, 1000);
  const words = text.toLowerCase();
  const relevant = triggerKeywords.some((keyword) => keyword && words.includes(keyword.toLowerCase()));
  return { index, text, depth, relevant, author, permalink };
}

/**
 * Whether the user wrote somewhere below this comment. Pages show this in different ways: with ids of
 * parents, nested elements, or only by order and depth.
 */
export function isAnsweredBy(user: string, comments: PageComment[], comment: PageComment): boolean {
  const id = idOf(comment);
  return comments.slice(comment.index + 1).some((answer) => {
    if (answer.depth <= comment.depth || !sameUser(answer.author, user)) return false;
    const between = comments.slice(comment.index + 1, answer.index);
    return (
      (id !== '' && parentsOf(answer, comments).has(id)) ||
      isInside(answer, comment, comments) ||
      between.every(({ depth }) => depth > comment.depth)
    );
  });
}

export const idOf = ({ thingId, elementId }: PageComment): string => thingId || elementId;

function parentsOf(comment: PageComment, comments: PageComment[]): Set<string> {
  const parents = new Set<string>();
  for (let { parentId } = comment; parentId && !parents.has(parentId); ) {
    parents.add(parentId);
    parentId = comments.find((other) => idOf(other) === parentId)?.parentId ?? '';
  }
  return parents;
}

function isInside(inner: PageComment, outer: PageComment, comments: PageComment[]): boolean {
  let at = inner.holder;
  while (at > outer.index) at = comments[at].holder;
  return at === outer.index;
}

/** The comments of the page in their order, at most the first `max`. */
export function readComments(dom: Dom, max?: number): PageComment[] {
  const elements = dom.findAll('shreddit-comment').slice(0, max);
  return elements.map((comment, index) => {
    const attribute = (name: string) => comment.getAttribute(name) ?? '';
    const permalink = attribute('permalink');
    const holder = comment.parentElement && dom.enclosing('shreddit-comment', comment.parentElement);
    const ownTimes = [...comment.querySelectorAll('time[datetime]')].filter(
      (time) => time.closest('shreddit-comment') === comment,
    );
    return {
      index,
      thingId: attribute('thingid'),
      elementId: comment.id,
      parentId: attribute('parentid') || attribute('parent-id'),
      author: attribute('author').trim(),
      depth: Number.parseInt(attribute('depth'), 10) || 0,
      text: dom.linesOf(comment.querySelector(':scope > [slot="comment"]')),
      permalink: permalink && new URL(permalink, location.href).href,
      times: [attribute('created'), ...ownTimes.map((time) => time.getAttribute('datetime') ?? '')],
      holder: holder ? elements.indexOf(holder) : -1,
    };
  });
}
