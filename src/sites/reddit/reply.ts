// Sending an answer that was written some time ago: the thread has moved on meanwhile, and an earlier attempt
// may have reached Reddit without anybody noticing.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Outgoing, SendError } from '../outgoing.ts';
import { readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { isSamePost, sameUser, userName } from './addresses.ts';
import { commentHasOwnerReply, findOwnComment, type OwnComment, scrapeComments } from './comments.ts';
import { postCommentReply, postRootComment } from './composer.ts';
import { LOAD_MS, navigate } from './navigation.ts';
import type { ComposerResult } from './submit.ts';

const COMMENTS_MS = 10_000;

/**
 * What a draft keeps of whom it answers: nothing or the kind "root" for the post itself, else a comment
 * by its position, author and text as they were. Old drafts have the position alone.
 */
export type CommentTargetRef =
  number | { kind?: 'root' | 'comment'; index?: number; author?: string; text?: string } | null | undefined;

/**
 * Answers below the post that is open. Throws a `SendError` when the answer does not stand on the page in the
 * end, or when whom it was written for is gone.
 */
export async function executeReply(
  page: Page,
  target: CommentTargetRef,
  outgoing: Outgoing,
  options: {
    ownUsername?: string;
    /** Leaves people alone whom the user answered by hand. */
    skipIfOwnerReplied?: boolean;
  } = {},
): Promise<{ skipped?: 'owner_already_replied' }> {
  const { ownUsername = '', skipIfOwnerReplied = false } = options;
  if (isPost(target)) return demand(await postRootComment(page, outgoing), 'Comment');

  await awaitComments(page);
  const index = await resolveCommentTarget(page, target, ownUsername);
  if (index < 0) {
    throw new SendError(
      'The comment this reply was written for is no longer findable on the post (deleted, or the thread re-ordered). Nothing was posted.',
      'target-gone',
    );
  }
  if (skipIfOwnerReplied && (await commentHasOwnerReply(page, index, ownUsername))) {
    return { skipped: 'owner_already_replied' };
  }
  return demand(await postCommentReply(page, index, outgoing), 'Reply');
}

/**
 * Where this text of the account stands below the post, if it was sent since then. Opens the post, and leaves it
 * open. Throws when that cannot be told: without a name nobody's comments are one's own.
 */
export async function findRecentReply(
  page: Page,
  postUrl: string,
  ownUsername: string,
  text: string,
  since: number,
): Promise<OwnComment | undefined> {
  if (!userName(ownUsername)) throw new Error('Whose comments are the own ones?');
  // Newest first, a comment of the last minutes is among those shown.
  await openPost(page, `${postUrl}${postUrl.includes('?') ? '&' : '?'}sort=new`);
  const areThere = await awaitComments(page);
  const comment = await findOwnComment(page, ownUsername, since, text);
  await openPost(page, postUrl);
  if (areThere) await awaitComments(page);
  // It may answer an older one.
  return comment ?? findOwnComment(page, ownUsername, since, text);
}

/** They may come long after the post. False when there are none. */
async function awaitComments(page: Page): Promise<boolean> {
  const areThere = () => readPage(page, (dom) => dom.findAll('shreddit-comment').length > 0);
  return (await waitFor(areThere, { ms: COMMENTS_MS })) === true;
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

function demand({ ok, rateLimited, error }: ComposerResult, what: 'Comment' | 'Reply'): object {
  if (rateLimited) {
    throw new SendError('Reddit rate limit hit. Pausing this account.', 'rate-limited', { isRefused: true });
  }
  if (!ok) throw new SendError(`${what} submit failed: ${error ?? 'unknown'}`, error ?? 'unverified');
  return {};
}

const norm = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
