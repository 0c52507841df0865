// Finds everybody who wrote in a long thread.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Action, actOnPage, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import {
  asScraped,
  idOf,
  isAnsweredBy,
  isConversation,
  readComments,
  type ScrapedComment,
} from './comments.ts';

const LOADED_MS = 5000;

export interface HarvestedComment extends ScrapedComment {
  id: string;
  /** The account has answered somewhere below this comment. */
  ownerReplied: boolean;
}

/**
 * Opens more and more comments until two rounds in a row find nobody new. If a person wrote several comments,
 * one without an answer is preferred; without `dedupeByAuthor`, all are returned. Never throws.
 */
export async function scrapeAllCommenters(
  page: Page,
  ownUsername: string,
  triggerKeywords: string[] = [],
  { maxRounds = 12, cap = 200, dedupeByAuthor = true } = {},
): Promise<HarvestedComment[]> {
  const found = new Map<string, HarvestedComment>();
  let staleRounds = 0;
  for (let round = 1; round <= maxRounds && found.size < cap; round++) {
    const before = found.size;
    for (const comment of await readRound(page, ownUsername, triggerKeywords)) {
      const key = dedupeByAuthor ? comment.author.toLowerCase() : comment.id;
      const held = found.get(key);
      if (!held || (held.ownerReplied && !comment.ownerReplied)) found.set(key, comment);
      if (found.size >= cap) break;
    }
    staleRounds = found.size > before ? 0 : staleRounds + 1;
    if (staleRounds === 2 || round === maxRounds || found.size >= cap) break;
    await pause(2500 + Math.random() * 1500);
  }
  return [...found.values()];
}

async function readRound(page: Page, ownUsername: string, keywords: string[]): Promise<HarvestedComment[]> {
  try {
    const comments = await readPage(page, readComments);
    await actOnPage(page, unfold);
    return comments
      .filter((comment) => isConversation(comment, ownUsername))
      .map((comment) => ({
        ...asScraped(comment, keywords),
        id: idOf(comment) || `${comment.author}:${comment.text.slice(0, 160)}`,
        ownerReplied: isAnsweredBy(ownUsername, comments, comment),
      }));
  } catch {
    return [];
  }
}

/** Opens collapsed parts of the page, at most `rounds` times. Returns whether the page shows everything. */
export async function unfoldAll(page: Page, rounds = 4): Promise<boolean> {
  const count = () => readPage(page, (dom) => dom.findAll('shreddit-comment').length);
  for (let round = 0; round < rounds; round++) {
    const before = await count();
    if (!(await actOnPage(page, unfold))) return true;
    await pause(1500);
    // While a part is loading, its button is gone. That would look like the end of the thread.
    await waitFor(async () => (await count()) > before, { ms: LOADED_MS });
  }
  return false;
}

/**
 * Opens a few collapsed parts of the thread, and scrolls to its end to load more. Returns false when nothing
 * is collapsed.
 */
const unfold: Action<[], boolean> = {
  run(dom) {
    const folded = dom.findAll('button, faceplate-partial [role="button"]:not(a)').filter((button) => {
      const label = `${dom.textOf(button)} ${button.getAttribute('aria-label') ?? ''}`.trim();
      // An element with the role of a button can contain a whole comment.
      if (label.length > 40) return false;
      if (dom.enclosing('faceplate-partial[src*="comments"]', button)) return true;
      return dom.says(label, 'reddit.more') === 'yes';
    });
    for (const button of folded.slice(0, 3)) button.click();
    scrollTo(0, document.documentElement.scrollHeight);
    return folded.length > 0;
  },
  scrolls: true,
};
