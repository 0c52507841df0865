// Reads the user's profile, one of their posts, and single replies to it.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import { type Ms, messageOf, normHandle, type OwnedPostRecord } from '../../shared/shared.ts';
import { scrollOn } from '../own-list.ts';
import { actOnPage } from '../page-functions.ts';
import { hasAllData, isComplete } from '../requests.ts';
import * as threads from '../threads/navigation.ts';
import { readThreadsRows } from '../threads/rows.ts';
import * as x from '../x/navigation.ts';
import { readXRows } from '../x/rows.ts';
import { type OwnPostSite, postIdFromUrl, profileAddress } from './addresses.ts';
import {
  type ConversationOutcome,
  interpretConversation,
  interpretReplyThread,
  isAnsweredBy,
  type ReplyThreadOutcome,
} from './conversation.ts';
import { mergePasses, type PageRead, type PostRow } from './rows.ts';

export type ProfileRead = { kind: 'ok'; rows: PostRow[] } | { kind: 'failed'; reason: string };

/** Answers and older posts further down are loaded only when the page is scrolled. */
const SCROLL_PIXELS = 1400;
const MAX_WAITS = 10;
/** How often to look for the user's own answer, which can be among many others. */
const MAX_LOOKS = 6;
/** Enough for some 400 replies. */
const MAX_LOOKS_FOR_ALL = 40;
/** A slow site shows nothing new for a moment, although there is more. */
const LOOKS_WITHOUT_NEWS = 2;
const MAX_SCROLLS = 5;
const MORE_MS = 8000;

const readers = { twitter: readXRows, threads: readThreadsRows };

export const readNow = (page: Page, site: OwnPostSite): Promise<PageRead> => readers[site](page);

/** Opens a page of the site, and gives it time to load. */
export async function openPage(page: Page, site: OwnPostSite, url: string): Promise<void> {
  const { navigate, isLoginPage } = site === 'threads' ? threads : x;
  await navigate(page, url);
  await pause(4000);
  // A login page shows no posts, just like the page of a deleted post.
  if (isLoginPage(page)) throw new Error('not_logged_in');
}

/** Reads the answers to the open post. More of them appear when scrolling. */
export async function scanConversation(
  page: Page,
  { platform, postUrl, handle }: { platform: OwnPostSite; postUrl: string; handle: string },
): Promise<{
  isAnswered: boolean;
  /** The page has shown all answers. */
  isWhole: boolean;
  /** When the post was written; NaN when the page does not show it. */
  postedAt: Ms;
}> {
  const id = postIdFromUrl(platform, postUrl)?.id;
  let known = '';
  let postedAt = Number.NaN;
  let isWhole = false;
  for (let scrolls = 0; scrolls <= MAX_SCROLLS && !isWhole; scrolls++) {
    const read = await readNow(page, platform);
    if (isAnsweredBy(platform, read, postUrl, handle)) return { isAnswered: true, isWhole, postedAt };
    const post = read.rows.find(({ url }) => postIdFromUrl(platform, url)?.id === id);
    if (post) postedAt = Date.parse(post.datetime ?? '');
    const shown = JSON.stringify(read.rows.map(({ url }) => url));
    isWhole = shown === known;
    known = shown;
    await actOnPage(page, scrollOn, SCROLL_PIXELS);
    await pause(1000);
    // While more answers are on their way, the conversation seems to end here.
    await isComplete(page, { ms: MORE_MS });
  }
  await actOnPage(page, scrollOn, -2 * MAX_SCROLLS * SCROLL_PIXELS);
  return { isAnswered: false, isWhole, postedAt };
}

/** Reads the page while scrolling, up to `max` times as long as new rows appear. */
async function readAlong(page: Page, site: OwnPostSite, url: string, max = 2): Promise<PageRead[]> {
  const read = readers[site];
  await openPage(page, site, url);
  let first = await read(page);
  // A page that loads slowly looks like an account without any post.
  const isBlank = ({ rows, unavailable, rateLimited }: PageRead) =>
    rows.length === 0 && !unavailable && !rateLimited;
  for (let waits = 0; isBlank(first) && waits < MAX_WAITS; waits++) {
    await pause(1000);
    first = await read(page);
  }
  const reads = [first];
  const known = new Set(reads[0].rows.map(({ url }) => url));
  for (let idle = 0; idle < LOOKS_WITHOUT_NEWS && reads.length < max; ) {
    await actOnPage(page, scrollOn, SCROLL_PIXELS);
    await pause(2000);
    const next = await read(page);
    reads.push(next);
    idle = next.rows.some(({ url }) => !known.has(url)) ? 0 : idle + 1;
    for (const { url } of next.rows) known.add(url);
  }
  return reads;
}

async function readConversation(
  page: Page,
  site: OwnPostSite,
  postUrl: string,
  max?: number,
): Promise<PageRead> {
  const reads = await readAlong(page, site, postUrl, max);
  const nameless = reads.flatMap(({ rows }) => rows.filter(({ url }) => !url));
  // Rows without an address come last. They count as replies that cannot be found again.
  const rows = [...reads.map(({ rows }) => rows).reduce(mergePasses), ...nameless];
  const unavailable = reads.every(({ unavailable }) => unavailable);
  // A site in trouble shows no post either, and says so in the user's language.
  const isInTrouble = rows.length === 0 && !unavailable && !hasAllData(page);
  return {
    rows,
    unavailable,
    locked: reads.some(({ locked }) => locked),
    rateLimited: isInTrouble || reads.some(({ rateLimited }) => rateLimited),
  };
}

/** Throws only a `RateLimitError`, like the functions below. */
export function inspectOwnedPost(
  page: Page,
  { platform, postUrl, postId, account }: OwnedPostRecord,
): Promise<ConversationOutcome> {
  return orFailed(async () => {
    const read = await readConversation(page, platform, postUrl, MAX_LOOKS_FOR_ALL);
    return interpretConversation(platform, read, { postId, ownHandle: account });
  });
}

export async function inspectReply(
  page: Page,
  reply: {
    platform: OwnPostSite;
    replyUrl: string | null | undefined;
    replyId: string | null | undefined;
    postId: string;
    ownHandle: string;
  },
): Promise<ReplyThreadOutcome> {
  const { platform, replyUrl, replyId, postId, ownHandle } = reply;
  if (!replyUrl || !replyId) return { kind: 'failed', reason: 'no_reply_url' };
  return orFailed(async () => {
    const read = await readConversation(page, platform, replyUrl, MAX_LOOKS);
    return interpretReplyThread(platform, read, { replyId, postId, ownHandle });
  });
}

/** The rows of the profile. The same row can be included twice. */
export async function readProfilePosts(
  page: Page,
  { platform, handle }: { platform: OwnPostSite; handle: string },
): Promise<ProfileRead> {
  const name = normHandle(handle);
  if (!name) return failed('no_handle');
  return orFailed(async () => {
    const [first, second] = await readAlong(page, platform, profileAddress(platform, name));
    if (first.rateLimited || second.rateLimited) return failed('rate_limited');
    const rows = [...first.rows, ...second.rows];
    if (rows.length === 0) return failed(first.unavailable ? 'profile_unavailable' : 'no_rows');
    return { kind: 'ok', rows };
  });
}

const failed = (reason: string) => ({ kind: 'failed' as const, reason });

async function orFailed<T>(read: () => Promise<T>): Promise<T | ReturnType<typeof failed>> {
  try {
    return await read();
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return failed(messageOf(error));
  }
}
