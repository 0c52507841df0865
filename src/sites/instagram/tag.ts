import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Action, actOnPage, readPage, unlessMistaken } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled } from '../settled.ts';
import { tagUrl } from './addresses.ts';
import { type GridPost, readGrid } from './grid.ts';
import { isLoginPage, open, undefinedIfUnreadable } from './navigation.ts';

const MAX_POSTS = 20;
const GRID_MS = 8000;

/** The first posts of a hashtag; none when it cannot be read, undefined when the site asks for a login. */
export async function readTag(page: Page, tag: string): Promise<GridPost[] | undefined> {
  const posts = await undefinedIfUnreadable(async () => {
    await open(page, tagUrl(tag), 3500);
    if (isLoginPage(page)) return 'login';
    // The grid appears late. Without it, the hashtag would seem to have no posts.
    await waitFor(async () => (await readPage(page, readGrid).catch(unlessMistaken([]))).length > 0, {
      ms: GRID_MS,
    });
    return readSettled(page, readGrid);
  });
  return posts === 'login' ? undefined : (posts ?? []).slice(0, MAX_POSTS);
}

/** The posts of the open hashtag, including those further down; none when the page cannot be read. */
export async function readFurtherPosts(page: Page): Promise<GridPost[]> {
  const posts = await undefinedIfUnreadable(async () => {
    await actOnPage(page, scrollOn);
    await pause(1500 + Math.random() * 1500);
    return readPage(page, readGrid);
  });
  return posts ?? [];
}

const scrollOn: Action<[], void> = { scrolls: true, run: () => scrollBy(0, 2 * innerHeight) };
