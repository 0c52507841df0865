// Posts of other people: the user's home timeline and searches.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Action, actOnPage, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { waitForElement } from '../settled.ts';
import { homeUrl } from './addresses.ts';
import { postElement, readTweets, type TweetCard } from './cards.ts';
import { navigate } from './navigation.ts';
import { hasNoResults } from './site-words.ts';

const MAX_POSTS = 15;

/** At most 15 posts from the home timeline, which is scrolled several times. */
export async function readHomeTimeline(page: Page, ownHandle: string, scrolls = 3): Promise<TweetCard[]> {
  await navigate(page, homeUrl);
  await pause(3500 + Math.random() * 2500);
  await waitForElement(page, postElement);
  const found = new Map<string, TweetCard>();
  for (let round = 0; round < scrolls; round++) {
    for (const tweet of await readTweets(page, { ownHandle, timeline: true })) {
      if (!found.has(tweet.id)) found.set(tweet.id, tweet);
    }
    if (found.size >= MAX_POSTS) break;
    await actOnPage(page, scrollDown, 1.4 + Math.random() * 1.2);
    await pause(1200 + Math.random() * 2400);
  }
  return [...found.values()].slice(0, MAX_POSTS);
}

/** The first posts of a search; may be empty. */
export async function readSearch(page: Page, url: string, limit: number): Promise<TweetCard[]> {
  await navigate(page, url);
  await waitForTweets(page);
  return (await readTweets(page, { limit })).filter(({ isAd }) => !isAd);
}

/** Waits for posts. Also resolves when there are none, or none appear in time. */
async function waitForTweets(page: Page, ms = 15_000): Promise<void> {
  const hasPosts = () => readPage(page, (dom, selector) => dom.find(selector) !== null, postElement);
  await waitFor(async () => (await hasPosts()) || hasNoResults(page), { ms });
  await pause(1500);
}

const scrollDown: Action<[screens: number], void> = {
  scrolls: true,
  run: (_dom, screens) => scrollBy(0, screens * innerHeight),
};
