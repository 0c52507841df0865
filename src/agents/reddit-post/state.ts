// The agent's state: what it knows of its communities, which posts it watches, and what the user must still
// be told about them.

import {
  DAY,
  HOUR,
  type Ms,
  type PublishedRedditPost,
  type RedditPostConfig,
  type RedditPostState,
  todayKey,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { oldestKept, stateFile } from '../common/common.ts';

const POSTS_KEPT_MS = 30 * DAY;
const FIRST_CHECK_MS = 2 * HOUR;

type Optional = 'lastActionAt' | 'lastGenericPostAt';
export type State = Required<Omit<RedditPostState, Optional>> & Pick<RedditPostState, Optional>;

export const { loadState, saveState, changeState } = stateFile<State>(asOfToday);

function asOfToday(stored: Partial<State>): State {
  const today = todayKey();
  const posts = Array.isArray(stored.publishedPosts) ? stored.publishedPosts : [];
  const publishedPosts = posts.filter(({ publishedAt }) => publishedAt >= oldestKept(POSTS_KEPT_MS));
  const isKept = (wanted: string) => publishedPosts.some(({ url }) => url === wanted);
  const waiting = Object.entries(stored.awaitingReply ?? {});
  const handOffs = Object.entries(stored.handOffs ?? {});
  return {
    ...stored,
    date: today,
    redditPostCount: (stored.date === today && stored.redditPostCount) || 0,
    research: stored.research ?? {},
    inspirationResearch: stored.inspirationResearch ?? {},
    lastPublishedBySubreddit: stored.lastPublishedBySubreddit ?? {},
    seenCommentIds: stored.seenCommentIds ?? {},
    awaitingReply: Object.fromEntries(waiting.filter(([, url]) => isKept(url))),
    handOffs: Object.fromEntries(handOffs.filter(([url]) => isKept(url))),
    untoldRemovals: stored.untoldRemovals ?? [],
    publishedPosts,
    log: stored.log ?? [],
  };
}

/** The key under which a community is stored in the state. */
export const placeKey = (subreddit = '') => reddit.subredditName(subreddit).toLowerCase();

/** Communities that may get a post now: those that had none lately, and have no draft waiting. */
export function eligibleSubreddits(
  { subreddits, redditPostCooldownDays }: Pick<RedditPostConfig, 'subreddits' | 'redditPostCooldownDays'>,
  { lastPublishedBySubreddit }: Pick<State, 'lastPublishedBySubreddit'>,
  reserved: string[] = [],
  now: Ms = Date.now(),
): string[] {
  const taken = new Set(reserved.map(placeKey));
  const rest = (redditPostCooldownDays || 7) * DAY;
  // One community can be written in several ways.
  const places = new Map(subreddits.map((name) => [placeKey(name), reddit.subredditName(name)]));
  const isFree = ([key]: [string, string]) => {
    const last = lastPublishedBySubreddit[key];
    return key !== '' && !taken.has(key) && !(last && now - last < rest);
  };
  return [...places].filter(isFree).map(([, name]) => name);
}

/** Records a published post, which is watched from now on. */
export function recordPublished(
  state: State,
  post: Pick<PublishedRedditPost, 'url' | 'subreddit' | 'title' | 'body' | 'linkedRedditDmAgentId'>,
  now: Ms = Date.now(),
): void {
  if (!post.url) return;
  const known = state.publishedPosts.find(({ url }) => url === post.url);
  if (known) {
    known.linkedRedditDmAgentId ||= post.linkedRedditDmAgentId;
    return;
  }
  state.publishedPosts.push({
    ...post,
    publishedAt: now,
    nurtureStatus: 'active',
    nurtureIntervalHrs: 2,
    consecutiveEmptyChecks: 0,
    nextNurtureCheckAt: now + FIRST_CHECK_MS,
  });
}
