// Finds posts to comment on: first by people whom the agent watches, then by people whom its hashtags lead to.
// The home feed is no source: it holds friends and family.

import { instagramHandle, toInstagramHashtags, type WatchProfile } from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { collectEngagedInstagramUsers } from '../../store/store.ts';
import { hasSecurityThreat } from '../common/common.ts';
import { isRecent, isSuitableCaption } from './captions.ts';
import {
  type Candidate,
  captureOpenPost,
  type Inspection,
  inspectProfile,
  type ReadPost,
} from './inspection.ts';
import type { Pages } from './pages.ts';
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

/** Pages that stay free for the post that is found and its comment. */
export const RESERVE = 2;
const MOST_CHECKS = 2;
const MOST_NEW = 2;
const MOST_SEEDS = 9;

export interface DiscoveryOptions {
  pages: Pages;
  /** Posts that are enough. */
  most: number;
  /** Nothing more is needed. */
  isOver(): boolean;
  /** Gets each post as soon as it is found; the search waits for it. */
  onCandidate?(candidate: Candidate): Promise<void>;
}

interface Discovery extends DiscoveryOptions {
  work: InstagramWork;
  own: string;
  /** Whom other agents of this account commented on lately. */
  metByOthers: string[];
  candidates: Candidate[];
  seen: Set<string>;
  /** Posts that any page showed; undefined before one was loaded. */
  shown?: Set<string>;
}

export interface Discovered {
  candidates: Candidate[];
  needsLogin?: boolean;
  /** Why not one page could be loaded. */
  blocked?: string;
}

export async function discoverCandidates(
  work: InstagramWork,
  options: DiscoveryOptions,
): Promise<Discovered> {
  const { engagedPostIds, repliedPostIds, evaluatedPostIds } = loadState(work.stateFile);
  const own = instagramHandle(work.config.instagramHandle);
  const discovery: Discovery = {
    ...options,
    work,
    own,
    metByOthers: metByOthers(work, own),
    candidates: [],
    seen: new Set([
      ...Object.keys(repliedPostIds),
      ...Object.keys(evaluatedPostIds),
      ...engagedPostIds,
      ...(work.config.excludeIds ?? []),
    ]),
  };
  try {
    return await discover(discovery);
  } finally {
    // Before any filter: whoever reads it learns whether the site could still be read.
    const { shown, candidates } = discovery;
    if (shown) work.emit('yield', { scraped: shown.size, filtered: candidates.length });
  }
}

/** To people they are one and the same. */
function metByOthers({ store, agentId, config }: InstagramWork, own: string): string[] {
  const met = collectEngagedInstagramUsers(store, own, agentId);
  return met.filter(({ at }) => isRecent(at, config.instagramAuthorCooldownDays)).map(({ handle }) => handle);
}

async function discover(discovery: Discovery): Promise<Discovered> {
  const { work, pages, candidates } = discovery;
  const { config, stateFile } = work;
  const tags = toInstagramHashtags(config.hashtags);
  watchSeeds(discovery);
  const watched = watchlistEntries(loadState(stateFile));
  if (tags.length === 0 && watched.length === 0) {
    say(work, 'No hashtags or watched profiles configured.', 'warn');
    return { candidates };
  }
  if (discovery.isOver()) return { candidates };
  await qualifyProfiles(work, watched);

  const isLoggedIn =
    (await checkWatched(discovery)) &&
    (config.instagramAutoWatch === false || tags.length === 0 || (await followHashtag(discovery, tags)));
  if (!isLoggedIn) return { candidates, needsLogin: true };

  const blocked = pages.used() === 0 ? pages.blockedReason(1, RESERVE) : '';
  say(
    work,
    blocked
      ? `Discovery skipped — ${blocked}. Retry when the applicable budget has capacity.`
      : `Discovery done: ${discovery.shown?.size ?? 0} raw post(s), ${candidates.length} eligible candidate(s), ${pages.used()} navigation(s), ${pages.left()} left today.`,
  );
  return { candidates, blocked };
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

const isEnough = ({ candidates, most, isOver }: Discovery) => candidates.length >= most || isOver();

/** False when the site wants a login first. */
async function checkWatched(discovery: Discovery): Promise<boolean> {
  const { work, pages } = discovery;
  const state = loadState(work.stateFile);
  const due = dueWatchProfiles(state, work.config)
    .filter(({ handle }) => !discovery.metByOthers.includes(handle))
    .slice(0, MOST_CHECKS);
  const unknown = due.length < MOST_CHECKS ? neverRead(state) : undefined;
  const profiles = unknown ? [...due, unknown] : due;
  if (profiles.length > 0) say(work, `Checking ${profiles.length} curated profile(s) first.`);
  for (const profile of profiles) {
    if (isEnough(discovery) || !pages.has(1, RESERVE)) break;
    if (!(await check(discovery, profile))) return false;
  }
  return true;
}

async function check(discovery: Discovery, profile: WatchProfile, seed?: ReadPost): Promise<boolean> {
  const { work, pages, onCandidate } = discovery;
  const inspection: Inspection = await inspectProfile(work, profile, {
    pages,
    reserve: RESERVE,
    seed,
    mayHear: (handle) => mayHear(discovery, handle),
    ...(onCandidate && { onPost: (candidate: Candidate) => offer(discovery, candidate) }),
  });
  if (inspection.grid) observe(discovery, inspection.grid);
  if (inspection.needsLogin) return false;
  if (!onCandidate) for (const candidate of inspection.candidates) await offer(discovery, candidate);
  return true;
}

/** The first posts of a hashtag lead to people, of whom some are new. False when the site wants a login first. */
async function followHashtag(discovery: Discovery, tags: string[]): Promise<boolean> {
  const { work, pages } = discovery;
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
    observe(discovery, grid);
    return await meetAuthors(discovery, grid.slice(0, MOST_SEEDS), tag);
  } finally {
    pages.isCurating = false;
  }
}

/** Each search takes another one. Who keeps passing posts over gets on faster. */
function nextTag({ work, most }: Discovery, tags: string[]): string {
  const passedOver = Math.floor((work.config.excludeIds?.length ?? 0) / Math.max(1, most));
  let index = 0;
  changeState(work.stateFile, (state) => {
    index = (state.hashtagOffset + passedOver) % tags.length;
    state.hashtagOffset = (index + 1) % tags.length;
  });
  return tags[index];
}

async function meetAuthors(discovery: Discovery, grid: instagram.GridPost[], tag: string): Promise<boolean> {
  const { work, pages, seen } = discovery;
  const tried = new Set<string>();
  for (const { id, url } of grid) {
    if (isEnough(discovery) || tried.size >= MOST_NEW || !pages.has(2, RESERVE)) break;
    if (seen.has(id) || !pages.take(RESERVE)) continue;
    const post = await instagram.readPost(work.page, url);
    const handle = instagramHandle(post?.author);
    // Who writes to models instead of people is not worth knowing.
    if (!post || !handle || tried.has(handle) || hasSecurityThreat(post.caption)) continue;
    if (!mayHear(discovery, handle)) continue;
    tried.add(handle);
    const profile = adopt(work, handle, { sourceHashtag: tag, seedCaption: post.caption });
    const seed = { ...post, id, image: await captureOpenPost(work) };
    if (!(await check(discovery, profile, seed))) return false;
    // A post that was found and commented on was no discovery.
    pages.isCurating = true;
  }
  return true;
}

/** Whether the account may comment on what this person posts, as far as it knows them. */
function mayHear({ work, own, metByOthers }: Discovery, handle: string): boolean {
  const state = loadState(work.stateFile);
  return (
    handle !== own &&
    !metByOthers.includes(handle) &&
    isWanted(state, handle) &&
    !isCoolingDown(state, handle, work.config) &&
    state.profileWatchlist[handle]?.status !== 'paused'
  );
}

/** Where the list has no room for a newcomer, only this run knows them. */
function adopt(work: InstagramWork, handle: string, found: Partial<WatchProfile>): WatchProfile {
  let adopted: WatchProfile | undefined;
  changeState(work.stateFile, (state) => {
    adopted = upsertWatchProfile(state, { ...found, handle }, work.config.instagramWatchlistMax);
  });
  return adopted ?? { ...newProfile(handle), ...found };
}

/** Takes a post as a candidate, or says why not. */
async function offer(discovery: Discovery, candidate: Candidate): Promise<void> {
  const { work, seen, pages, candidates, onCandidate } = discovery;
  const { id, author, caption, postedAt } = candidate;
  // People also show what they posted together with others.
  if (seen.has(id) || !mayHear(discovery, author)) return;
  if (!isSuitableCaption(caption)) {
    return say(work, `@${author}: skipped unsuitable or low-content caption.`);
  }
  if (!isRecent(postedAt, work.config.instagramMaxPostAgeDays)) {
    return say(work, `@${author}: post date missing or outside age limit.`);
  }
  seen.add(id);
  candidates.push(candidate);
  pages.isCurating = false;
  await onCandidate?.(candidate);
}

function observe(discovery: Discovery, grid: instagram.GridPost[]): void {
  discovery.shown ??= new Set();
  for (const { id } of grid.slice(0, MOST_SEEDS)) discovery.shown.add(id);
}
