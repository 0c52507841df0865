// Posts in the site's search results. Rows that are out of view are removed from the page, so the list is
// read piece by piece.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { linkedinProfileUrl } from '../../shared/shared.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { contentSearchUrl, POST_URN, postIdFromUrl, postUrl } from './addresses.ts';
import { navigate } from './navigation.ts';

const MAX_PASSES = 6;
const WANTED_POSTS = 20;
const STEP = 900;

export interface LinkedInSearchPost {
  text: string;
  /** The author's name as the site shows it. */
  author: string;
  /** The name in the address of the author's profile; empty when the row shows no author. */
  authorSlug: string;
  profileUrl: string | null;
  /** Empty when the row does not contain the id. */
  postId: string;
  /** Identifies the post when it has no id. */
  contentKey: string;
  /** Null when the row contains no address. `resolvePermalink` may find it. */
  url: string | null;
  comments: number;
}

/** The raw content of a row, which is interpreted elsewhere. */
export interface ResultRow {
  text: string;
  author: string;
  slug: string;
  urn: string | null;
  comments: number;
}

/** Finds the latest posts first. `onProgress` is called with their number whenever it increases. */
export async function searchPosts(
  page: Page,
  keywords: string,
  onProgress: (count: number, pass: number) => void = () => {},
): Promise<LinkedInSearchPost[]> {
  await navigate(page, contentSearchUrl(keywords), { settleMs: 4000 });
  const found = new Map<string, LinkedInSearchPost>();
  for (let pass = 1; pass <= MAX_PASSES && found.size < WANTED_POSTS; pass++) {
    const before = found.size;
    for (const row of await readPage(page, readResults, POST_URN, POST_ROWS, POST_TEXTS)) {
      const post = postOf(row);
      if (!found.has(post.contentKey)) found.set(post.contentKey, post);
    }
    if (found.size > before) onProgress(found.size, pass);
    await actOnPage(page, scrollDown, STEP);
    await actOnPage(page, loadMore);
    await pause(1500);
  }
  return [...found.values()];
}

export function postOf({ text, author, slug, urn, comments }: ResultRow): LinkedInSearchPost {
  const postId = urn ? postIdFromUrl(urn) : '';
  return {
    text,
    postId,
    comments,
    authorSlug: slug,
    author: author.replace(/•.*/s, '').trim() || slug || 'unknown',
    profileUrl: slug ? linkedinProfileUrl(decoded(slug)) : null,
    contentKey: postId ? `act:${postId}` : `c:${slug}:${text.slice(0, 80)}`.toLowerCase(),
    url: urn ? postUrl(urn) : null,
  };
}

function decoded(slug: string): string {
  try {
    return decodeURIComponent(slug);
  } catch {
    return slug;
  }
}

export const scrollDown: Action<[by: number], void> = {
  scrolls: true,
  run: (_dom, by) => scrollBy(0, by),
};

/** Clicks the button that loads more rows. Only some lists have one. */
const loadMore: Action<[], void> = {
  run(dom) {
    const buttons = dom.findAll('button, [role="button"]');
    buttons.find((button) => dom.says(button, 'linkedin.load-more') === 'yes')?.click();
  },
};

/** The rows of a post search, in both layouts of the site. */
export const POST_ROWS =
  '[data-testid="lazy-column"] > *, main [role="listitem"], [data-urn], li.reusable-search__result-container';
export const POST_TEXTS =
  '[data-testid="expandable-text-box"], .update-components-text, .feed-shared-update-v2__description, [data-test-id="main-feed-activity-card__commentary"]';

/** The rows that contain a post, in the order of the page. */
function readResults(dom: Dom, postUrn: string, rows: string, texts: string): ResultRow[] {
  const found = dom.findAll(rows);
  const outermost = found.filter((row) => !row.parentElement?.closest(rows));
  const names = ['data-chameleon-result-urn', 'data-urn', 'data-activity-urn', 'data-entity-urn', 'data-id'];
  const urnIn = (text: string | null | undefined) => new RegExp(postUrn).exec(text ?? '')?.[0];
  const linked = (link: Element) => {
    try {
      return urnIn(decodeURIComponent(link.getAttribute('href') ?? ''));
    } catch {
      return undefined;
    }
  };
  return outermost.flatMap((row) => {
    const text = dom.textOf(dom.find(texts, row));
    if (!text) return [];
    const marked = [row, ...dom.findAll(names.map((name) => `[${name}]`).join(', '), row)];
    const [urn = null] = [
      ...marked.flatMap((element) => names.flatMap((name) => urnIn(element.getAttribute(name)) ?? [])),
      ...dom.findAll('a[href]', row).flatMap((link) => linked(link) ?? []),
    ];
    const people = dom.findAll('a[href*="/in/"]', row);
    // The first link can be a picture without a name.
    const person = people.find((link) => dom.textOf(link)) ?? people[0];
    const slug = /\/in\/([^/?#]+)/.exec(person?.getAttribute('href') ?? '')?.[1] ?? '';
    const longest = '1,000,000 comments'.length;
    const counter = dom
      .findAll('*', row)
      .filter((part) => (part.textContent ?? '').trim().length <= longest)
      .find((part) => dom.says(part, 'linkedin.number-of-comments') === 'yes');
    const comments = Number(dom.textOf(counter).replace(/\D/g, ''));
    return [{ text, author: dom.textOf(person), slug, urn, comments }];
  });
}
