// Whether a text stands on a site already, when nobody knows what became of an earlier attempt.

import type { Page } from 'puppeteer-core';
import { type Iso, type Ms, normHandle } from '../../shared/shared.ts';
import type { OwnPostSite } from './addresses.ts';
import { pickProfilePosts } from './profile.ts';
import { MOST_LOOKS, readConversation, readProfilePosts } from './reading.ts';

const COMPARED = 60;

export interface Sought {
  platform: OwnPostSite;
  /** Who wrote it. */
  handle: string;
  text: string;
  since: Ms;
}

export interface FoundPost {
  postUrl: string;
  postedAt: Iso;
}

/** Looks for a post among those on the own profile. Throws when that shows none at all: it may not have loaded. */
export async function findOwnPost(page: Page, sought: Sought): Promise<FoundPost | undefined> {
  const profile = await readProfilePosts(page, sought);
  if (profile.kind === 'failed') throw new Error(profile.reason);
  const found = pickProfilePosts(profile.rows, sought).find(({ postText, publishedAt }) =>
    isSought(sought, postText, publishedAt),
  );
  return found && { postUrl: found.postUrl, postedAt: new Date(found.publishedAt).toISOString() };
}

/** Looks for a reply on the page of the post that it answers. Throws when that cannot be read. */
export async function findOwnReply(
  page: Page,
  postUrl: string,
  sought: Sought,
): Promise<FoundPost | undefined> {
  if (!normHandle(sought.handle)) throw new Error('Nobody knows whose reply it is.');
  const { rows, rateLimited } = await readConversation(page, sought.platform, postUrl, MOST_LOOKS);
  if (rateLimited || rows.length === 0) throw new Error('The conversation cannot be read.');
  const found = rows.find(
    ({ author, text, datetime }) =>
      normHandle(author) === normHandle(sought.handle) && isSought(sought, text, Date.parse(datetime ?? '')),
  );
  return found?.url && found.datetime ? { postUrl: found.url, postedAt: found.datetime } : undefined;
}

function isSought({ text, since }: Sought, found: string, at: Ms): boolean {
  return at >= since && openingOf(found) === openingOf(text);
}

/** Sites cut long texts and draw signs in ways of their own. */
function openingOf(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, '')
    .slice(0, COMPARED);
}
