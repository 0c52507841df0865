// Finds people without opening their profiles: first among the user's followers, then in two of four other
// places, which take turns. People who were judged or written to before are skipped and cost nothing.

import { RateLimitError } from '../../browser/browser.ts';
import type { PageBudget } from '../../outreach/outreach.ts';
import { messageOf, several } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { rest, say } from '../common/common.ts';
import { icpTokens } from '../prospecting/prospecting.ts';
import { beginSearch, type Candidate, fromCell, fromPost, type Search, type Source } from './candidates.ts';
import { findFollowers } from './followers.ts';
import type { XDmWork } from './settings.ts';
import { shortlist } from './shortlist.ts';
import { changeState, loadState } from './state.ts';

/**
 * Collects candidates from the followers and then from a rotating choice of places, until enough
 * people are found, two places were tried or the pages run short. The places share one Search,
 * whose filter decides who is accepted and whose budget limits the pages. Rotation positions are
 * kept in the state file, so each run continues from a different place, query or handle. A failing
 * place or query is reported and skipped, but a rate limit goes up to the caller. At the end the
 * people are shortlisted, sorted and cut to eight.
 */
const MAX_SOURCES = 2;
const ENOUGH = 16;
const MAX_CANDIDATES = 8;
const SEARCHES_A_RUN = 2;
const MAX_PAIRS = 6;
const ENGAGED_A_RUN = 4;
const POSTS_A_PAGE = 20;
/** Further parts of a list to read; each costs a page. */
const MAX_FURTHER = 3;

interface Place {
  key: Source;
  label: string;
  isFree?: boolean;
  isUseful?(config: XDmWork['config']): boolean;
  find(search: Search): Promise<Candidate[]>;
}

/**
 * The stored sourceOffset is a position in this list, so a changed order also changes whose turn
 * it is.
 */
const PLACES: Place[] = [
  {
    key: 'people',
    label: 'People search (profile bios)',
    find: searchPeople,
    isUseful: (config) => peopleQueries(config).length > 0,
  },
  { key: 'timeline', label: 'your home timeline + suggested profiles', find: readTimeline },
  {
    key: 'engaged',
    label: 'people your reply agents engaged with',
    find: findEngaged,
    isFree: true,
    // This check also protects findEngaged, which divides by the length of the list.
    isUseful: ({ engagedHandles }) => engagedHandles.length > 0,
  },
  { key: 'keyword', label: 'keyword search (latest posts)', find: searchPosts },
];

/** At most eight people, the most promising first. */
export async function findCandidates(work: XDmWork, budget: PageBudget): Promise<Candidate[]> {
  const search = beginSearch(work, budget);
  const found = work.config.icpProfile ? await orNobody(search, 'Follower check', findFollowers) : [];
  // Without a profile of the ideal customer only the keyword search remains, and the followers are
  // not checked either.
  const places = work.config.icpProfile ? PLACES : PLACES.filter(({ key }) => key === 'keyword');
  // The turn moves on even if the followers alone turn out to be enough and no place is searched.
  const start = nextTurn(work, 'sourceOffset', places.length);
  let tried = 0;
  for (let turn = 0; turn < places.length && tried < MAX_SOURCES && found.length < ENOUGH; turn++) {
    // Wraps around the end: with four places and a start of 3, the keyword search comes first and
    // the people search second. The next run starts at 0, so it begins with the people search
    // again.
    const { key, label, isFree, isUseful, find } = places[(start + turn) % places.length];
    if (isUseful?.(work.config) === false) continue;
    // One page is reserved for each person found so far.
    if (work.config.shouldStop?.() || (!isFree && budget.left() <= found.length)) break;
    // Counted only now, so a place that is of no use with these settings does not take up one of
    // the two tries. A place that fails does.
    tried++;
    say(work, `Prospecting via ${label}...`);
    found.push(...(await orNobody(search, `Discovery via ${key}`, find)));
  }

  const suppressed = search.filter.suppressed();
  if (suppressed > 0) {
    say(work, `Skipped ${suppressed} ${suppressed === 1 ? 'person' : 'people'} on your do-not-contact list.`);
  }
  const promising = await shortlist(work, found);
  // The source outweighs the warmth: a follower with warmth 0 comes before somebody from the
  // timeline with warmth 5. Warmth decides only between people of equal rank.
  return promising
    .toSorted((one, other) => rank(one) - rank(other) || other.warmth - one.warmth)
    .slice(0, MAX_CANDIDATES);
}

const RANKS: Partial<Record<Source, number>> = { followers: 0, engaged: 1 };
const rank = ({ source }: Candidate) => RANKS[source] ?? 2;

/** Returns nobody if a place fails, so that the others are still searched. */
async function orNobody(
  search: Search,
  what: string,
  find: (search: Search) => Promise<Candidate[]>,
): Promise<Candidate[]> {
  try {
    return await find(search);
  } catch (error) {
    // Passed on, because searching the next place would only continue against the limit.
    if (error instanceof RateLimitError) throw error;
    say(search.work, `${what} failed: ${messageOf(error)}`, 'warn');
    return [];
  }
}

/** The current position in a rotation, which then advances by one. */
function nextTurn(
  work: XDmWork,
  cursor: 'sourceOffset' | 'searchOffset' | 'peopleOffset',
  count: number,
): number {
  // The count must not be zero, or the result is NaN. The remainder is needed on reading too,
  // since the list may have become shorter: a stored 5 with three entries gives 2, and 0 is stored
  // next.
  const start = loadState(work.stateFile)[cursor] % count;
  // Stored before the search begins, so an entry that fails does not hold up the rotation.
  changeState(work.stateFile, (state) => {
    state[cursor] = (start + 1) % count;
  });
  return start;
}

/** Runs two of the queries; the next run begins with the second of them. A page that fails is skipped. */
async function searchEach(
  { work, budget }: Search,
  queries: string[],
  {
    cursor,
    failed,
    read,
  }: { cursor: 'searchOffset' | 'peopleOffset'; failed: string; read(query: string): Promise<void> },
): Promise<void> {
  // Has to come before nextTurn, which cannot work with a count of zero.
  if (queries.length === 0) return;
  const start = nextTurn(work, cursor, queries.length);
  // The smaller number keeps a lone query from running twice in one run.
  for (let turn = 0; turn < Math.min(SEARCHES_A_RUN, queries.length); turn++) {
    // Ending here loses nobody, since read has already put its people into the caller's list.
    if (work.config.shouldStop?.() || budget.left() <= 0) return;
    try {
      await read(queries[(start + turn) % queries.length]);
      // Waits between 1000 and 4000 after a successful read; a failed one goes straight to the
      // next query.
      await rest(work, 1000 + Math.random() * 3000);
    } catch (error) {
      if (error instanceof RateLimitError) throw error;
      say(work, `${failed}: ${messageOf(error)}`, 'warn');
    }
  }
}

async function searchPeople(search: Search): Promise<Candidate[]> {
  const { work } = search;
  // Filled by the callback below, so people from the first query are kept if the second fails.
  const found: Candidate[] = [];
  await searchEach(search, peopleQueries(work.config), {
    cursor: 'peopleOffset',
    failed: 'People search failed',
    async read(query) {
      say(work, `Searching people whose bio says "${query}"...`);
      const cells = await x.searchPeople(work.page, query);
      say(work, `Found ${cells.length} profiles`);
      const fresh = (some: x.UserCell[]) => some.flatMap((cell) => fromCell(search, cell, 'people') ?? []);
      let people = fresh(cells);
      // The site always lists the same people first, so this continues reading until somebody new appears.
      for (let further = 0; cells.length > 0 && people.length === 0 && further < MAX_FURTHER; further++) {
        // Leaves at least one page in the budget, where the first read of a query may use the
        // last.
        if (work.config.shouldStop?.() || search.budget.left() <= 1) break;
        // Replacing the list loses nothing, since the loop runs only while it is empty.
        people = fresh(await x.readFurtherPeople(work.page));
      }
      found.push(...people);
    },
  });
  return found;
}

async function searchPosts(search: Search): Promise<Candidate[]> {
  const { work } = search;
  const found: Candidate[] = [];
  await searchEach(search, postQueries(work.config), {
    cursor: 'searchOffset',
    failed: 'Search failed',
    async read(query) {
      const cards = await x.readSearch(work.page, x.searchUrl(query), POSTS_A_PAGE);
      say(work, `Found ${cards.length} tweets`);
      // The empty list makes flatMap drop posts that fromPost ruled out.
      found.push(...cards.flatMap((card) => fromPost(search, card, 'keyword') ?? []));
    },
  });
  return found;
}

async function readTimeline(search: Search): Promise<Candidate[]> {
  const { work } = search;
  const { page } = work;
  // The home page is still open from the login check, unless somebody went elsewhere.
  const isOpen = new URL(page.url()).pathname === new URL(x.homeUrl).pathname;
  const cards = isOpen
    ? await x.readTweets(page, { limit: POSTS_A_PAGE })
    : await x.readSearch(page, x.homeUrl, POSTS_A_PAGE);
  // Reads the page that the step above left open, so it must come after the posts.
  const cells = await x.readUserCells(page);
  say(work, `Timeline: ${cards.length} posts, ${cells.length} suggested profiles`);
  return [
    ...cards.flatMap((card) => fromPost(search, card, 'timeline') ?? []),
    ...cells.flatMap((cell) => fromCell(search, cell, 'timeline') ?? []),
  ];
}

/**
 * Takes handles from the settings and opens no page, which is why this place is marked as free.
 * There is no bio or post to compare, so the warmth is 0.
 */
async function findEngaged({ work, filter }: Search): Promise<Candidate[]> {
  const { engagedHandles: answered } = work.config;
  const start = loadState(work.stateFile).engagedOffset % answered.length;
  const found: Candidate[] = [];
  let looked = 0;
  // Ends after four accepted people or one full round. Refused handles count as looked at, so the
  // next run does not begin with them again.
  for (; looked < answered.length && found.length < ENGAGED_A_RUN; looked++) {
    const handle = filter.accept(answered[(start + looked) % answered.length]);
    if (handle) found.push({ handle, source: 'engaged', warmth: 0 });
  }
  // With ten handles, a start of 8 and five looked at, the next run starts at (8 + 5) % 10 = 3.
  changeState(work.stateFile, (state) => {
    state.engagedOffset = (start + looked) % answered.length;
  });
  if (found.length > 0) {
    say(work, `${several(found.length, 'warm prospect')} from past engagement.`);
  }
  return found;
}

export function peopleQueries(
  config: Pick<XDmWork['config'], 'peopleSearchQueries' | 'icpProfile' | 'dmKeywords'>,
): string[] {
  // The first list with entries is used alone; the lists are not merged. The user's own queries
  // come first, then those of the profile, then the keywords.
  const lists = [config.peopleSearchQueries, config.icpProfile?.peopleSearchQueries, config.dmKeywords];
  return lists.find((list) => list?.length) ?? [];
}

/**
 * The searches for posts: by the user's own words, or else by words from the description of the ideal
 * customer.
 */
export function postQueries(
  config: Pick<XDmWork['config'], 'icpDescription' | 'icpProfile' | 'dmKeywords'>,
): string[] {
  const { dmKeywords, icpProfile, icpDescription } = config;
  const words = icpTokens({ ...config, keywords: dmKeywords });
  // Joins neighbouring words without overlap: from five words come first with second and third
  // with fourth, and the fifth is left out.
  const pairs = words.flatMap((word, place) =>
    place % 2 === 0 && words[place + 1] ? [`${word} ${words[place + 1]}`] : [],
  );
  // The order is the priority, and the start of the description serves only when nothing before it
  // has words.
  const lists = [
    dmKeywords,
    icpProfile?.searchKeywords,
    pairs.slice(0, MAX_PAIRS),
    [icpDescription.slice(0, 60)],
  ];
  // A list needs at least one entry that is not empty. An empty description therefore gives no
  // queries at all, and searchEach then returns at once.
  return lists.find((list) => list?.some(Boolean)) ?? [];
}
