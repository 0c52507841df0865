// Searches the listings for posts. The site may object to every page that is loaded, so a search loads few,
// and opens no post that its listing already rules out.

import { reddit } from '../../sites/sites.ts';
import { isRedditWaiting, readScrollingList, say, searchVariants } from '../common/common.ts';
import { createPostFilter, isOnTopic, type PostFilter } from './candidates.ts';
import type { RedditWork } from './settings.ts';

const MAX_PAGES = 18;
/** The home feed counts as two pages: it loads more posts by scrolling. */
const HOME_FEED_PAGES = 2;

export interface SearchPlan {
  /** The search ends with this many posts, once a keyword was searched. */
  wanted: number;
  /** Addresses of posts that must not be found again. */
  excluded: ReadonlySet<string>;
  /** True when the account has written below the post. */
  isAnswered(post: reddit.ListingRow): boolean;
  /** Communities to leave alone today, in lower case. */
  closed: ReadonlySet<string>;
  /** Where the search begins in the lists of keywords and communities. */
  keywordIndex: number;
  subredditOffset: number;
}

interface Search {
  work: RedditWork;
  wanted: number;
  postFilter: PostFilter;
  pages: number;
  rowsRead: number;
  hasSearched: boolean;
  isWaiting: boolean;
}

/** Unreadable pages count as empty, unless the site shows that it wants the account to read less. */
export async function collectCandidates(
  work: RedditWork,
  { wanted, excluded, isAnswered, closed, keywordIndex, subredditOffset }: SearchPlan,
): Promise<{ candidates: reddit.ListingRow[]; threats: string[]; keywordsTried: number }> {
  const { keywords, subreddits, useGlobalSearch } = work.config;
  const postFilter = createPostFilter(work.config, {
    excluded,
    isAnswered,
    ownUsername: work.persona.redditUsername,
  });
  const search: Search = {
    work,
    wanted,
    postFilter,
    pages: 0,
    rowsRead: 0,
    hasSearched: false,
    isWaiting: false,
  };
  const open = subreddits.filter((name) => !closed.has(name.toLowerCase()));
  const places = rotated(open, subredditOffset);

  say(work, announce(keywords));
  if (useGlobalSearch) await readHomeFeed(search);
  else say(work, 'Global search is off. Staying inside your configured subreddits.');

  const isDone = () => !mayLoad(search) || (search.hasSearched && hasEnough(search));
  let keywordsTried = 0;
  while (keywordsTried < keywords.length && !isDone()) {
    const keyword = keywords[(keywordIndex + keywordsTried) % keywords.length];
    keywordsTried++;
    if (hasEnough(search)) {
      say(work, 'Home feed already filled the pool, but searching your keywords anyway.');
    }
    if (useGlobalSearch) await searchKeyword(search, keyword);
    for (const place of places) if (!isDone()) await searchKeyword(search, keyword, place);
  }
  for (const place of places) {
    if (mayLoad(search) && !hasEnough(search)) await readNewest(search, place);
  }
  sumUp(search);
  return { candidates: postFilter.passed, threats: postFilter.threats, keywordsTried };
}

const hasEnough = ({ postFilter, wanted }: Search) => postFilter.passed.length >= wanted;
const mayLoad = ({ pages, isWaiting, work }: Search) =>
  pages < MAX_PAGES && !isWaiting && !work.config.shouldStop?.();

async function readHomeFeed(search: Search): Promise<void> {
  const { work, postFilter } = search;
  say(work, 'Checking Reddit home feed...');
  const rows = await load(search, reddit.scrapeHomeFeed(work.page), HOME_FEED_PAGES);
  const matching = rows.filter((row) => isOnTopic(row, work.config.keywords));
  // The home feed gets at most half of the room, so that the user's keywords get their turn.
  const max = Math.max(1, Math.floor(search.wanted / 2));
  const kept = postFilter.offer(matching, max);
  const others = rows.length - matching.length;
  const matched = `${matching.length} matched your keywords${others > 0 ? ` (${others} off-topic)` : ''}`;
  say(work, `Home feed: ${rows.length} post(s) seen, ${matched}, kept ${kept}.`);
  if (kept === max && matching.length > max) {
    say(work, `Holding the home feed to ${max} so your keyword searches still get a turn.`);
  }
}

/** Searches all of Reddit when no community is given. */
async function searchKeyword(search: Search, keyword: string, subreddit?: string): Promise<void> {
  const { work, postFilter } = search;
  const { page } = work;
  const config = { ...work.config, isKnown: postFilter.isKnown };
  const where = subreddit ? `r/${subreddit}` : 'all of Reddit';
  const variants = searchVariants(keyword);
  search.hasSearched = true;
  for (const [index, query] of variants.entries()) {
    if (!mayLoad(search)) return;
    say(work, `Searching ${where} for ${query}`);
    const listing = subreddit
      ? reddit.searchInSubreddit(page, subreddit, query, config)
      : reddit.searchAllReddit(page, query, config);
    const rows = await load(search, listing);
    if (rows.length > 0) {
      const { found } = await readScrollingList(rows, {
        keyOf: ({ url }) => url,
        fresh(some) {
          const kept = postFilter.offer(some);
          return postFilter.passed.slice(postFilter.passed.length - kept);
        },
        further: () => reddit.readFurtherPosts(page, subreddit),
        mayGoOn: () => mayLoad(search) && search.pages++ > 0,
      });
      say(work, `${where}: ${rows.length} result(s) for ${query}, ${found.length} new candidate(s).`);
      return;
    }
    const next = variants[index + 1];
    const then = next ? `. Retrying with ${next}.` : ', and no looser wording left to try.';
    say(work, `Nothing in ${where} for ${query}${then}`);
  }
}

async function readNewest(search: Search, subreddit: string): Promise<void> {
  const { work, postFilter } = search;
  const where = `r/${subreddit}/new`;
  say(work, `Still short on candidates. Browsing ${where}`);
  const rows = await load(search, reddit.browseSubreddit(work.page, subreddit, postFilter));
  const matching = rows.filter((row) => isOnTopic(row, work.config.keywords));
  if (rows.length > 0 && matching.length === 0) {
    say(
      work,
      `Nothing in ${where} matched your keywords. Considering the rest anyway, since you picked this subreddit.`,
    );
  }
  const kept = postFilter.offer(matching.length > 0 ? matching : rows);
  say(work, `${where}: ${kept} new candidate(s).`);
}

async function load(
  search: Search,
  listing: Promise<reddit.ListingRow[]>,
  cost = 1,
): Promise<reddit.ListingRow[]> {
  search.pages += cost;
  const rows = await listing;
  if (rows.length === 0 && (await reddit.detectBlockPage(search.work.page))) {
    throw new reddit.SoftLimitError('searching');
  }
  search.isWaiting = rows.length === 0 && (await isRedditWaiting(search.work));
  search.rowsRead += rows.length;
  return rows;
}

function sumUp({ work, postFilter: { passed, rejected, minComments }, pages, rowsRead }: Search): void {
  const few = `fewer than ${minComments} comments (nothing to reply to yet)`;
  if (rejected.thin > 0) say(work, `Skipped ${rejected.thin} post(s) with ${few}.`);
  if (rejected.own > 0) say(work, `Skipped ${rejected.own} of your own post(s).`);
  if (rejected.outside > 0) {
    say(work, `Ignored ${rejected.outside} post(s) outside your configured subreddits.`);
  }
  const found = passed.length;
  const withText = passed.filter(({ excerpt }) => excerpt).length;
  say(work, `Discovery done: ${found} candidate(s) from ${pages} page load(s), ${withText} with body text.`);
  // Reports rows that were read, not only posts that passed: an agent that already knows every post it reads
  // works well. Reports nothing when no page was loaded, because no community was left for today.
  if (pages > 0) work.emit('yield', { scraped: found || rowsRead, filtered: found });
}

function announce(keywords: string[]): string {
  if (keywords.length === 0) return 'No keywords set — taking anything relevant from your subreddits.';
  const list = keywords.map((keyword) => {
    const variants = searchVariants(keyword).length;
    return `"${keyword}"${variants > 1 ? ` (${variants} search variants)` : ''}`;
  });
  return `Keywords: ${list.join(', ')}.`;
}

function rotated<T>(list: T[], offset: number): T[] {
  const start = offset % (list.length || 1);
  return [...list.slice(start), ...list.slice(0, start)];
}
