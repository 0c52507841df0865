// Chooses whose profile to open: people whom the account has answered, then those whom its agents watch. One
// place is kept for a new person from a hashtag, in case none of the others fits.

import type { PageBudget } from '../../outreach/outreach.ts';
import {
  DAY,
  excerpt,
  type InstagramCandidate,
  type Iso,
  instagramHandle,
  toInstagramHashtags,
} from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { asksForLogin, say } from '../common/common.ts';
import { createFilter, isOpen, type PeopleFilter, readSource, rests } from '../prospecting/prospecting.ts';
import { isUnsafe } from './safety.ts';
import type { InstagramDmWork } from './settings.ts';
import { changeState, kind, loadState } from './state.ts';

/**
 * Fills a short list of people in order of how well the account knows them, and spends pages only
 * on places that stay empty. `discoverCandidates` first takes people kept from earlier runs, then
 * walks the two configured lists with `nextOnes`, and turns to `findAuthors` last. One filter is
 * passed through all these steps, so each source answers to the same conditions. The stored state
 * holds the position in each list, the posts already read and the people kept by `keepForLater`,
 * which has to be called after judging.
 */
const MAX_CANDIDATES = 8;
const MAX_KEPT = 20;
const MAX_TAGS = 30;
const MAX_VISITS = 4;
const MAX_POST_DAYS = 7;
/** Pages for a hashtag, a post, its author's profile, the way back to it, and the conversation. */
const PAGES_FOR_TOPICS = 5;
/**
 * What must remain once a post is opened: its author's profile, the way back and the conversation.
 */
const PAGES_FOR_ONE = 3;

interface Search {
  work: InstagramDmWork;
  pages: PageBudget;
  filter: PeopleFilter;
}

export async function discoverCandidates(
  work: InstagramDmWork,
  pages: PageBudget,
): Promise<InstagramCandidate[]> {
  const { config, account } = work;
  const wish = Math.ceil(config.prospectsOverride ?? config.prospectsPerCycle);
  // Zero, a negative number or NaN becomes 2.
  const wanted = wish > 0 ? wish : 2;
  // Twice as many people as wanted, since some will not fit. If 3 are wanted, `max` is 6 and, with
  // hashtags, `maxWarm` is 3. If 8 are wanted, `max` is 8 and `maxWarm` is 7, which leaves the one
  // place for a new person.
  const max = Math.min(2 * wanted, MAX_CANDIDATES);
  const tags = toInstagramHashtags(config.instagramDiscoveryTerms).slice(0, MAX_TAGS);
  const maxWarm = tags.length > 0 ? Math.min(wanted, max - 1) : max;
  const filter = createFilter(work, {
    own: account,
    isPerson: (handle) => instagramHandle(handle) !== '' && refusalOf(work, handle) === undefined,
    isSuppressed: () => false,
  });

  const isTopic = ({ source }: InstagramCandidate) => source === 'topic';
  // People kept from a hashtag expire with their post. The others have no such limit, but the
  // filter is asked again, since their conversation may have changed in the meantime.
  const found = loadState(work.stateFile).found.filter(
    (one) => (!isTopic(one) || isRecentTopicPost(one.postedAt)) && filter.accept(one.handle),
  );
  const warm = found.filter((one) => !isTopic(one)).slice(0, maxWarm);
  const { engagedInstagramUsers: engaged, instagramWatchlist: watched } = config;
  // When the kept people already fill `maxWarm`, the limit is 0: nobody is looked at and the
  // position in the list stays.
  const answered = nextOnes(
    work,
    'engagedOffset',
    engaged,
    maxWarm - warm.length,
    ({ handle: name, ...occasion }) => {
      const handle = filter.accept(name);
      return handle ? { ...occasion, handle, source: 'engaged' as const } : undefined;
    },
  );
  const known = nextOnes(
    work,
    'watchlistOffset',
    watched,
    maxWarm - warm.length - answered.length,
    ({ handle: name, pinned }) => {
      const handle = filter.accept(name);
      return handle
        ? { handle, source: pinned ? ('watchlist-pinned' as const) : ('watchlist' as const) }
        : undefined;
    },
  );
  // Authors kept from earlier hashtags come last but before a new search, because they cost no
  // further pages to find.
  const people = [...warm, ...answered, ...known, ...found.filter(isTopic)].slice(0, max);
  if (tags.length > 0 && people.length < max) {
    people.push(...(await findAuthors({ work, pages, filter }, tags, max - people.length)));
  }
  say(
    work,
    `Instagram: ${people.length} relationship-safe candidate(s), ordered by warm, curated, then topic discovery.`,
  );
  return people;
}

/** Keeps people who were found but not judged yet, since finding people costs pages. */
export function keepForLater(work: InstagramDmWork, people: InstagramCandidate[]): void {
  changeState(work.stateFile, (state) => {
    // A handle found again keeps its old place in the map but gets the newer entry. The cut below
    // takes the last 20, so the entries that came first are dropped first, after those who are no
    // longer open.
    const found = new Map([...state.found, ...people].map((one) => [one.handle, one]));
    state.found = [...found.values()].filter(({ handle }) => isOpen(work, handle)).slice(-MAX_KEPT);
  });
}

/**
 * Why the account must not write to a person, according to what it knows about their conversation; undefined
 * if it may.
 */
export function refusalOf({ outreach, account }: InstagramDmWork, identity: string): string | undefined {
  const question = { platform: kind.platform, identity, accountKey: account, proposedAction: 'dm' };
  const { allowed, reason } = outreach.social.checkRelationship(question);
  return allowed ? undefined : reason;
}

/** Continues where the last run stopped, until there are enough people. Reading the list loads no page. */
function nextOnes<Known, Found>(
  { stateFile }: InstagramDmWork,
  cursor: 'engagedOffset' | 'watchlistOffset',
  list: Known[],
  max: number,
  accept: (one: Known) => Found | undefined,
): Found[] {
  if (list.length === 0) return [];
  // The list may have become shorter since the position was stored, so it is wrapped to the
  // present length.
  const start = loadState(stateFile)[cursor] % list.length;
  const found: Found[] = [];
  let looked = 0;
  for (; looked < list.length && found.length < max; looked++) {
    const one = accept(list[(start + looked) % list.length]);
    if (one) found.push(one);
  }
  // People who were turned down count as looked at too. With 5 entries, a start at 4 and 3 looked
  // at (4, 0, 1), the next run begins at 2. After a full round it begins where this one did.
  changeState(stateFile, (state) => {
    state[cursor] = (start + looked) % list.length;
  });
  return found;
}

/** Reads another hashtag each time, and only posts that were not read yet. */
async function findAuthors(search: Search, tags: string[], max: number): Promise<InstagramCandidate[]> {
  const { work, pages } = search;
  const { page, config } = work;
  // Checked before `nextTag`, so that a hashtag does not lose its turn when there are too few
  // pages to use it.
  if (pages.left() < PAGES_FOR_TOPICS) {
    say(work, 'Instagram: topic discovery deferred to preserve the qualification page budget.');
    return [];
  }
  const tag = nextTag(work, tags);
  if (tag === undefined) {
    say(work, 'Instagram: the hashtags show nobody new. They are looked at again tomorrow.');
    return [];
  }
  say(work, `Instagram: discovering recent authors from #${tag}.`);
  if (pages.take()) return [];
  const grid = await instagram.readTag(page, tag);
  if (!grid) return [];
  if (grid.length === 0) say(work, `Instagram: found no posts under #${tag}.`);
  const { readPosts } = loadState(work.stateFile);
  const posts = await readSource(work, `#${tag}`, grid, {
    keyOf: ({ id }) => id,
    fresh: (some) => some.filter(({ id }) => !Object.hasOwn(readPosts, id)),
    further: () => instagram.readFurtherPosts(page),
    mayGoOn: () => true,
    enough: MAX_VISITS,
  });

  const found: InstagramCandidate[] = [];
  for (const post of posts.slice(0, MAX_VISITS)) {
    // `take` comes last because it spends a page, which must not happen when another condition
    // already ends the loop. With 5 pages at the start, the hashtag leaves 4 and the first post
    // leaves 3, so the loop ends there.
    if (found.length >= max || pages.left() <= PAGES_FOR_ONE || config.shouldStop?.() || pages.take()) break;
    const candidate = await readAuthor(search, tag, post);
    if (candidate) found.push(candidate);
    if (asksForLogin(work, 'instagram')) break;
  }
  return found;
}

/** The next hashtag; undefined when all of them rest. */
function nextTag(work: InstagramDmWork, tags: string[]): string | undefined {
  const { topicOffset } = loadState(work.stateFile);
  // With 5 hashtags, an offset of 3 and the one at 3 resting, `turn` is 1: the hashtag at 4 is
  // returned and the next search starts at 0.
  const turn = tags.findIndex((_, index) => !rests(work, `#${tags[(topicOffset + index) % tags.length]}`));
  if (turn < 0) return undefined;
  changeState(work.stateFile, (state) => {
    state.topicOffset = (topicOffset + turn + 1) % tags.length;
  });
  return tags[(topicOffset + turn) % tags.length];
}

async function readAuthor(
  { work, filter }: Search,
  hashtag: string,
  { id, url: postUrl }: instagram.GridPost,
): Promise<InstagramCandidate | undefined> {
  const post = await instagram.readPost(work.page, postUrl);
  // Marked as read before the author is judged, so a post whose author does not fit is not opened
  // again. A post that could not be read stays unmarked and can be tried again.
  if (post) {
    changeState(work.stateFile, ({ readPosts }) => {
      readPosts[id] = new Date().toISOString();
    });
  }
  const author = instagramHandle(post?.author);
  if (!post?.caption || !author || !isRecentTopicPost(post.postedAt)) return undefined;
  const handle = filter.accept(author);
  // The whole caption is checked here, before it is shortened for the candidate.
  if (!handle || isUnsafe(work, handle, { topic_post: post.caption })) return undefined;
  return {
    handle,
    source: 'topic',
    caption: excerpt(post.caption, 1200),
    postUrl,
    postedAt: post.postedAt,
    hashtag,
  };
}

/** Clocks differ, so a post from up to a day ahead counts as new. */
function isRecentTopicPost(postedAt: Iso | null | undefined, days = MAX_POST_DAYS): boolean {
  // A missing or unreadable date gives NaN, which fails both comparisons, so such a post is not
  // recent.
  const age = Date.now() - Date.parse(postedAt ?? '');
  return age >= -DAY && age <= days * DAY;
}
