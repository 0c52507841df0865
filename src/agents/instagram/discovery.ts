// Finds posts to comment on: first by people whom the agent watches, then by new people under its hashtags.
// The home feed is left out: it shows friends and family.

import { instagramHandle, toInstagramHashtags, type WatchProfile } from '../../shared/shared.ts';
import { assertLanguage, instagram } from '../../sites/sites.ts';
import { hasSecurityThreat, isTaken, readScrollingList } from '../common/common.ts';
import { isRecent, isSuitableCaption } from './captions.ts';
import { type Candidate, captureOpenPost, inspectProfile, type ReadPost, setAside } from './inspection.ts';
import { RESERVE } from './pages.ts';
import { ANSWERS } from './publisher.ts';
import { qualifyProfiles } from './qualification.ts';
import { type InstagramWork, say } from './settings.ts';
import { changeState, loadState } from './state.ts';
import {
  dueWatchProfiles,
  isCoolingDown,
  isWanted,
  neverRead,
  newProfile,
  upsertWatchProfile,
  watchlistEntries,
} from './watchlist.ts';

const MAX_CHECKS = 2;
const MIN_NEW = 2;
const MAX_SEEDS = 9;

interface Discovery {
  work: InstagramWork;
  own: string;
  /** The search ends with this many posts. */
  max: number;
  candidates: Candidate[];
  seen: Set<string>;
  /** All posts seen on any page; undefined before one was loaded. */
  shown?: Set<string>;
}

/** Yields posts, and returns whether the account is logged in. */
type Search = AsyncGenerator<Candidate, boolean>;

/** Yields each post as soon as it is found, and continues searching only when the next one is requested. */
export async function* discoverPosts(work: InstagramWork, max: number): AsyncGenerator<Candidate> {
  const { engagedPostIds, repliedPostIds, evaluatedPostIds } = loadState(work.stateFile);
  const discovery: Discovery = {
    work,
    own: instagramHandle(work.config.instagramHandle),
    max,
    candidates: [],
    seen: new Set([
      ...Object.keys(repliedPostIds),
      ...Object.keys(evaluatedPostIds),
      ...engagedPostIds,
      ...(work.config.excludeIds ?? []),
    ]),
  };
  try {
    yield* discover(discovery);
  } finally {
    const { shown, candidates } = discovery;
    if (shown) work.emit('yield', { scraped: 0, filtered: candidates.length });
  }
}

async function* discover(discovery: Discovery): AsyncGenerator<Candidate> {
  const { work, candidates } = discovery;
  const { config, stateFile, pages, emit } = work;
  const tags = toInstagramHashtags(config.hashtags);
  watchSeeds(discovery);
  const watched = watchlistEntries(loadState(stateFile));
  if (tags.length === 0 && watched.length === 0) {
    return say(work, 'No hashtags or watched profiles configured.', 'warn');
  }
  if (config.shouldStop?.()) return;
  await qualifyProfiles(work, watched);

  const isLoggedIn =
    (yield* checkWatched(discovery)) &&
    (config.instagramAutoWatch === false || tags.length === 0 || (yield* followHashtag(discovery, tags)));
  if (!isLoggedIn) {
    say(work, 'Login wall hit — need to log in first.', 'warn');
    return void emit('status', 'needs-login');
  }
  const blocked = pages.noPageReason();
  say(
    work,
    blocked
      ? `Discovery skipped — ${blocked}. Retry when the applicable budget has capacity.`
      : `Discovery done: ${discovery.shown?.size ?? 0} raw post(s), ${candidates.length} eligible candidate(s), ${pages.used()} navigation(s), ${pages.left()} left today.`,
  );
}

/** The profiles in the agent's settings are always watched. */
function watchSeeds({ work: { config, stateFile }, own }: Discovery): void {
  changeState(stateFile, (state) => {
    for (const seed of config.instagramSeedProfiles) {
      const handle = instagramHandle(seed);
      if (!handle || handle === own || Object.hasOwn(state.removedHandles, handle)) continue;
      upsertWatchProfile(state, { handle, pinned: true, source: 'manual' }, config.instagramWatchlistMax);
    }
  });
}

const isEnough = ({ work, candidates, max }: Discovery) =>
  candidates.length >= max || work.config.shouldStop?.() === true;

async function* checkWatched(discovery: Discovery): Search {
  const { work } = discovery;
  const state = loadState(work.stateFile);
  const due = dueWatchProfiles(state, work.config)
    .filter(({ handle }) => mayCommentOn(discovery, handle))
    .slice(0, MAX_CHECKS);
  const unknown = due.length < MAX_CHECKS ? neverRead(state) : undefined;
  const profiles = unknown ? [...due, unknown] : due;
  if (profiles.length > 0) say(work, `Checking ${profiles.length} curated profile(s) first.`);
  for (const profile of profiles) {
    if (isEnough(discovery) || !work.pages.has(1, RESERVE)) break;
    if (!(yield* check(discovery, profile))) return false;
  }
  return true;
}

async function* check(discovery: Discovery, profile: WatchProfile, seed?: ReadPost): Search {
  const { work } = discovery;
  const { grid, needsLogin, candidates } = await inspectProfile(work, profile, {
    seed,
    mayCommentOn: (handle) => mayCommentOn(discovery, handle),
  });
  if (grid) observe(discovery, grid);
  if (needsLogin) return false;
  for (const candidate of candidates) {
    if (!accept(discovery, candidate)) continue;
    work.pages.isCurating = false;
    yield candidate;
  }
  return true;
}

/** Reads new posts of a hashtag, to find new people. */
async function* followHashtag(discovery: Discovery, tags: string[]): Search {
  const { work } = discovery;
  const { pages } = work;
  if (isEnough(discovery) || !pages.has(2, RESERVE)) return true;
  pages.isCurating = true;
  try {
    if (!pages.has(2, RESERVE)) {
      const left = pages.curationLeft();
      say(
        work,
        `Skipping profile discovery — today's curation budget is spent (${left} pages left). Checking curated people only.`,
      );
      return true;
    }
    const tag = nextTag(discovery, tags);
    say(work, `🔎 Discovering profiles from #${tag}...`);
    if (!pages.take(RESERVE)) return true;
    observe(discovery, []);
    const grid = await instagram.readTag(work.page, tag);
    if (!grid) return false;
    await assertLanguage(work.page, work.platform, 'instagram');
    const { found } = await readScrollingList(grid, {
      keyOf: ({ id }) => id,
      fresh(some) {
        observe(discovery, some);
        return some.filter(({ id }) => !discovery.seen.has(id));
      },
      further: () => instagram.readFurtherPosts(work.page),
      mayGoOn: () => !isEnough(discovery),
      enough: MAX_SEEDS,
    });
    return yield* meetAuthors(discovery, found.slice(0, MAX_SEEDS), tag);
  } finally {
    pages.isCurating = false;
  }
}

/** Each search takes another hashtag. The more posts the user turned down, the further it moves on. */
function nextTag({ work, max }: Discovery, tags: string[]): string {
  const passedOver = Math.floor((work.config.excludeIds?.length ?? 0) / Math.max(1, max));
  let index = 0;
  changeState(work.stateFile, (state) => {
    index = (state.hashtagOffset + passedOver) % tags.length;
    state.hashtagOffset = (index + 1) % tags.length;
  });
  return tags[index];
}

async function* meetAuthors(discovery: Discovery, grid: instagram.GridPost[], tag: string): Search {
  const { work, seen } = discovery;
  const { pages } = work;
  const tried = new Set<string>();
  const max = Math.max(MIN_NEW, work.config.commentsPerCycle);
  for (const { id, url } of grid) {
    if (isEnough(discovery) || tried.size >= max || !pages.has(2, RESERVE)) break;
    if (seen.has(id) || !pages.take(RESERVE)) continue;
    const post = await instagram.readPost(work.page, url);
    const handle = instagramHandle(post?.author);
    if (!post || !handle || tried.has(handle)) continue;
    // Skips authors who write instructions for models, and authors who must be left alone for now: when they
    // may get a comment again, this post will be old.
    if (hasSecurityThreat(post.caption) || !mayCommentOn(discovery, handle)) {
      setAside(work, id);
      continue;
    }
    tried.add(handle);
    const profile = adopt(work, handle, { sourceHashtag: tag, seedCaption: post.caption });
    const seed = { ...post, id, image: await captureOpenPost(work) };
    if (!(yield* check(discovery, profile, seed))) return false;
    // From here on, pages count as spent on new people again. This was off while the post that was found was
    // commented on.
    pages.isCurating = true;
  }
  return true;
}

/** Whether the account may comment on this person's posts, as far as the agent knows. */
function mayCommentOn({ work, own }: Discovery, author: string, postUrl?: string): boolean {
  const state = loadState(work.stateFile);
  return (
    author !== own &&
    isWanted(state, author) &&
    !isCoolingDown(state, author, work.config) &&
    state.profileWatchlist[author]?.status !== 'paused' &&
    !isTaken(work, ANSWERS, { author, postUrl }, own)
  );
}

/** Puts a new person on the watchlist. If the list is full, only this run knows them. */
function adopt(work: InstagramWork, handle: string, found: Partial<WatchProfile>): WatchProfile {
  let adopted: WatchProfile | undefined;
  changeState(work.stateFile, (state) => {
    adopted = upsertWatchProfile(state, { ...found, handle }, work.config.instagramWatchlistMax);
  });
  return adopted ?? { ...newProfile(handle), ...found };
}

/** Accepts a post as a candidate, or logs why not. */
function accept(discovery: Discovery, candidate: Candidate): boolean {
  const { work, seen, candidates } = discovery;
  const { id, url, author, caption, postedAt } = candidate;
  // The profile also shows joint posts with other people.
  if (seen.has(id) || !mayCommentOn(discovery, author, url)) return false;
  const objection =
    (!isSuitableCaption(caption) && 'skipped unsuitable or low-content caption') ||
    (!isRecent(postedAt, work.config.instagramMaxPostAgeDays) && 'post date missing or outside age limit');
  if (objection) {
    say(work, `@${author}: ${objection}.`);
    return false;
  }
  seen.add(id);
  candidates.push(candidate);
  return true;
}

function observe(discovery: Discovery, grid: instagram.GridPost[]): void {
  const shown = discovery.shown ?? new Set<string>();
  const before = shown.size;
  for (const { id } of grid) shown.add(id);
  discovery.shown = shown;
  discovery.work.emit('yield', { scraped: shown.size - before, filtered: 0 });
}
