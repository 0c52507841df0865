// Publishing an answer that was written some time ago: the thread has moved on meanwhile, and an earlier
// attempt may have reached Reddit without anybody noticing.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isSamePost, sameUser, userName } from './addresses.ts';
import { commentHasOwnerReply, findOwnCommentSince, type OwnComment, scrapeComments } from './comments.ts';
import { postCommentReply, postRootComment } from './composer.ts';
import { LOAD_MS, navigate } from './navigation.ts';
import type { ComposerResult } from './submit.ts';

/**
 * What a draft keeps of whom it answers: nothing or the kind "root" for the post itself, else a comment
 * by its position, author and text as they were. Old drafts have the position alone.
 */
export type CommentTargetRef =
  number | { kind?: 'root' | 'comment'; index?: number; author?: string; text?: string } | null | undefined;

export type ReplyResult =
  | ComposerResult
  | { ok: true; alreadyPosted: true; comment: OwnComment }
  | { ok: true; skipped: 'owner_already_replied' };

/** Throws a sentence for the user when the answer does not stand on the page in the end. */
export async function executeReply(
  page: Page,
  postUrl: string,
  target: CommentTargetRef,
  text: string,
  options: {
    ownUsername?: string;
    /** When the first attempt began, in milliseconds; given on a retry alone. */
    alreadyPostedSince?: number;
    /** Leaves people alone whom the user answered by hand. */
    skipIfOwnerReplied?: boolean;
  } = {},
): Promise<ReplyResult> {
  const { ownUsername = '', alreadyPostedSince, skipIfOwnerReplied = false } = options;
  const comment = await findRecentReply(page, postUrl, ownUsername, alreadyPostedSince);
  if (comment) return { ok: true, alreadyPosted: true, comment };
  if (isPost(target)) return demand(await postRootComment(page, text), 'Comment');

  const index = await resolveCommentTarget(page, target, ownUsername);
  if (index < 0) {
    throw new Error(
      'The comment this reply was written for is no longer findable on the post (deleted, or the thread re-ordered). Nothing was posted.',
    );
  }
  if (skipIfOwnerReplied && (await commentHasOwnerReply(page, index, ownUsername))) {
    return { ok: true, skipped: 'owner_already_replied' };
  }
  return demand(await postCommentReply(page, index, text), 'Reply');
}

/** Opens the post and gives what the account wrote there since then; nothing when no name or time is given. */
export async function findRecentReply(
  page: Page,
  postUrl: string,
  ownUsername: string,
  since: number | undefined,
): Promise<OwnComment | undefined> {
  if (Number.isFinite(since) && userName(ownUsername)) {
    // Newest first, a comment of the last minutes is among those shown.
    await openPost(page, `${postUrl}${postUrl.includes('?') ? '&' : '?'}sort=new`);
    const comment = await findOwnCommentSince(page, ownUsername, since);
    if (comment) return comment;
  }
  await openPost(page, postUrl);
  // Unless it answers an older one.
  return findOwnCommentSince(page, ownUsername, since);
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

function demand(result: ComposerResult, what: 'Comment' | 'Reply'): ComposerResult {
  if (result.rateLimited) throw new Error('Reddit rate limit hit. Pausing this account.');
  if (!result.ok) throw new Error(`${what} submit failed: ${result.error ?? 'unknown'}`);
  return result;
}

const norm = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
