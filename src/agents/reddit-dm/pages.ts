// Counts the pages that a run may load. The limit applies to the last hours, not to the calendar day, since
// that is how Reddit counts.

import type { Outreach } from '../../outreach/outreach.ts';
import { HOUR, type Iso } from '../../shared/shared.ts';
import type { RedditDmWork } from './settings.ts';

const MAX_PAGES = 80;
const WINDOW_MS = 3 * HOUR;
/** With fewer pages left, a run is not worth starting. */
const MIN_PAGES = 3;

export interface Pages {
  left(): number;
  /** Counts a page that was loaded, or that failed to load. */
  take(): void;
}

export interface PageWindow {
  used: number;
  max: number;
  isSpent: boolean;
  /** When there will be enough pages for a whole run; null if there are enough now. */
  freeAt: Iso | null;
}

export function pageWindow(
  { pagesInWindow, pageBudgetFreeAt }: Pick<Outreach, 'pagesInWindow' | 'pageBudgetFreeAt'>,
  agents: string[],
  pagesPerRun: number,
): PageWindow {
  const used = pagesInWindow(agents, WINDOW_MS);
  return {
    used,
    max: MAX_PAGES,
    isSpent: MAX_PAGES - used < MIN_PAGES,
    freeAt: pageBudgetFreeAt(agents, WINDOW_MS, MAX_PAGES, pagesPerRun),
  };
}

export function openPages({ agentId, config, outreach }: RedditDmWork, max = config.maxPagesPerCycle): Pages {
  const { used } = pageWindow(outreach, config.accountAgents, max);
  let left = Math.min(max, MAX_PAGES - used);
  return {
    left: () => left,
    take() {
      left--;
      outreach.bumpDaily(agentId, { pages: 1 });
    },
  };
}

/** The same pages, except for `count` that are reserved for a later step. */
export const keepingBack = (pages: Pages, count: number): Pages => ({
  left: () => pages.left() - count,
  take: pages.take,
});
