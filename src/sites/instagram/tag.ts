import type { Page } from 'puppeteer-core';
import { readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled } from '../settled.ts';
import { tagUrl } from './addresses.ts';
import { type GridPost, readGrid } from './grid.ts';
import { isLoginPage, open, orNothing } from './navigation.ts';

const MOST_POSTS = 20;
const GRID_MS = 8000;

/** The first posts of a hashtag, none when the page cannot be read; undefined when the site wants a login first. */
export async function readTag(page: Page, tag: string): Promise<GridPost[] | undefined> {
  const posts = await orNothing(async () => {
    await open(page, tagUrl(tag), 3500);
    if (isLoginPage(page)) return 'login';
    // The grid comes late, and without it the tag looks deserted.
    await waitFor(async () => (await readPage(page, readGrid).catch(() => [])).length > 0, { ms: GRID_MS });
    return readSettled(page, readGrid);
  });
  return posts === 'login' ? undefined : (posts ?? []).slice(0, MOST_POSTS);
}
