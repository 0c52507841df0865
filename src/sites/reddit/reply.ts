// Sending an answer that was written some time ago: the thread has moved on meanwhile, and the user may have answered by
// hand.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { isSamePost, sameUser, userName } from './addresses.ts';
import { hasAnswered, POST, scrapeComments } from './comments.ts';
import { postCommentReply, postRootComment } from './composer.ts';
import { unfoldAll } from './harvest.ts';
import { LOAD_MS, navigate } from './navigation.ts';
import type { ComposerResult } from './submit.ts';

const COMMENTS_MS = 10_000;

/**
 * What a draft keeps of whom it answers: nothing or the kind "root" for the post itself, else a comment
 * by its position, author and text as they were. Old drafts have the position alone.
 */
export type CommentTargetRef =
  | number
  | {
      kind?: 'root' | 'comment';
      index?: number;
      author?: string;
      text?: string;
      /** The comment's own page. */
      url?: string;
    }
  | null
  | undefined;

/**
 * Loads the post, or what the comment that is answered has of its own page, and answers there. Throws a `SendError` when
 * the answer does not stand on the page in the end, when whom it was written for is gone, and when the user has answered
 * them already.
 */
export async function executeReply(
  page: Page,
  postUrl: string,
  target: CommentTargetRef,
  outgoing: Outgoing,
  ownUsername = '',
): Promise<void> {
  const isForPost = isPost(target);
  const ownPage = isForPost ? postUrl : addressOf(target);
  await openPost(page, ownPage ? newestFirst(ownPage) : postUrl);
  await awaitComments(page);
  if (ownPage) await unfoldAll(page);
  const index = isForPost ? POST : await resolveCommentTarget(page, target, ownUsername);
  if (!isForPost && index < 0) {
    throw new SendError(
      'The comment this reply was written for is no longer findable on the post (deleted, or the thread re-ordered). Nothing was posted.',
      'target-gone',
    );
  }
  if (await hasAnswered(page, index, ownUsername)) {
    throw new SendError('You have answered there already.', 'already-answered');
  }
  if (isForPost) demand(await postRootComment(page, outgoing), 'Comment');
  else demand(await postCommentReply(page, index, outgoing), 'Reply');
}

/** In the usual order an answer of the user can stand far below, or folded away. */
const newestFirst = (url: string) => `${url}${url.includes('?') ? '&' : '?'}sort=new`;

/** There a comment comes first, with what stands below it. */
function addressOf(target: CommentTargetRef): string | undefined {
  return typeof target === 'object' ? target?.url : undefined;
}

/** They may come long after the post. */
async function awaitComments(page: Page): Promise<void> {
  const areThere = (dom: Dom) =>
    dom.find('shreddit-comment') !== null || dom.find('shreddit-post[comment-count="0"]') !== null;
  await waitFor(() => readPage(page, areThere), { ms: COMMENTS_MS });
}

/** Where the comment stands now; -1 rather than a guess. */
export async function resolveCommentTarget(
  page: Page,
  target: CommentTargetRef,
  ownUsername: string,
): Promise<number> {
  const {
    index = -1,
    author = '',
    text = '',
  } = typeof target === 'number' ? { index: target } : (target ?? {});
  const comments = await scrapeComments(page, ownUsername);
  const opening = norm(text).slice(0, 120);
  const byAuthor = userName(author) ? comments.filter((comment) => sameUser(comment.author, author)) : [];
  const hasText = (comment: { text: string }) =>
    opening !== '' && norm(comment.text).slice(0, 120) === opening;
  const there = comments.find((comment) => comment.index === index);
  const found =
    byAuthor.find(hasText) ??
    comments.find(hasText) ??
    (byAuthor.length === 1 ? byAuthor[0] : undefined) ??
    (there && (!userName(author) || byAuthor.includes(there)) ? there : undefined);
  return found?.index ?? -1;
}

/** Whoever watches can click elsewhere before anything is read: then the post is loaded once more. */
export async function openPost(page: Page, url: string): Promise<void> {
  await open(page, url);
  await returnToPost(page, url);
}

/** Loads the post again when the page shows something else by now. */
export async function returnToPost(page: Page, url: string): Promise<void> {
  if (!isSamePost(page.url(), url)) await open(page, url);
}

async function open(page: Page, url: string): Promise<void> {
  await navigate(page, url, { timeout: LOAD_MS });
  await pause(4000);
}

function isPost(target: CommentTargetRef): boolean {
  if (typeof target === 'number') return false;
  if (!target || target.kind === 'root') return true;
  return target.kind !== 'comment' && !target.text && !target.author && !((target.index ?? -1) >= 0);
}

function demand({ ok, rateLimited, error }: ComposerResult, what: 'Comment' | 'Reply'): void {
  if (rateLimited) {
    throw new SendError('Reddit rate limit hit. Pausing this account.', 'rate-limited', { isRefused: true });
  }
  if (!ok) throw new SendError(`${what} submit failed: ${error ?? 'unknown'}`, error ?? 'unverified');
}

const norm = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
