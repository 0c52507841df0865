// Finds a recent news article and reads it in a hidden page.

import type { Page } from 'puppeteer-core';
import { type BrowserHandle, safeGoto, withCdpTimeout } from '../../browser/browser.ts';
import type { ResearchSource } from '../../shared/shared.ts';
import { type NewsItem, newsSearchUrl, readArticle, readNews, readPage } from '../../sites/sites.ts';
import type { LlmChat } from '../llm/llm.ts';
import { parsePick } from '../prompts/prompts.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import { articlePrompt, isNone, newsPrompt } from './prompts.ts';
import type { ResearchConfig } from './research.ts';

/**
 * Counted after unsuitable items have been dropped, so those do not use up places.
 */
const MAX_ITEMS = 6;
const LOAD_MS = 15_000;
const READ_MS = 5_000;
/** A shorter text is probably a cookie notice, a login page or an error. */
const MIN_ARTICLE = 400;
const MAX_ARTICLE = 8_000;

/**
 * Returns null when no item or article is good enough, but lets errors from loading, reading or
 * the model through. `fetchTrendingContext` turns both into a plain web search.
 */
export async function findInNews(
  chat: LlmChat,
  browser: BrowserHandle,
  query: string,
  config: ResearchConfig,
  excludedUrls: string[],
): Promise<ResearchSource | null> {
  const page = (await (config.newPage?.() ?? browser.newPage())) as Page;
  let item: NewsItem | undefined;
  let article = '';
  try {
    const items = await listNews(page, query, config);
    // Filtering comes before numbering: the model's pick is an index into `fresh`, not into
    // `items`.
    const fresh = items
      .filter(({ url, text }) => !excludedUrls.includes(url) && !hasSecurityThreat(text))
      .slice(0, MAX_ITEMS);
    if (fresh.length === 0) return null;
    // An index outside the list, such as -1, gives undefined here, and the next line then ends the
    // search.
    item = fresh[parsePick(await chat(newsPrompt(query, fresh), config), fresh.length).index];
    if (!item) return null;
    article = await read(page, item.url, readArticle, config);
  } finally {
    // Runs on every way out of the block, early returns included. A close that fails or hangs is
    // ignored, so it can neither replace the result nor hold it up for long.
    await withCdpTimeout(() => page.close(), READ_MS, 'close page').catch(() => {});
  }
  // The whole article is checked, before it is cut to `MAX_ARTICLE` for the prompt.
  if (article.length < MIN_ARTICLE || hasSecurityThreat(article)) return null;
  const summary = await chat(articlePrompt(query, item.title, article.slice(0, MAX_ARTICLE)), config);
  return isNone(summary) ? null : { summary, url: item.url, title: item.title, deep: true };
}

/** The news of the last day, or of the last week when there is none. */
async function listNews(page: Page, query: string, config: ResearchConfig): Promise<NewsItem[]> {
  const today = await read(page, newsSearchUrl(query, 'day'), readNews, config);
  return today.length ? today : read(page, newsSearchUrl(query, 'week'), readNews, config);
}

/**
 * Loading and reading have separate time limits. The type of the result follows from `reader`, so
 * the same steps serve for lists and articles.
 */
async function read<T>(
  page: Page,
  url: string,
  reader: Parameters<typeof readPage<[], T>>[1],
  { onStall }: ResearchConfig,
): Promise<T> {
  await safeGoto(page, url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS, onStall }, 'google-news');
  return withCdpTimeout(() => readPage(page, reader), READ_MS, 'read page', onStall);
}
