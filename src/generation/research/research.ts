// Finds news about a topic, so that posts have something new to say.

import type { BrowserHandle } from '../../browser/browser.ts';
import type { CommonConfig, ResearchSource } from '../../shared/shared.ts';
import type { LlmCallConfig, LlmChat } from '../llm/llm.ts';
import { plainText } from '../prompts/prompts.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import { findInNews } from './news.ts';
import {
  isNone,
  queryPrompt,
  type ResearchWish,
  readResultsSummary,
  resultsPrompt,
  withoutQuotes,
} from './prompts.ts';
import type { WebSearch } from './web-search.ts';

export type { ResearchWish } from './prompts.ts';
export { isSafeQuery } from './safe-search.ts';
export { createWebSearch, type SearchResult, type WebSearch } from './web-search.ts';

export type ResearchConfig = LlmCallConfig & Partial<Pick<CommonConfig, 'newPage' | 'onStall'>>;

export interface WebResearch {
  /** A search query; null when the model has none. Never throws. */
  generateResearchQuery(wish: ResearchWish, config: ResearchConfig): Promise<string | null>;
  /**
   * A recent article. Without one, the result of a plain web search, which may have no address. Null when
   * nothing was found. Never throws.
   */
  fetchTrendingContext(
    browser: BrowserHandle,
    query: string,
    config: ResearchConfig,
    excludedUrls?: string[],
  ): Promise<ResearchSource | null>;
}

const LONGEST_QUERY = 100;
const MAX_RESULTS = 6;

export function createWebResearch({ chat, search }: { chat: LlmChat; search: WebSearch }): WebResearch {
  async function findOnTheWeb(query: string, config: ResearchConfig, excludedUrls: string[]) {
    const found = await search.search(query, MAX_RESULTS);
    const results = found.filter(
      ({ url, title, snippet }) => !excludedUrls.includes(url) && !hasSecurityThreat(`${title}\n${snippet}`),
    );
    if (results.length === 0) return null;
    return readResultsSummary(await chat(resultsPrompt(query, results), config), results);
  }

  return {
    async generateResearchQuery(wish, config) {
      const answer = await chat(queryPrompt(wish), config).catch(() => '');
      // "Here's a query: …"
      const query = withoutQuotes(plainText(answer).replace(/^[^\n:]*\b(?:query|search)\b[^\n:]*:\s*/i, ''));
      return isNone(query) || query.length > LONGEST_QUERY ? null : query;
    },
    async fetchTrendingContext(browser, query, config, excludedUrls = []) {
      const nothing = () => null;
      return (
        (await findInNews(chat, browser, query, config, excludedUrls).catch(nothing)) ??
        (await findOnTheWeb(query, config, excludedUrls).catch(nothing))
      );
    },
  };
}
