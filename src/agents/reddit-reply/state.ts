// What the agent did today and whom it met, in the file that its runs, drafts and the user share.

import { type Iso, type RedditReplyState, todayKey } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { stateFile, youngerThan } from '../common/common.ts';

const HOUR = 60 * 60_000;
/** Posts that got an answer, and those that the user turned down. */
export const REPLIED_KEPT_MS = 30 * 24 * HOUR;
/** Most reasons against a post pass: it was too new, or nobody had answered yet. */
const SKIPPED_KEPT_MS = 24 * HOUR;

export type State = Required<RedditReplyState>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const today = todayKey();
  const replied = stored.repliedThreadUrls ?? {};
  // Once it was a list without times.
  const times = Array.isArray(replied) ? Object.fromEntries(replied.map((url) => [url, today])) : replied;
  const communities = Object.entries(stored.perSubredditCount ?? {});
  return {
    ...stored,
    date: today,
    redditReplyCount: (stored.date === today && stored.redditReplyCount) || 0,
    lastActionAt: stored.lastActionAt ?? null,
    lastRedditCycleAt: stored.lastRedditCycleAt ?? null,
    lastRedditSearchKeywordIndex: stored.lastRedditSearchKeywordIndex ?? 0,
    lastRedditSubredditOffset: stored.lastRedditSubredditOffset ?? 0,
    joinedSubredditsDate: stored.joinedSubredditsDate ?? null,
    repliedThreadUrls: youngerThan(REPLIED_KEPT_MS, times),
    skippedPostUrls: youngerThan(SKIPPED_KEPT_MS, stored.skippedPostUrls),
    perSubredditCount: Object.fromEntries(communities.filter(([, written]) => written?.date === today)),
    rateLimitedUntil: stored.rateLimitedUntil ?? null,
    accountCheck: stored.accountCheck ?? null,
    log: stored.log ?? [],
    securityThreats: stored.securityThreats ?? [],
  };
}

/** The key of a post: its address without parameters. */
export function postKey(url = ''): string {
  return url.split('?')[0];
}

export function subredditKey({ subreddit, url = '' }: { subreddit?: string; url?: string }): string {
  return (reddit.subredditName(subreddit || reddit.subredditOf(url) || '') || '?').toLowerCase();
}

/** What the agent wrote in a community today. */
export function writtenIn(
  { perSubredditCount }: State,
  subreddit: string,
): { count: number; mentions: number } {
  return perSubredditCount[subreddit] ?? { count: 0, mentions: 0 };
}

/** A reply stands below the post; the day's counter is not touched. */
export function enterReply(
  state: State,
  reply: { url?: string; subreddit?: string; mentionsProduct: boolean },
  at: Iso,
): void {
  const subreddit = subredditKey(reply);
  const { count, mentions } = writtenIn(state, subreddit);
  const added = reply.mentionsProduct ? 1 : 0;
  state.perSubredditCount[subreddit] = { date: state.date, count: count + 1, mentions: mentions + added };
  enterPost(state, reply.url, at);
}

/** The post is not offered again. */
export function enterPost(state: State, url: string | undefined, at: Iso): void {
  if (url) state.repliedThreadUrls[postKey(url)] = at;
}

/** A reply is on its way. Gives what takes that back, and leaves alone what was entered at another time. */
export function enterAttempt(state: State, url: string, at: Iso): (state: State) => void {
  const key = postKey(url);
  const before = state.repliedThreadUrls[key];
  enterPost(state, url, at);
  return ({ repliedThreadUrls }) => {
    if (repliedThreadUrls[key] !== at) return;
    if (before) repliedThreadUrls[key] = before;
    else delete repliedThreadUrls[key];
  };
}

/** The post is of no use today. */
export function enterSkipped(state: State, url: string, at: Iso): void {
  state.skippedPostUrls[postKey(url)] = at;
}

/** The post talks to the model. */
export function enterThreat(state: State, url: string, at: Iso): void {
  state.securityThreats.push({ url, at });
  enterSkipped(state, url, at);
}
