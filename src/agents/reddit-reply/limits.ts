// What holds the agent back before it opens a page.

import type { LogLevel, Ms, RedditReplyConfig } from '../../shared/shared.ts';
import type { State } from './state.ts';

const MINUTE = 60_000;
const BETWEEN_RUNS_MS = 30 * MINUTE;
/** After Reddit said that the account writes too much. */
export const RATE_LIMIT_REST_MS = 30 * MINUTE;

/** What the user has to set first. */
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

/** Why the agent does nothing now; undefined when it may work. Only the pause between runs can be forced. */
export function holdBack(
  { redditReplyCount: today, lastRedditCycleAt, rateLimitedUntil }: State,
  { commentLimitPerDay: limit, force }: Pick<RedditReplyConfig, 'commentLimitPerDay' | 'force'>,
): { msg: string; level: LogLevel } | undefined {
  if (today >= limit) return { msg: `Reddit daily limit reached (${today}/${limit}).`, level: 'info' };

  const pause = lastRedditCycleAt ? minutesTo(Date.parse(lastRedditCycleAt) + BETWEEN_RUNS_MS) : 0;
  if (pause > 0 && !force) return { msg: `Reddit cooldown: ${pause} min until next cycle.`, level: 'info' };

  const rest = rateLimitedUntil ? minutesTo(Date.parse(rateLimitedUntil)) : 0;
  return rest > 0
    ? { msg: `Reddit rate-limited cooldown: ${rest} min remaining.`, level: 'warn' }
    : undefined;
}

function minutesTo(time: Ms): number {
  return Math.ceil((time - Date.now()) / MINUTE);
}
