// Publishes an answer that was written some time ago. The thread has changed since, and the user may have
// answered already.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { CommentOptions } from '../comments.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { offersLogin } from '../strangers.ts';
import { isSamePost, sameUser, userName } from './addresses.ts';
import { detectBlockPage } from './blocks.ts';
import { hasAnswered, POST, plainWording, scrapeComments } from './comments.ts';
import { postCommentReply, postRootComment } from './composer.ts';
import { unfoldAll } from './harvest.ts';
import { LOAD_MS, navigate } from './navigation.ts';
import { hasCommented } from './own-comments.ts';
import type { ComposerResult } from './submit.ts';

const COMMENTS_MS = 10_000;

/**
 * What a draft stores about its target. Nothing, or the kind "root", means the post itself. Otherwise it is a
 * comment, with its position, author and text at that time. Old drafts have only the position.
 */
export type CommentTargetRef =
  | number
  | {
      kind?: 'root' | 'comment';
      index?: number;
      author?: string;
      text?: string;
      /** The address of the comment's own page. */
      url?: string;
    }
  | null
  | undefined;

/**
 * Loads the post, or the page of the comment if it has one, and answers there. Throws a `SendError` when the
 * answer does not appear in the end, when the comment no longer exists, and when the user has already
 * answered it.
 */
export async function executeReply(
  page: Page,
  postUrl: string,
  target: CommentTargetRef,
  outgoing: Outgoing,
  { own, mustBeSure = false }: CommentOptions,
): Promise<void> {
  const isForPost = isPost(target);
  const ownPage = isForPost ? postUrl : addressOf(target);
  await openPost(page, ownPage ? newestFirst(ownPage) : postUrl);
  // A block page says nothing about the thread.
  if (await detectBlockPage(page)) throw new SendError(READS_TOO_MUCH, 'account-rests');
  const isWhole = !ownPage || (await unfoldAll(page));
  const index = isForPost ? POST : await resolveCommentTarget(page, target, own);
  if (!isForPost && index < 0) {
    throw new SendError(
      'The comment this reply was written for is no longer findable on the post (deleted, or the thread re-ordered). Nothing was posted.',
      'target-gone',
    );
  }
  let isAnswered = await hasAnswered(page, index, own);
  // Below a post with hundreds of comments, only the user's profile shows whether one is theirs. The profile
  // does not show whom they answered, but a user who sends the text by hand knows that.
  if (!isAnswered && !isWhole && isForPost && own && mustBeSure) {
    const answer = await hasCommented(page, postUrl, own);
    if (answer === 'unknown') {
      throw new SendError('Reddit does not show whether you have answered there already.', 'unverified');
    }
    isAnswered = answer === 'yes';
    if (!isAnswered) await openPost(page, newestFirst(postUrl));
  }
  if (isAnswered) throw new SendError('You have answered there already.', 'already-answered');
  const result = isForPost
    ? await postRootComment(page, outgoing)
    : await postCommentReply(page, index, outgoing);
  await demand(page, result, postUrl, outgoing.text);
}

/** Sorts by newest. In the default order, a new comment can be far down, or collapsed. */
export const newestFirst = (url: string): string => `${url}${url.includes('?') ? '&' : '?'}sort=new`;

/** The page of the comment, which shows it first, with its answers. */
function addressOf(target: CommentTargetRef): string | undefined {
  return typeof target === 'object' ? target?.url : undefined;
}

/** Waits for the comments, which may appear long after the post. */
async function awaitComments(page: Page): Promise<void> {
  const areThere = (dom: Dom) => {
    const post = dom.find('shreddit-post');
    return post?.getAttribute('comment-count') === '0' || (!!post && dom.find('shreddit-comment') !== null);
  };
  await waitFor(() => readPage(page, areThere), { ms: COMMENTS_MS });
}

/** The current position of the comment; -1 when it is not certain. */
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

/** Opens the post with its comments. Tries once more if the user has opened another page in the meantime. */
export async function openPost(page: Page, url: string): Promise<void> {
  await open(page, url);
  await returnToPost(page, url);
  await awaitComments(page);
}

/** Loads the post again if the page now shows something else. */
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

async function demand(page: Page, result: ComposerResult, postUrl: string, text: string): Promise<void> {
  const { ok, rateLimited, error } = result;
  if (rateLimited) {
    throw new SendError('Reddit rate limit hit. Pausing this account.', 'rate-limited', { isRefused: true });
  }
  if (ok) return;
  // Load the post again, since the page still looks as it did before the login expired.
  if (!error) await openPost(page, newestFirst(postUrl)).catch(() => {});
  if (await offersLogin(page, 'shreddit-post, shreddit-comment').catch(() => false)) {
    // Reddit does not accept answers without a login. If the answer is on the page, it was sent before the
    // login expired.
    const comments = await scrapeComments(page, '').catch(() => undefined);
    const opening = plainWording(text).slice(0, 60);
    const isRefused = comments?.every((comment) => !plainWording(comment.text).includes(opening));
    throw new SendError('You are logged out of Reddit. Log in, then send this again.', 'login_required', {
      isRefused,
    });
  }
  throw new SendError(error ? WHY[error] : UNSEEN, error ?? 'unverified');
}

const READS_TOO_MUCH = 'Reddit wants this account to read less for a while. Nothing was posted.';
const UNSEEN = 'Reddit did not show the answer after it was sent.';
const DISTURBED = 'Something else was clicked or typed while the answer was written. Nothing was posted.';
const WHY: Record<NonNullable<ComposerResult['error']>, string> = {
  'root-composer-not-found': 'This post takes no comments: it may be locked or archived. Nothing was posted.',
  'reply-button-not-found':
    'This comment cannot be answered: it may be deleted, or its thread locked. Nothing was posted.',
  'composer-not-found': 'Reddit did not open the field for the answer. Nothing was posted.',
  'composer-not-focused': DISTURBED,
  'composer-disturbed': DISTURBED,
};

const norm = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
