// What holds the agent back before it opens a page.

import { type LogLevel, MINUTE, type RedditReplyConfig } from '../../shared/shared.ts';
import { accountRestsUntil, leftOf, say } from '../common/common.ts';
import type { RedditWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

const BETWEEN_RUNS_MS = 30 * MINUTE;
/** After Reddit said that the account reads or writes too much. */
const RATE_LIMIT_REST_MS = 30 * MINUTE;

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
export function holdBack(work: RedditWork): { msg: string; level: LogLevel } | undefined {
  const pause = Math.ceil(leftOf(BETWEEN_RUNS_MS, loadState(work.stateFile).lastRedditCycleAt) / MINUTE);
  if (pause > 0 && !work.config.force)
    return { msg: `Reddit cooldown: ${pause} min until next cycle.`, level: 'info' };

  const rest = siteRest(work);
  return rest ? { msg: rest, level: 'warn' } : undefined;
}

/** Why nobody looks at the site now, whatever for. It may have told another agent of the account. */
export function siteRest(work: RedditWork): string | undefined {
  const until = accountRestsUntil(work.store, work.agentId, loadState(work.stateFile));
  const left = Math.ceil((until - Date.now()) / MINUTE);
  return left > 0 ? `Reddit rate-limited cooldown: ${left} min remaining.` : undefined;
}

/** Also from runs that the user starts. */
export function takeRest(work: Pick<RedditWork, 'stateFile' | 'ownAccount' | 'emit'>): void {
  const until = new Date(Date.now() + RATE_LIMIT_REST_MS).toISOString();
  changeState(work.stateFile, (state) => {
    state.rateLimitedUntil = until;
    state.restingAccount = work.ownAccount;
  });
  say(work, `Reddit rate-limit detected. Pausing until ${until}.`, 'warn');
}
