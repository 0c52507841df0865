// Reads the page of one post. The site has the same facts in several places, and not all of them are always
// there.

import type { Page } from 'puppeteer-core';
import type { Iso } from '../../shared/shared.ts';
import type { Dom } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { readSettled, waitForElement } from '../settled.ts';
import { personAt } from './addresses.ts';
import { compactNumber } from './counts.ts';
import { isLoginPage, open, undefinedIfUnreadable } from './navigation.ts';

export interface InstagramPost {
  caption: string;
  /** Empty when the page does not show the author. */
  author: string;
  postedAt: Iso | null;
  likes: number | null;
  comments: number | null;
}

/** The raw facts that the page contains about its post. */
export interface PostFacts {
  url: string;
  /** The links in the post itself. The first one leads to its author. */
  links: string[];
  description: string;
  title: string;
  /** Structured data for search engines, as JSON. */
  data: string[];
  /** Times that the page shows or contains, the most likely one first. */
  times: string[];
}

const POST_MS = 8000;

/** The post; undefined when it cannot be read, or when the site asks for a login. */
export function readPost(page: Page, url: string): Promise<InstagramPost | undefined> {
  return undefinedIfUnreadable(async () => {
    await open(page, url, 2000);
    if (isLoginPage(page)) return undefined;
    await waitForElement(page, 'meta[property="og:description"]');
    const read = async () => parsePost({ url, ...(await readSettled(page, readFacts)) });
    // The post appears later than its description. Until then, many pages contain no time.
    const isDrawn = async () => {
      const post = await read();
      return post.postedAt !== null && post;
    };
    return (await waitFor(isDrawn, { ms: POST_MS })) ?? (await read());
  });
}

const COUNT = String.raw`[\d.,]+\s?[KMB]?`;
const COUNTS = new RegExp(`(${COUNT})\\s+likes?,\\s*(${COUNT})\\s+comments?`, 'i');
const AUTHOR = new RegExp(`^(?:${COUNT}\\s+likes?,\\s*${COUNT}\\s+comments?\\s+-\\s+)?(\\S+)\\s+on\\s`, 'i');

export function parsePost({ url, links, description, title, data, times }: PostFacts): InstagramPost {
  const [, quoted] = /:\s*"(.*)$/s.exec(description) ?? [];
  const [, likes, comments] = COUNTS.exec(description) ?? [];
  const author =
    links.map(personAt).find(Boolean) ??
    AUTHOR.exec(description)?.[1] ??
    /\(@([\w.]+)\)\s+on Instagram/.exec(title)?.[1] ??
    /^(.+?)\s+on Instagram/.exec(title)?.[1] ??
    /instagram\.com\/(?!p\/|reel\/)([^/?#]+)\//.exec(url)?.[1] ??
    '';
  return {
    caption: (quoted?.replace(/"\.?\s*$/, '') ?? description).trim(),
    author,
    postedAt: firstOf([...data.map(timeIn), ...times], asTime) ?? null,
    likes: compactNumber(likes),
    comments: compactNumber(comments),
  };
}

const TIME_KEYS = ['uploadDate', 'datePublished', 'dateCreated', 'taken_at_timestamp', 'takenAtTimestamp'];

/** Finds the time in the structured data. The post is sometimes nested inside other objects. */
function timeIn(json: string): Iso | undefined {
  const search = (value: unknown): Iso | undefined => {
    if (typeof value !== 'object' || value === null) return undefined;
    const own = TIME_KEYS.map((key) => (value as Record<string, unknown>)[key]);
    return firstOf(own, asTime) ?? firstOf(Object.values(value), search);
  };
  try {
    return search(JSON.parse(json));
  } catch {
    return undefined;
  }
}

/** Reads a time that is given in seconds since 1970, or as a text. */
function asTime(value: unknown): Iso | undefined {
  const seconds = /^\d{10}$/.test(String(value)) ? Number(value) : Number.NaN;
  const time = seconds > 1e9 ? seconds * 1000 : typeof value === 'string' ? Date.parse(value) : Number.NaN;
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}

function firstOf<T, Result>(values: T[], read: (value: T) => Result | undefined): Result | undefined {
  for (const value of values) {
    const result = read(value);
    if (result !== undefined) return result;
  }
  return undefined;
}

function readFacts(dom: Dom): Omit<PostFacts, 'url'> {
  const content = (selector: string) => dom.find(selector)?.getAttribute('content') ?? '';
  // Comments have times as well. The earliest time is that of the post.
  const shown = dom
    .findAll('article time[datetime]')
    .map((time) => time.getAttribute('datetime') ?? '')
    .filter((time) => !Number.isNaN(Date.parse(time)))
    .sort((one, other) => Date.parse(one) - Date.parse(other));
  const stated = dom
    .findAll('time[datetime], meta[itemprop="datePublished"], meta[property="article:published_time"]')
    .map((element) => element.getAttribute('datetime') ?? element.getAttribute('content') ?? '');
  const scripts = dom.findAll('script').filter((script) => !script.hasAttribute('src'));
  const isData = (script: Element) => script.getAttribute('type') === 'application/ld+json';
  const named = scripts
    .filter((script) => !isData(script))
    .map(({ textContent }) => {
      const text = textContent ?? '';
      const date = /"(?:datePublished|uploadDate|date_created)"\s*:\s*"([^"]+)"/.exec(text);
      return (date ?? /"taken_at(?:_timestamp)?"\s*:\s*"?(\d{10})(?!\d)/.exec(text))?.[1] ?? '';
    });
  const links = dom.findAll('article a[href]') as HTMLAnchorElement[];
  return {
    links: links.slice(0, 30).map(({ pathname }) => pathname),
    description: content('meta[property="og:description"]'),
    title: content('meta[property="og:title"]'),
    data: scripts.filter(isData).map(({ textContent }) => textContent ?? ''),
    times: [...shown.slice(0, 1), ...stated, ...named].filter(Boolean),
  };
}
