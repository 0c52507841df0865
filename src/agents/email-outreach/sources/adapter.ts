// The interface of all sources, and helpers that several of them need.

import type { Page } from 'puppeteer-core';
import type { EmailSource, EmailSourceCursors } from '../../../shared/shared.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';

export interface DiscoveryAdapter {
  id: EmailSource;
  /** For the log. */
  label: string;
  /** The source uses the agents' shared page. The others get null in its place. */
  needsPage: boolean;
  /** Only candidates that the context accepted. Throws `RateLimitError` when the site asks for a rest. */
  discover(page: Page | null, context: DiscoveryContext): Promise<ProspectCandidate[]>;
}

/**
 * The next entry of a list, one in each run. Every entry gets its turn, even if the list changes in between.
 */
export function nextOf<T>({ state }: DiscoveryContext, cursor: keyof EmailSourceCursors, list: T[]): T {
  return list[state.perSourceOffsets[cursor]++ % list.length];
}

const MAX_KEYWORDS = 12;

export const keywordsOf = ({ config }: DiscoveryContext): string[] =>
  (config.icpProfile?.searchKeywords ?? []).slice(0, MAX_KEYWORDS);

/** Searches are repeated after six hours at the earliest. */
export const SEARCH_DAYS = 0.25;

/** Evidence has one line for each known fact. */
export const lines = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join('\n');
