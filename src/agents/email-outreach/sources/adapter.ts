// What every source is, and what several of them need.

import type { Page } from 'puppeteer-core';
import type { EmailSource, EmailSourceCursors } from '../../../shared/shared.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';

export interface DiscoveryAdapter {
  id: EmailSource;
  /** For the log. */
  label: string;
  /** The source drives the agents' shared page; the others get null in its place. */
  needsPage: boolean;
  /** Only candidates that the context accepted. Throws `RateLimitError` when the site asks for a rest. */
  discover(page: Page | null, context: DiscoveryContext): Promise<ProspectCandidate[]>;
}

/** The next entry of a list, one a run. All have their turn, also when the list changes in between. */
export function nextOf<T>({ state }: DiscoveryContext, cursor: keyof EmailSourceCursors, list: T[]): T {
  return list[state.perSourceOffsets[cursor]++ % list.length];
}

const MOST_KEYWORDS = 12;

export const keywordsOf = ({ config }: DiscoveryContext): string[] =>
  (config.icpProfile?.searchKeywords ?? []).slice(0, MOST_KEYWORDS);

/** Searches are asked for again after six hours. */
export const SEARCH_DAYS = 0.25;

/** Evidence is a line for each thing known. */
export const lines = (...parts: (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join('\n');
