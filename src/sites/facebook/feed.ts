// Posts in groups, searches and the home feed. The site keeps only the posts near the visible area in the
// page, so the list is read again after each scroll.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { RateLimitError } from '../../browser/browser.ts';
import { CUT_MARK, excerpt, textWeight } from '../../shared/shared.ts';
import { type Action, actOnPage, type Dom, unlessMistaken } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled, waitForElement } from '../settled.ts';
import { groupFeedUrl, homeUrl, isPerson, permalinkOf, reelsUrl, searchUrl } from './addresses.ts';
import { isLoginPage, open } from './navigation.ts';

export interface FacebookPost {
  /** The text, as far as the list shows it. */
  text: string;
  permalink: string;
  /** "someone" when the page does not show the author. */
  author: string;
  isReel?: boolean;
}

/** The raw content of one post in a list. */
export interface ShownPost {
  message: string;
  /** The other texts in the post that people wrote. */
  blocks: string[];
  links: { url: string; text: string }[];
}

const LOAD_MS = 45_000;
const FEED_MS = 12_000;
const ENOUGH_POSTS = 8;
const MAX_REELS = 12;
const REELS = 'a[href*="/reel/"]';

export interface ReadOptions {
  /** Whether the agent already knows the post. Known posts are not counted towards the wanted number. */
  isKnown?(post: FacebookPost): boolean;
}

interface Scrolling {
  steps: number;
  by: number;
  waitMs: number;
}
const THOROUGH: Scrolling = { steps: 8, by: 800, waitMs: 1700 };
const BRIEF: Scrolling = { steps: 6, by: 900, waitMs: 1600 };

/**
 * The newest posts of a group; none when the group cannot be read, for example because the user is not a
 * member. Like the functions below, it resolves to undefined when the site asks for a login.
 */
export async function readGroup(
  page: Page,
  group: string,
  options?: ReadOptions,
): Promise<FacebookPost[] | undefined> {
  try {
    await open(page, groupFeedUrl(group), { timeout: LOAD_MS, drawMs: 4000 });
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    return [];
  }
  if (isLoginPage(page)) return undefined;
  await waitForFeed(page);
  return readWhileScrolling(page, { ...THOROUGH, ...options });
}

export async function readSearch(
  page: Page,
  keyword: string,
  options?: ReadOptions,
): Promise<FacebookPost[] | undefined> {
  if (!(await show(page, searchUrl(keyword), 4000))) return undefined;
  await waitForFeed(page);
  return readWhileScrolling(page, { ...THOROUGH, ...options });
}

export async function readHomeFeed(page: Page, options?: ReadOptions): Promise<FacebookPost[] | undefined> {
  return (await show(page, homeUrl, 3500)) ? readWhileScrolling(page, { ...BRIEF, ...options }) : undefined;
}

/**
 * Reels hide their comments behind a button that only its name tells from others. So they are left out where the
 * site is not in English.
 */
export async function readReels(page: Page): Promise<FacebookPost[] | 'other-language' | undefined> {
  if (!(await show(page, reelsUrl, 3500))) return undefined;
  if (await readSettled(page, (dom) => dom.says('', 'facebook.comment') === 'unknown'))
    return 'other-language';
  await waitForElement(page, REELS).catch(() => false);
  for (let times = 0; times < 3; times++) await scroll(page, { by: 850, waitMs: 1300 });
  const links = await readSettled(page, readReelLinks, REELS).catch(unlessMistaken([]));
  const reels = new Map<string, FacebookPost>();
  for (const { url, text } of links) {
    const id = /\/reel\/(\d+)/.exec(url)?.[1];
    if (!id || reels.has(id)) continue;
    reels.set(id, {
      permalink: url.replace(/[?#].*$/, ''),
      author: 'someone',
      isReel: true,
      text: excerpt(text.trim(), 400),
    });
  }
  return [...reels.values()].slice(0, MAX_REELS);
}

/** Opens a page that every logged-in user can load. False when the site asks for a login instead. */
async function show(page: Page, url: string, drawMs: number): Promise<boolean> {
  try {
    await open(page, url, { timeout: LOAD_MS, drawMs });
    return !isLoginPage(page);
  } catch (error) {
    // A page that did not answer says nothing about the login.
    if (error instanceof RateLimitError || !isLoginPage(page)) throw error;
    return false;
  }
}

async function waitForFeed(page: Page): Promise<void> {
  const isThere = async () => {
    if (await readSettled(page, showsPosts).catch(unlessMistaken(false))) return true;
    await scroll(page, { by: 600, waitMs: 1500 });
    return false;
  };
  await waitFor(isThere, { ms: FEED_MS, everyMs: 0 });
}

async function readWhileScrolling(
  page: Page,
  { steps, isKnown = () => false, ...scrolling }: Scrolling & ReadOptions,
): Promise<FacebookPost[]> {
  const posts = new Map<string, FacebookPost>();
  const hasEnough = () => [...posts.values()].filter((post) => !isKnown(post)).length >= ENOUGH_POSTS;
  for (let step = 0; step < steps && !hasEnough(); step++) {
    const shown = await readSettled(page, readShownPosts).catch(unlessMistaken([]));
    for (const post of shown.flatMap((post) => parsePost(post) ?? [])) {
      if (!posts.has(post.permalink)) posts.set(post.permalink, post);
    }
    await scroll(page, scrolling);
  }
  return [...posts.values()];
}

async function scroll(page: Page, { by, waitMs }: Omit<Scrolling, 'steps'>): Promise<void> {
  await actOnPage(page, scrollDown, by).catch(() => {});
  await pause(waitMs);
}

const scrollDown: Action<[by: number], void> = {
  scrolls: true,
  run: (_dom, by) => scrollBy(0, by),
};

const SHORTEST_MESSAGE = 25;
const SHORTEST_TEXT = 40;
const LONGEST_TEXT = 600;

/** Extracts the post from its raw content; undefined when it has no text or cannot be commented on. */
export function parsePost({ message, blocks, links }: ShownPost): FacebookPost | undefined {
  const written = textWeight(message) < SHORTEST_MESSAGE ? longest(blocks.filter(isSentence)) : message;
  const text = excerpt(written.replace(/(…|\.{3})?\s*see more$/i, CUT_MARK).trim(), LONGEST_TEXT);
  const permalink = links.map(({ url }) => permalinkOf(url)).find((url) => url !== undefined);
  if (textWeight(text) < SHORTEST_TEXT || !permalink) return undefined;
  const author = links.find(({ url, text }) => isName(text) && isPerson(url))?.text;
  return { text, permalink, author: author ?? 'someone' };
}

const longest = (texts: string[]) =>
  texts.reduce((best, text) => (text.length > best.length ? text : best), '');
const isSentence = (text: string) =>
  text.length > SHORTEST_MESSAGE && /\s[\p{L}\p{N}_]{3,}\s/u.test(text) && !/^facebook/i.test(text);
const isName = (text: string) => text.length >= 2 && text.length <= 60 && !/^facebook$/i.test(text);

/**
 * Whether real posts are shown. While the site loads, it shows placeholder posts that contain only its own
 * name.
 */
function showsPosts(dom: Dom): boolean {
  return dom
    .findAll('[role="feed"] > *, [role="article"]')
    .some((element) => dom.textOf(element).replace(/^(Facebook\s*)+/, '').length > 60);
}

function readShownPosts(dom: Dom): ShownPost[] {
  const messages = '[data-ad-rendering-role="story_message"], [data-ad-comet-preview="message"]';
  /** Comments are `article` elements inside the one of their post. */
  const isInComment = (element: Element) =>
    element.closest('[role="article"]')?.parentElement?.closest('[role="article"]') != null;
  const inside = (selector: string, post: Element) =>
    dom.findAll(selector, post).filter((element) => !isInComment(element));
  const posts = [...dom.findAll('[role="feed"] > *'), ...dom.findAll('[role="article"]')];
  return [...new Set(posts)]
    .filter((post) => !isInComment(post))
    .slice(0, 40)
    .map((post) => ({
      message: dom.textOf(inside(messages, post)[0]),
      blocks: inside('div[dir="auto"]', post).map(dom.textOf),
      links: (inside('a[href]', post) as HTMLAnchorElement[]).map((link) => ({
        url: link.href,
        text: dom.linesOf(link).split('\n')[0].trim(),
      })),
    }));
}

function readReelLinks(dom: Dom, reels: string): { url: string; text: string }[] {
  return (dom.findAll(reels) as HTMLAnchorElement[]).map((link) => ({
    url: link.href,
    text: dom.textOf(link) || (link.textContent ?? '').replace(/\s+/g, ' ').trim(),
  }));
}
