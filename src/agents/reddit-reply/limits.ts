// Reasons to wait that are known before a page is opened.

import { MINUTE, type RedditReplyConfig } from '../../shared/shared.ts';
import { leftOf, recordSiteLimit, say } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { loadState } from './state.ts';

const BETWEEN_RUNS_MS = 30 * MINUTE;

/** The setting that the user has to fill in first; undefined when none is missing. */
export function settingsFault({
  keywords,
  subreddits,
  useGlobalSearch,
}: Pick<RedditReplyConfig, 'keywords' | 'subreddits' | 'useGlobalSearch'>): string | undefined {
  if (keywords.length === 0) {
    return 'Reddit agent has no keywords. Open the agent and click "Edit with AI" — try: "add keywords: …" with 5-10 terms about what you want to engage on.';
  }
  return subreddits.length === 0 && !useGlobalSearch
    ? 'Reddit agent has no subreddits to watch and global Reddit search is off. Open the agent and click "Edit with AI" — try: "watch r/SaaS, r/Entrepreneur, r/startups".'
    : undefined;
}

/** How long the agent waits after the last run, as a line for the user; undefined when it may begin. */
export function cooldown({ stateFile, config }: RedditWork): string | undefined {
  const pause = Math.ceil(leftOf(BETWEEN_RUNS_MS, loadState(stateFile).lastRedditCycleAt) / MINUTE);
  return pause > 0 && !config.force ? `Reddit cooldown: ${pause} min until next cycle.` : undefined;
}

/** Begins a rest that also applies to runs started by the user. */
export function takeRest(work: Pick<RedditWork, 'book' | 'ownAccount' | 'emit'>): void {
  const until = new Date(recordSiteLimit(work, 'reddit')).toISOString();
  say(work, `Reddit rate-limit detected. Pausing until ${until}.`, 'warn');
}
