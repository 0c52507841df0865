// Posts of other people: the user's home feed and searches.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import { normHandle } from '../../shared/shared.ts';
import { type Action, actOnPage, type Dom, readPage, unlessMistaken } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled, waitForElement } from '../settled.ts';
import { isLoginPage, navigate } from './navigation.ts';

const MAX_POSTS = 15;
const LINKS = 'a[href*="/post/"]';
const DRAWN_MS = 8000;

export interface ThreadsPost {
  id: string;
  url: string;
  /** The author's handle without "@". */
  author: string;
  /** Empty when the list shows none. The page of the post has the text. */
  text: string;
}

/** At most 15 posts from the home feed, which must be open. */
export async function readHomeFeed(page: Page, ownHandle: string, scrolls = 3): Promise<ThreadsPost[]> {
  await waitForElement(page, LINKS);
  const found = new Map<string, ThreadsPost>();
  for (let round = 0; round < scrolls; round++) {
    for (const post of await readOthers(page, ownHandle)) if (!found.has(post.id)) found.set(post.id, post);
    if (found.size >= MAX_POSTS) break;
    await actOnPage(page, scrollDown);
    await pause(1500);
  }
  return [...found.values()].slice(0, MAX_POSTS);
}

/** The posts that a search finds; undefined when the site asks for a login. */
export async function readSearch(
  page: Page,
  url: string,
  ownHandle: string,
): Promise<ThreadsPost[] | undefined> {
  await navigate(page, url);
  await pause(4000);
  if (isLoginPage(page)) return undefined;
  await waitFor(() => readSettled(page, isDrawn, LINKS), { ms: DRAWN_MS });
  return (await readOthers(page, ownHandle)).slice(0, MAX_POSTS);
}

/** The text from the page of the post; empty when the page does not load. */
export async function fetchPostText(page: Page, url: string): Promise<string> {
  try {
    await navigate(page, url, { timeout: 20_000 });
    await pause(1500);
    // Many posts consist only of a picture, so we do not wait for their text.
    await waitForElement(page, LINKS);
    return await readPage(page, (dom) => {
      const texts = dom.findAll('[dir="auto"]').map(dom.linesOf);
      return texts.find((text) => text.length > 15) ?? '';
    });
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return unlessMistaken('')(error);
  }
}

async function readOthers(page: Page, ownHandle: string): Promise<ThreadsPost[]> {
  const own = normHandle(ownHandle);
  const posts = await readPage(page, readPosts, LINKS);
  return posts.filter(({ author }) => normHandle(author) !== own);
}

const scrollDown: Action<[], void> = { scrolls: true, run: () => scrollBy(0, 2 * innerHeight) };

/**
 * Whether the results are shown. If a search finds nothing, the page says so; while it is loading, it says
 * nothing.
 */
function isDrawn(dom: Dom, links: string): boolean {
  return dom.find(links) !== null || dom.says(document.body, 'threads.no-results') === 'yes';
}

function readPosts(dom: Dom, links: string): ThreadsPost[] {
  const idOf = (link: Element) => /\/@?([^/]+)\/post\/([\w-]+)/.exec(link.getAttribute('href') ?? '');
  const posts = new Map<string, ThreadsPost>();
  for (const link of dom.findAll(links) as HTMLAnchorElement[]) {
    const [, author, id] = idOf(link) ?? [];
    if (!id || posts.has(id)) continue;
    let text = '';
    let around = link.parentElement;
    for (let steps = 0; steps < 8 && around && !text; steps++) {
      // Larger elements contain other people's texts.
      if (dom.findAll(links, around).some((other) => (idOf(other)?.[2] ?? id) !== id)) break;
      const texts = dom.findAll('[dir="auto"]', around).map(dom.linesOf);
      text = texts.find((words) => words.length > 30) ?? '';
      around = around.parentElement;
    }
    posts.set(id, { id, url: link.href, author, text });
  }
  return [...posts.values()];
}
