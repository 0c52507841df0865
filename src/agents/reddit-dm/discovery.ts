// Finds people by what they wrote. Few pages may be loaded, so people whom the user's other agents have
// answered come first. Some pages are reserved for opening profiles, which costs one or two pages each.

import { messageOf, type RedditDmCandidate } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { hasSecurityThreat, say, searchVariants } from '../common/common.ts';
import { rests } from '../prospecting/prospecting.ts';
import { beginSearch, type Search } from './candidates.ts';
import { keepingBack, type Pages } from './pages.ts';
import type { RedditDmWork } from './settings.ts';
import { shortlist } from './shortlist.ts';
import { changeState, loadState } from './state.ts';
import { endsSearch, knownThreads, mineEach, mineTopThreads, threadKey } from './threads.ts';

const MAX_CANDIDATES = 8;
/**
 * Higher than MAX_CANDIDATES, so that shortlist has a surplus to choose from before the list is
 * cut to eight.
 */
const ENOUGH = 16;
const MAX_KEYWORDS = 4;
const THREADS_PER_RUN = 2;
const MIN_KEPT_BACK = 4;
const SHARE_KEPT_BACK = 0.4;
/** The oldest posts to read: people answer for longer than a week. */
const AGE = { maxPostAgeDays: 30 };

/** At most eight people, the most promising first. */
export async function findCandidates(work: RedditDmWork, all: Pages): Promise<RedditDmCandidate[]> {
  const { config } = work;
  // With 30 pages left, 12 are kept back; with 6 left, 0.4 × 6 rounds to 2, so the minimum of 4
  // applies.
  const keptBack = Math.max(MIN_KEPT_BACK, Math.round(all.left() * SHARE_KEPT_BACK));
  const pages = keepingBack(all, keptBack);
  const search = beginSearch(work, pages);
  const found: RedditDmCandidate[] = [];
  // Asked again before each further source, since every search uses up pages and the user may stop
  // the agent in between.
  const isOver = () => pages.left() <= 0 || config.shouldStop?.() === true;

  if (config.engagedRedditUsers.length > 0) {
    say(work, 'Prospecting via people your Reddit reply agent engaged with...');
    // This needs no page load, so it runs without asking isOver.
    found.push(...findMet(search));
  }
  if (found.length < MAX_CANDIDATES && config.keywords.length > 0 && !isOver()) {
    say(work, 'Prospecting via all of Reddit...');
    found.push(...(await orNobody(work, 'Site-wide discovery', () => searchEverywhere(search))));
  }
  if (found.length < MAX_CANDIDATES) {
    // The starting source moves on with each run that gets this far, so a source that fills the
    // list does not keep the other from its turn.
    const start = nextTurn(work, 'sourceOffset', SOURCES.length);
    // Fewer than 8 people are needed to enter, but the loop goes on up to 16. With 7 found, a
    // first source that adds 5 makes 12, and the second is still tried.
    for (let turn = 0; turn < SOURCES.length && found.length < ENOUGH && !isOver(); turn++) {
      const { key, label, list, find } = SOURCES[(start + turn) % SOURCES.length];
      if (config[list].length === 0) continue;
      say(work, `Prospecting via ${label}...`);
      found.push(...(await orNobody(work, `Discovery via ${key}`, () => find(search))));
    }
  }

  const promising = await shortlist(work, found);
  // Engaged people give 0 and sort first, whatever their score: findMet sets h to 0, so by score
  // alone they could fall behind commenters and be cut off.
  const isNew = ({ source }: RedditDmCandidate) => Number(source !== 'engaged');
  return promising
    .toSorted((one, other) => isNew(one) - isNew(other) || other.h - one.h)
    .slice(0, MAX_CANDIDATES);
}

interface Source {
  key: string;
  label: string;
  list: 'threadUrls' | 'subreddits';
  find(search: Search): Promise<RedditDmCandidate[]>;
}

/**
 * The two functions are used here before they appear in the file. This works because function
 * declarations are hoisted; as const arrow functions they would throw when the module loads.
 */
const SOURCES: Source[] = [
  {
    key: 'thread',
    label: 'your source threads (commenters + OP)',
    list: 'threadUrls',
    find: readOwnThreads,
  },
  { key: 'subreddit', label: 'watched subreddits', list: 'subreddits', find: searchSubreddit },
];

/**
 * Keeps one failing source from ending the run: the error is logged and counts as nobody found.
 * Errors that endsSearch recognises are passed on, so that no further source is tried.
 */
async function orNobody(
  work: RedditDmWork,
  what: string,
  find: () => Promise<RedditDmCandidate[]>,
): Promise<RedditDmCandidate[]> {
  try {
    return await find();
  } catch (error) {
    if (endsSearch(error)) throw error;
    say(work, `${what} failed: ${messageOf(error)}`, 'warn');
    return [];
  }
}

/** The current position in a rotation, which then advances by one. */
function nextTurn(
  { stateFile }: RedditDmWork,
  cursor: 'sourceOffset' | 'subredditOffset' | 'keywordOffset' | 'globalKeywordOffset',
  count: number,
): number {
  // The list may have become shorter since the position was stored: a stored 5 with 3 entries
  // gives 2, and 0 is stored next. The count must not be 0, as the remainder would be NaN; callers
  // check for empty lists first.
  const turn = loadState(stateFile)[cursor] % count;
  // Stored before the entry is used, so a run that fails on it goes on with the next one.
  changeState(stateFile, (state) => {
    state[cursor] = (turn + 1) % count;
  });
  return turn;
}

/**
 * People whom the user's other agents have answered, the latest first. Known people are skipped, so later
 * runs go further back.
 */
function findMet({ work, filter }: Search): RedditDmCandidate[] {
  const found: RedditDmCandidate[] = [];
  for (const { username: name, text, subreddit, url } of work.config.engagedRedditUsers) {
    // Only accepted people count towards the limit, so rejected ones at the top of the list do not
    // use it up.
    if (found.length >= MAX_CANDIDATES) break;
    const username = hasSecurityThreat(text) ? undefined : filter.accept(name);
    if (!username) continue;
    const sourceContext = subreddit && `r/${subreddit}`;
    found.push({
      username,
      hook: text,
      hookRole: 'comment',
      source: 'engaged',
      h: 0,
      sourceUrl: url || null,
      sourceContext,
    });
  }
  if (found.length > 0) {
    const people = `warm prospect${found.length === 1 ? '' : 's'}`;
    say(work, `${found.length} ${people} from past engagement (most recent first).`);
  }
  return found;
}

async function searchEverywhere(search: Search): Promise<RedditDmCandidate[]> {
  const { work } = search;
  const found: RedditDmCandidate[] = [];
  for (let round = 0; round < Math.min(MAX_KEYWORDS, work.config.keywords.length); round++) {
    if (search.pages.left() <= 0 || found.length >= MAX_CANDIDATES || work.config.shouldStop?.()) break;
    const keyword = nextKeyword(work, 'globalKeywordOffset');
    if (keyword === undefined) break;
    const people = () => searchAndMine(search, keyword);
    // Wrapped for each keyword, so a failed search loses neither the people found before nor the
    // remaining keywords.
    found.push(...(await orNobody(work, 'Site-wide search', people)));
  }
  return found;
}

/** The next keyword whose search is not skipped at the moment; undefined if there is none. */
function nextKeyword(
  work: RedditDmWork,
  cursor: 'keywordOffset' | 'globalKeywordOffset',
  subreddit?: string,
): string | undefined {
  const { keywords } = work.config;
  for (let turn = 0; turn < keywords.length; turn++) {
    // Skipped keywords advance the stored position too. If all of them rest, the loop makes one
    // full turn and the position ends where it began.
    const keyword = keywords[nextTurn(work, cursor, keywords.length)];
    if (!rests(work, sourceOf(keyword, subreddit))) return keyword;
  }
  return undefined;
}

/**
 * The same text is looked up by rests and handed to mineTopThreads as the source, so both must use
 * this function. A keyword has a separate entry for each subreddit and for the site-wide search.
 */
const sourceOf = (keyword: string, subreddit?: string) =>
  subreddit ? `r/${subreddit}: ${keyword}` : keyword;

async function searchSubreddit(search: Search): Promise<RedditDmCandidate[]> {
  const { work, pages } = search;
  const { subreddits, keywords, shouldStop } = work.config;
  // One subreddit is searched per call; the next call takes the following one.
  const subreddit = subreddits[nextTurn(work, 'subredditOffset', subreddits.length)];
  // Without keywords there is nothing to search for, so the newest posts are read instead, at the
  // cost of one page for the list.
  if (keywords.length === 0) {
    const source = `r/${subreddit}/new`;
    if (rests(work, source)) return [];
    say(work, `Browsing ${source}...`);
    pages.take();
    const rows = await reddit.browseSubreddit(work.page, subreddit, { isKnown: knownThreads(search) });
    return mineTopThreads(search, rows, { where: `r/${subreddit}`, source, subreddit });
  }
  const found: RedditDmCandidate[] = [];
  for (let round = 0; round < Math.min(MAX_KEYWORDS, keywords.length); round++) {
    if (pages.left() <= 0 || found.length >= MAX_CANDIDATES || shouldStop?.()) break;
    const keyword = nextKeyword(work, 'keywordOffset', subreddit);
    if (keyword === undefined) break;
    try {
      found.push(...(await searchAndMine(search, keyword, subreddit)));
    } catch (error) {
      // Caught here and not left to orNobody, which would return an empty list and lose the people
      // found with earlier keywords.
      if (endsSearch(error)) throw error;
      say(work, `r/${subreddit} discovery failed: ${messageOf(error)}`, 'warn');
      // Further keywords would go to the same subreddit, so the first failure ends its turn.
      break;
    }
  }
  return found;
}

/** Tries a keyword's wordings, the most precise first, until one finds something: each costs a page. */
async function searchAndMine(
  search: Search,
  keyword: string,
  subreddit?: string,
): Promise<RedditDmCandidate[]> {
  const { work, pages } = search;
  const where = subreddit ? `r/${subreddit}` : 'all of Reddit';
  const variants = searchVariants(keyword);
  for (const [index, query] of variants.entries()) {
    if (pages.left() <= 0 || work.config.shouldStop?.()) break;
    say(work, `Searching ${where} for ${query}...`);
    // Taken before the request, so a search that fails counts as well.
    pages.take();
    const wish = { ...AGE, isKnown: knownThreads(search) };
    const rows = subreddit
      ? await reddit.searchInSubreddit(work.page, subreddit, query, wish)
      : await reddit.searchAllReddit(work.page, query, wish);
    const source = sourceOf(keyword, subreddit);
    // The first wording with any posts decides, even if nobody in those threads turns out to be
    // usable.
    if (rows.length > 0) return mineTopThreads(search, rows, { where, source, subreddit });
    // An empty list can also mean that Reddit blocks the search.
    if (await reddit.detectBlockPage(work.page)) throw new reddit.SoftLimitError('searching');
    const next = variants[index + 1];
    if (next) say(work, `Nothing in ${where} for ${query}. Retrying with ${next}.`);
  }
  return [];
}

function readOwnThreads(search: Search): Promise<RedditDmCandidate[]> {
  const { stateFile, config } = search.work;
  const { minedThreadUrls } = loadState(stateFile);
  // Addresses that cannot be normalised become an empty array, which flatMap drops.
  const urls = config.threadUrls.flatMap((address) => reddit.normalizeRedditUrl(address) ?? []);
  // The keys in minedThreadUrls are made with threadKey, so the lookup must use it too; a plain
  // address could miss a thread that was already read.
  const fresh = urls.filter((url) => !(threadKey(url) in minedThreadUrls));
  return mineEach(search, fresh.slice(0, THREADS_PER_RUN), ENOUGH);
}
