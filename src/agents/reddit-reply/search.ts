// Searches for posts, continuing where the last search ended.

import type { reddit } from '../../sites/sites.ts';
import { collectCandidates } from './discovery.ts';
import type { RedditWork } from './settings.ts';
import { changeState, loadState, recordThreat, type State } from './state.ts';

/** The communities that take no texts of an AI, in lower case. */
export const forbidden = ({ communities }: State): string[] =>
  Object.keys(communities).filter((place) => communities[place].ai);

/** The next search begins with other keywords and communities, whatever this one finds. */
export async function findPosts(
  work: RedditWork,
  wanted: number,
  isAnswered: (post: reddit.ListingRow) => boolean,
): Promise<reddit.ListingRow[]> {
  const { config, stateFile } = work;
  const { keywords, subreddits, repliesPerSubredditPerDay, excludeIds = [] } = config;
  // A snapshot from before the search. It decides what is left out and where the search begins.
  const state = loadState(stateFile);
  // `excluded` removes single posts: answered, skipped, or named in the settings. `closed` removes
  // whole communities: with a limit of 2 per day, one with 2 replies today is closed and one with
  // 1 is still open.
  const { candidates, threats, keywordsTried } = await collectCandidates(work, {
    wanted,
    isAnswered,
    excluded: new Set([
      ...Object.keys(state.repliedThreadUrls),
      ...Object.keys(state.skippedPostUrls),
      ...excludeIds,
    ]),
    closed: new Set([
      ...Object.entries(state.perSubredditCount)
        .filter(([, { count }]) => count >= repliesPerSubredditPerDay)
        .map(([subreddit]) => subreddit),
      ...forbidden(state),
    ]),
    keywordIndex: state.lastRedditSearchKeywordIndex,
    subredditOffset: state.lastRedditSubredditOffset,
  });
  // Runs even if nothing was found. The parameter hides the snapshot above, so the positions
  // advance from the state that is handed in here.
  changeState(stateFile, (state) => {
    const { lastRedditSearchKeywordIndex: keyword, lastRedditSubredditOffset: subreddit } = state;
    if (keywords.length > 0) {
      // Moves on by the number of keywords tried, and by at least one. With 5 keywords, position 3
      // and 4 tried, the next is (3 + 4) % 5 = 2. If all 5 were tried, 5 % 5 is 0, and without the
      // minimum the next search would begin at the same keyword.
      state.lastRedditSearchKeywordIndex =
        (keyword + Math.max(1, keywordsTried % keywords.length)) % keywords.length;
    }
    // Moves by one community per search and wraps round: with 3 communities, 2 becomes 0. The
    // check matters because a remainder by 0 is NaN, which would then be stored as the position.
    if (subreddits.length > 0) state.lastRedditSubredditOffset = (subreddit + 1) % subreddits.length;
    // recordThreat also marks the post as skipped, so it is in `excluded` the next time.
    for (const url of threats) recordThreat(state, url, new Date().toISOString());
  });
  return candidates;
}
