// Reads the page of a post.

import type { Page } from 'puppeteer-core';
import { excerpt } from '../../shared/shared.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { waitForElement } from '../settled.ts';
import { isOnReddit, sameUser } from './addresses.ts';

const MARKS = ['nsfw', 'locked', 'archived', 'stickied'] as const;

const MAX_LINKS = 10;
const MAX_NOTICES = 5;

/** The post, for taking a screenshot of it. */
export const postElement = 'shreddit-post';

/** In characters. In a long post, the question is often at the end. */
const MAX_READ = 4000;

/** Why a post should not be answered. */
export type PostSkip = 'no-post' | 'own-post' | (typeof MARKS)[number];

export type PostInspection =
  | { skip: PostSkip }
  | {
      skip?: undefined;
      /** The author in lower case. */
      author: string;
      /** ISO time as Reddit writes it. */
      created?: string;
      title: string;
      /** The whole text below the title. */
      text: string;
      /** Title and text together, for the model. */
      body: string;
    };

/** Waits until the page shows its post. */
export const waitForPost = (page: Page): Promise<boolean> => waitForElement(page, postElement);

/** What the page says about its post. Throws when the page cannot be read. */
export async function inspectPost(page: Page, ownUsername: string): Promise<PostInspection> {
  const post = await readPage(page, readPost, MARKS);
  if (!post) return { skip: 'no-post' };
  if (sameUser(post.author, ownUsername)) return { skip: 'own-post' };
  const [skip] = post.marks;
  if (skip) return { skip };
  const { author, created, title, text } = post;
  return {
    author: author.toLowerCase(),
    created,
    title,
    text,
    body: excerpt(`${title}\n${text}`, MAX_READ),
  };
}

/** The links in a post, and what the subreddit's bot said about it. */
export interface PostLinkSignals {
  /** The links without parameters. */
  outboundUrls: string[];
  automodNotices: string[];
}

/** Throws when the page cannot be read. */
export async function scrapePostSignals(page: Page): Promise<PostLinkSignals> {
  const { links, notices } = await readPage(page, readSignals);
  const outside = links.filter((link) => /^https?:/.test(link) && !isOnReddit(link));
  const urls = outside.map((link) => {
    const { origin, pathname } = new URL(link);
    return `${origin}${pathname}`.replace(/\/$/, '');
  });
  return {
    outboundUrls: [...new Set(urls)].slice(0, MAX_LINKS),
    automodNotices: notices.filter((notice) => NOTICE.test(notice)).slice(0, MAX_NOTICES),
  };
}

const NOTICE = /\b(url|link|website|required format|must include)\b/i;

/** The rules of the subreddit, as shown at the side of the page; empty if it shows none. Never throws. */
export function scrapeSubredditRules(page: Page): Promise<string[]> {
  return readPage(page, readRules).catch(() => []);
}

function readPost(dom: Dom, marks: typeof MARKS) {
  const post = dom.find('shreddit-post');
  if (!post) return null;
  // Older posts use another layout for the text.
  const text = dom.find(
    '[data-test-id="post-content"] [data-click-id="text"], shreddit-post [slot="text-body"]',
  );
  return {
    author: post.getAttribute('author') ?? '',
    created: post.getAttribute('created-timestamp') ?? undefined,
    marks: marks.filter((mark) => post.hasAttribute(mark)),
    title: dom.linesOf(dom.find('h1')),
    text: dom.linesOf(text),
  };
}

function readSignals(dom: Dom): { links: string[]; notices: string[] } {
  const post = dom.find('shreddit-post') ?? document.body;
  const robot = dom
    .findAll('shreddit-comment')
    .filter((comment) => /^(A|a)uto(M|m)oderator$/.test(comment.getAttribute('author') ?? ''));
  return {
    links: dom.findAll('a[href]', post).map((link) => (link as HTMLAnchorElement).href),
    notices: robot.map((comment) => dom.textOf(comment.querySelector(':scope > [slot="comment"]'))),
  };
}

function readRules(dom: Dom): string[] {
  const heading = dom
    .findAll('h2, h3, h4, summary, [role="heading"]')
    .find((element) => /^(community |r\/\S+ )?rules/i.test(dom.textOf(element)));
  const parent = heading?.parentElement;
  let place = parent && (dom.enclosing('section, div, details, shreddit-async-loader', parent) ?? parent);
  for (let tries = 0; place && tries < 4; tries++) {
    const items = dom.findAll('li', place).map(dom.textOf);
    const rules = items.filter(({ length }) => length > 3 && length < 300);
    if (rules.length > 0) return rules;
    place = place.parentElement;
  }
  return [];
}
