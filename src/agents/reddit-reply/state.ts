// What the agent did today and whom it has answered, in the file that its runs, drafts and the user share.

import { type CommunityRules, HOUR, type Iso, type RedditReplyState, todayKey } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { stateFile, youngerThan } from '../common/common.ts';

/** How long posts are remembered that got an answer, or that the user turned down. */
export const REPLIED_KEPT_MS = 30 * 24 * HOUR;
/**
 * How long skipped posts are remembered. Most reasons disappear: the post was too new, or had no comments
 * yet.
 */
const SKIPPED_KEPT_MS = 24 * HOUR;

/** Rules change. If they could not be read, the next run tries again. */
const RULES_KEPT_MS = 7 * 24 * HOUR;
const UNREAD_RULES_KEPT_MS = HOUR;

const isFresh = ([, { at, ai }]: [string, CommunityRules]) =>
  Date.now() - Date.parse(at) < (ai === undefined ? UNREAD_RULES_KEPT_MS : RULES_KEPT_MS);

export type State = Required<RedditReplyState>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const today = todayKey();
  const replied = stored.repliedThreadUrls ?? {};
  // Older versions stored a list without times.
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
    communities: Object.fromEntries(Object.entries(stored.communities ?? {}).filter(isFresh)),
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

/** How many replies the agent wrote in a community today, and how many named the product. */
export function writtenIn(
  { perSubredditCount }: State,
  subreddit: string,
): { count: number; mentions: number } {
  return perSubredditCount[subreddit] ?? { count: 0, mentions: 0 };
}

export interface Reply {
  url?: string;
  /** The key of the community. */
  subreddit: string;
  mentionsProduct: boolean;
}

/** Records a reply that is being sent. The daily counter is stored elsewhere. */
export function recordReply(state: State, reply: Reply, at: Iso): void {
  count(state, reply, 1);
  recordPost(state, reply.url, at);
}

export const undoReply = (state: State, reply: Reply): void => count(state, reply, -1);

function count(state: State, { subreddit, mentionsProduct }: Reply, change: 1 | -1): void {
  const { count, mentions } = writtenIn(state, subreddit);
  state.perSubredditCount[subreddit] = {
    date: state.date,
    count: Math.max(0, count + change),
    mentions: Math.max(0, mentions + (mentionsProduct ? change : 0)),
  };
}

/** Records a post, so that it is not offered again. */
export function recordPost(state: State, url: string | undefined, at: Iso): void {
  if (url) state.repliedThreadUrls[postKey(url)] = at;
}

export function forgetPost(state: State, url: string | undefined): void {
  delete state.repliedThreadUrls[postKey(url)];
}

/** Skips a post for a day. */
export function recordSkipped(state: State, url: string, at: Iso): void {
  state.skippedPostUrls[postKey(url)] = at;
}

/** Records a post that contains instructions for the model. */
export function recordThreat(state: State, url: string, at: Iso): void {
  state.securityThreats.push({ url, at });
  recordSkipped(state, url, at);
}
