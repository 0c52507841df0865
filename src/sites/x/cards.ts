// Posts as the site's lists show them.

import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { STATUS_PATH, siteUrl } from './addresses.ts';

/** A post in any list. */
export const postElement = 'article[data-testid="tweet"]';

/** One post on a page, found by the link around its time: the post that it answers may stand above it. */
export const elementOf = (id: string) => `${postElement}:has(a[href$="/status/${id}"] time)`;

export interface TweetCard {
  id: string;
  url: string;
  /** The author's handle as the site writes it; "unknown" when the card names nobody. */
  author: string;
  text: string;
  isAd: boolean;
  isRetweet: boolean;
  isOwn: boolean;
}

/** What one card shows. Whose post it is, and what follows from that, is decided elsewhere. */
export interface RawCard {
  /** The path of the post's address; null when the card has none. */
  path: string | null;
  /** When the post was written. Null as well when the path is that of another post on the card. */
  datetime: string | null;
  author: string | null;
  text: string;
  /** Everything on the card, line by line. */
  lines: string[];
  /** The site itself marks the card as an advertisement; people can be called "Ad". */
  isAd: boolean;
}

/** `timeline` leaves out advertisements, what others passed on, and the user's own posts. */
export async function readTweets(
  page: Page,
  {
    limit,
    ownHandle = '',
    timeline = false,
  }: { limit?: number; ownHandle?: string; timeline?: boolean } = {},
): Promise<TweetCard[]> {
  const cards = await readPage(page, readCards, postElement, STATUS_PATH, limit);
  const tweets = cards.flatMap((card) => tweetOf(card, ownHandle) ?? []);
  return timeline ? tweets.filter(({ isAd, isRetweet, isOwn }) => !isAd && !isRetweet && !isOwn) : tweets;
}

function tweetOf({ path, author, text, lines, isAd }: RawCard, ownHandle: string): TweetCard | undefined {
  const id = path && /\d+/.exec(path.slice(path.lastIndexOf('/status/')))?.[0];
  if (!id || !text) return undefined;
  const own = normHandle(ownHandle);
  const inPath = /^\/(\w+)\/status\//.exec(path)?.[1];
  // A card without an address of its own can hold that of the post which it quotes.
  if (author && inPath && inPath !== 'i' && normHandle(inPath) !== normHandle(author)) return undefined;
  return {
    id,
    url: new URL(path, siteUrl).href,
    author: author ?? inPath ?? 'unknown',
    text,
    isAd,
    isRetweet: /reposted|retweeted/i.test(lines.join('\n').slice(0, 80)),
    isOwn: own !== '' && normHandle(author) === own,
  };
}

/** The cards in the order of the page. */
export function readCards(dom: Dom, selector: string, statusPath: string, limit = Infinity): RawCard[] {
  const isStatus = new RegExp(statusPath);
  const pathOf = (link: Element | null) => {
    const path = (link?.getAttribute('href') ?? '').replace(/[?#].*/, '');
    return isStatus.test(path) ? path.replace(/\/$/, '') : null;
  };
  return dom
    .findAll(selector)
    .slice(0, limit)
    .map((card) => {
      // A video shows its length in an earlier `time`, and quoted posts have links of their own.
      const times = dom.findAll('time', card);
      const time = times.find((element) => pathOf(element.closest('a')) !== null);
      const links = dom.findAll('a[href*="/status/"]', card);
      const author = dom.find('[data-testid="User-Name"] a[href^="/"]', card)?.getAttribute('href');
      return {
        path: time ? pathOf(time.closest('a')) : (links.map(pathOf).find((path) => path !== null) ?? null),
        datetime: time?.getAttribute('datetime') ?? null,
        author: author?.split('/')[1] ?? null,
        text: dom.linesOf(dom.find('[data-testid="tweetText"]', card)),
        lines: dom.linesOf(card).split('\n'),
        isAd:
          dom.find('[data-testid="placementTracking"]', card) !== null ||
          dom
            .findAll('span, div', card)
            .some(
              (label) =>
                /^(Ad|Promoted)$/.test(dom.textOf(label)) && !label.closest('a, [data-testid="tweetText"]'),
            ),
      };
    });
}
