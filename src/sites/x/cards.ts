// Posts as the site's lists show them.

import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { STATUS_PATH, siteUrl } from './addresses.ts';

/** A post in any list. */
export const postElement = 'article[data-testid="tweet"]';
/** What its author wrote in a post, and in older conversations each message. */
export const postText = '[data-testid="tweetText"]';

/**
 * A certain post on a page. It is found by the link around its time, since the page may show another post
 * above it.
 */
export const elementOf = (id: string) => `${postElement}:has(a[href$="/status/${id}"] time)`;

export interface TweetCard {
  id: string;
  url: string;
  /** The author's handle as the site writes it; "unknown" when none is shown. */
  author: string;
  text: string;
  isAd: boolean;
  isRetweet: boolean;
  isOwn: boolean;
}

/** The raw content of a post in a list. It is interpreted elsewhere. */
export interface RawCard {
  /** The path of the post's address; null when there is none. */
  path: string | null;
  /** When the post was written. Also null when `path` belongs to a quoted post. */
  datetime: string | null;
  author: string | null;
  text: string;
  /** The site has marked this as an advertisement. People can also be called "Ad". */
  isAd: boolean;
  /** The handles of the people whom it answers, if the site names them. */
  answered: string[];
  /** Why the list shows it: somebody reposted it, or it is pinned. */
  reason: 'repost' | 'other' | null;
}

/** `timeline` leaves out advertisements, reposts, and the user's own posts. */
export async function readTweets(
  page: Page,
  {
    limit,
    ownHandle = '',
    timeline = false,
  }: { limit?: number; ownHandle?: string; timeline?: boolean } = {},
): Promise<TweetCard[]> {
  const cards = await readPage(page, readCards, postElement, postText, STATUS_PATH, limit);
  const tweets = cards.flatMap((card) => tweetOf(card, ownHandle) ?? []);
  return timeline ? tweets.filter(({ isAd, isRetweet, isOwn }) => !isAd && !isRetweet && !isOwn) : tweets;
}

function tweetOf({ path, author, text, isAd, reason }: RawCard, ownHandle: string): TweetCard | undefined {
  const id = path && /\d+/.exec(path.slice(path.lastIndexOf('/status/')))?.[0];
  if (!id || !text) return undefined;
  const own = normHandle(ownHandle);
  const inPath = /^\/(\w+)\/status\//.exec(path)?.[1];
  // If the post has no address, this can be the address of the post that it quotes.
  if (author && inPath && inPath !== 'i' && normHandle(inPath) !== normHandle(author)) return undefined;
  return {
    id,
    url: new URL(path, siteUrl).href,
    author: author ?? inPath ?? 'unknown',
    text,
    isAd,
    isRetweet: reason === 'repost',
    isOwn: own !== '' && normHandle(author) === own,
  };
}

/** The posts in the order of the page. */
export function readCards(
  dom: Dom,
  selector: string,
  postText: string,
  statusPath: string,
  limit = Infinity,
): RawCard[] {
  const byPeople = `[data-testid="User-Name"], ${postText}`;
  const isStatus = new RegExp(statusPath);
  const pathOf = (link: Element | null) => {
    const path = (link?.getAttribute('href') ?? '').replace(/[?#].*/, '');
    return isStatus.test(path) ? path.replace(/\/$/, '') : null;
  };
  return dom
    .findAll(selector)
    .slice(0, limit)
    .map((card) => {
      // Videos show their length in a `time` element that comes first, and quoted posts have their own links.
      const times = dom.findAll('time', card);
      const time = times.find((element) => pathOf(element.closest('a')) !== null);
      const links = dom.findAll('a[href*="/status/"]', card);
      const author = dom.find('[data-testid="User-Name"] a[href^="/"]', card)?.getAttribute('href');
      const named = dom.findAll('a[href^="/"]', card).filter((link) => !link.closest(byPeople));
      const context = dom.find('[data-testid="socialContext"]', card);
      /** What the site says about the post. */
      const around = dom.allText(card, byPeople);
      // Whoever reposted it is linked there.
      const isRepost =
        (context && (context.closest('a') ?? dom.find('a', context)) !== null) ||
        dom.says(around.slice(0, 80), 'x.reposted') === 'yes';
      const isOther = context !== null || dom.says(around, 'x.pinned') === 'yes';
      const isAnswer = dom.says(around, 'x.replying-to') === 'yes';
      const [firstNames = ''] = /(?:@\w+[\s,]*(?:\p{L}+\s+(?=@))?)+/u.exec(around) ?? [];
      return {
        path: time ? pathOf(time.closest('a')) : (links.map(pathOf).find((path) => path !== null) ?? null),
        datetime: time?.getAttribute('datetime') ?? null,
        author: author?.split('/')[1] ?? null,
        text: dom.linesOf(dom.find(postText, card)),
        isAd:
          dom.find('[data-testid="placementTracking"]', card) !== null ||
          dom
            .findAll('span, div', card)
            .some(
              (label) => dom.says(dom.textOf(label), 'x.ad') === 'yes' && !label.closest(`a, ${postText}`),
            ),
        answered: (isAnswer ? (firstNames.match(/@\w+/g) ?? []) : named.map(dom.textOf)).flatMap(
          (name) => /^@(\w+)$/.exec(name)?.[1] ?? [],
        ),
        reason: isRepost ? 'repost' : isOther ? 'other' : null,
      };
    });
}
