// Looks at one person: who they are, whether the model finds them worth a relationship, and what they posted
// lately.

import { setTimeout as pause } from 'node:timers/promises';
import { capturePostImage, type PostImage } from '../../generation/generation.ts';
import { type Iso, instagramHandle, type WatchProfile } from '../../shared/shared.ts';
import { assertLanguage, instagram } from '../../sites/sites.ts';
import { isRecent } from './captions.ts';
import { RESERVE } from './pages.ts';
import { recordProfile, rejectProfile } from './profiles.ts';
import { qualifyProfiles } from './qualification.ts';
import { type InstagramWork, say } from './settings.ts';
import { changeState, loadState } from './state.ts';
import { nextProfileCheck } from './watchlist.ts';

const MAX_POSTS = 4;

/** A post that may be commented on. */
export interface Candidate {
  id: string;
  url: string;
  author: string;
  caption: string;
  /** The hashtag that led to the author; "watchlist" when none did. */
  hashtag: string;
  postedAt: Iso;
  /** What the agent knows about the author. */
  profile: WatchProfile;
  image: PostImage | null;
}

export interface ReadPost extends instagram.InstagramPost {
  id: string;
  image: PostImage | null;
}

export interface Inspection {
  /** Newest first. */
  candidates: Candidate[];
  /** The posts on the profile; undefined when its page was not loaded. */
  grid?: instagram.GridPost[];
  needsLogin?: true;
}

interface Options {
  /** The post that led to the profile: it is read already, and needs no second page. */
  seed?: ReadPost;
  /** Whether the account may comment on this person's posts now. */
  mayCommentOn(handle: string): boolean;
}

export async function inspectProfile(
  work: InstagramWork,
  watched: WatchProfile,
  options: Options,
): Promise<Inspection> {
  if (!work.pages.take(RESERVE)) return { candidates: [] };
  const page = await instagram.readProfile(work.page, watched.handle);
  if (page === 'login') return { candidates: [], grid: [], needsLogin: true };
  await assertLanguage(work.page, work.platform, 'instagram');
  if (!page) return { candidates: [], grid: [] };

  const { bio, avatarUrl, followers, following, posts, isPrivate, grid } = page;
  const read = recordProfile(work, watched, {
    bio,
    avatarUrl,
    followerCount: followers,
    followingCount: following,
    postCount: posts,
    lastCheckedAt: new Date().toISOString(),
  });
  if (isPrivate) {
    const nextCheckAt = nextProfileCheck(read);
    rejectProfile(work, read, { scoreReasoning: 'Private profile', nextCheckAt }, { keep: true });
    return { candidates: [], grid };
  }
  const [profile] = await qualifyProfiles(work, [read]);
  if (!profile.qualifiedAt || profile.status !== 'active') return { candidates: [], grid };
  if (!options.mayCommentOn(profile.handle)) {
    say(work, `@${profile.handle}: heard from this account lately, so their posts wait.`);
    return { candidates: [], grid };
  }
  return { candidates: await readLatest(work, profile, grid, options), grid };
}

interface Findings {
  candidates: Candidate[];
  /** Likes and comments of each post. */
  engagement: number[];
  unreadable: number;
  stale: number;
  undated: number;
}

async function readLatest(
  work: InstagramWork,
  profile: WatchProfile,
  grid: instagram.GridPost[],
  options: Options,
): Promise<Candidate[]> {
  const { evaluatedPostIds, repliedPostIds } = loadState(work.stateFile);
  const isNew = ({ id }: instagram.GridPost) =>
    !Object.hasOwn(evaluatedPostIds, id) && !Object.hasOwn(repliedPostIds, id);
  // A run comments on the first post it finds, while pages are left. For a draft, there should be several to
  // choose from.
  const isRun = work.gate.trigger === 'run';
  const latest = grid.filter((post) => !post.pinned && isNew(post)).slice(0, MAX_POSTS);
  const found: Findings = { candidates: [], engagement: [], unreadable: 0, stale: 0, undated: 0 };
  for (const [index, { id, url }] of latest.entries()) {
    if (work.config.shouldStop?.()) break;
    if (index > 0 && !isRun) await pause(3000 + Math.random() * 3000);
    const post = await readPost(work, { id, url }, options);
    if (post === 'no-pages') break;
    const candidate = consider(work, profile, url, post, found);
    if (!candidate) continue;
    found.candidates.push(candidate);
    if (isRun) break;
  }
  const candidates = found.candidates.sort((one, other) => other.postedAt.localeCompare(one.postedAt));
  recordProfile(work, profile, {
    medianEngagement: median(found.engagement),
    lastRelevantPostAt: candidates[0]?.postedAt ?? profile.lastRelevantPostAt,
    consecutiveEmptyChecks: candidates.length > 0 ? 0 : profile.consecutiveEmptyChecks + 1,
    nextCheckAt: nextProfileCheck(profile),
  });
  tell(work, profile, latest.length, found);
  return candidates;
}

async function readPost(
  work: InstagramWork,
  { id, url }: { id: string; url: string },
  { seed }: Options,
): Promise<ReadPost | 'no-pages' | undefined> {
  if (seed?.id === id) return seed;
  if (!work.pages.take(RESERVE)) return 'no-pages';
  const post = await instagram.readPost(work.page, url);
  return post && { ...post, id, image: await captureOpenPost(work) };
}

/** The picture of the open post, which costs no page. */
export function captureOpenPost({ page, config }: InstagramWork): Promise<PostImage | null> {
  return capturePostImage(page, { selector: instagram.postElement }, config);
}

/**
 * Yields the post as a candidate, unless it is old or has no date. Old posts are remembered, so that they are
 * not opened again.
 */
function consider(
  work: InstagramWork,
  profile: WatchProfile,
  url: string,
  post: ReadPost | undefined,
  found: Findings,
): Candidate | undefined {
  const { handle, sourceHashtag } = profile;
  const { instagramMaxPostAgeDays: days } = work.config;
  if (!post) {
    found.unreadable++;
    return undefined;
  }
  const { id, caption, author, postedAt, likes, comments, image } = post;
  if (!postedAt) {
    found.undated++;
    say(work, `@${handle}: could not verify this post's date, trying another post.`);
    return undefined;
  }
  if (!isRecent(postedAt, days)) {
    found.stale++;
    setAside(work, id);
    say(work, `@${handle}: post is older than ${days} days, trying another.`);
    return undefined;
  }
  if (likes !== null || comments !== null) found.engagement.push((likes ?? 0) + (comments ?? 0));
  return {
    id,
    url,
    caption,
    postedAt,
    profile,
    image,
    author: instagramHandle(author) || handle,
    hashtag: sourceHashtag || 'watchlist',
  };
}

/** Records a post that does not have to be opened again. */
export function setAside({ stateFile }: Pick<InstagramWork, 'stateFile'>, id: string): void {
  changeState(stateFile, ({ evaluatedPostIds }) => {
    evaluatedPostIds[id] = new Date().toISOString();
  });
}

function tell(work: InstagramWork, { handle }: WatchProfile, looked: number, found: Findings): void {
  const { candidates, unreadable, stale, undated } = found;
  const reasons = [
    looked === 0 && 'nothing new in the grid',
    unreadable > 0 && `${unreadable} post(s) unreadable`,
    stale > 0 && `${stale} older than the age limit`,
    undated > 0 && `${undated} with no readable date`,
  ].filter(Boolean);
  const why = candidates.length === 0 && reasons.length > 0 ? ` — ${reasons.join(', ')}` : '';
  say(work, `@${handle}: ${candidates.length} recent candidate(s)${why}.`);
}

export function median(counts: number[]): number | null {
  const sorted = counts.toSorted((one, other) => one - other);
  const middle = sorted.slice((sorted.length - 1) >> 1, (sorted.length >> 1) + 1);
  return middle.length > 0 ? middle.reduce((sum, count) => sum + count, 0) / middle.length : null;
}
