// The list of people whose posts the agent comments on: who is on it, who leaves it when it is full, and who
// is looked at next.

import {
  DAY,
  type InstagramState,
  type Iso,
  instagramHandle,
  momentOf,
  type WatchProfile,
} from '../../shared/shared.ts';

/** People with this score are looked at every day. */
const GREAT_FIT = 80;
const LONGEST_PAUSE = 2 * DAY;

type Watching = Required<
  Pick<InstagramState, 'profileWatchlist' | 'removedHandles' | 'rejectedHandles' | 'interactedUsersAt'>
>;
type Profiles = Watching['profileWatchlist'];

export function watchlistEntries({ profileWatchlist }: Pick<Watching, 'profileWatchlist'>): WatchProfile[] {
  return Object.values(profileWatchlist).filter((profile) => instagramHandle(profile?.handle) !== '');
}

/**
 * Adds a profile to the list, or changes the given fields of a known one. Returns the stored profile;
 * undefined if the list is full.
 */
export function upsertWatchProfile(
  state: Watching,
  changes: Partial<WatchProfile> & { handle: string },
  max: number,
): WatchProfile | undefined {
  const handle = instagramHandle(changes.handle);
  if (!handle) return undefined;
  const known = state.profileWatchlist[handle];
  // Fields that a page did not show keep their value. Only `qualifiedAt` can be cleared.
  const given = Object.fromEntries(
    Object.entries(changes).filter(([name, value]) => value != null || name === 'qualifiedAt'),
  );
  state.profileWatchlist[handle] = {
    ...newProfile(handle),
    ...known,
    ...given,
    handle,
    addedAt: known?.addedAt ?? given.addedAt ?? new Date().toISOString(),
  };
  makeRoom(state, max);
  return state.profileWatchlist[handle];
}

export function newProfile(handle: string): WatchProfile {
  const now = new Date().toISOString();
  return {
    handle,
    status: 'pending',
    qualifiedAt: null,
    qualificationContext: '',
    qualificationScheduleVersion: 0,
    pinned: false,
    source: 'auto',
    sourceHashtag: '',
    score: null,
    scoreReasoning: '',
    bio: '',
    avatarUrl: '',
    followerCount: null,
    followingCount: null,
    postCount: null,
    medianEngagement: null,
    addedAt: now,
    lastCheckedAt: null,
    nextCheckAt: now,
    lastRelevantPostAt: null,
    lastCommentedAt: null,
    consecutiveEmptyChecks: 0,
  };
}

/**
 * Removes the least promising profiles from a full list. Pinned ones stay. Paused ones are removed last,
 * because the agent would find them again and add them as active.
 */
function makeRoom(state: Watching, max: number): void {
  const entries = watchlistEntries(state);
  const leaving = entries
    .filter(({ pinned }) => !pinned)
    .sort(
      (one, other) =>
        Number(one.status === 'paused') - Number(other.status === 'paused') ||
        (one.score ?? -1) - (other.score ?? -1) ||
        momentOf(one.lastRelevantPostAt) - momentOf(other.lastRelevantPostAt),
    );
  for (const { handle } of leaving.slice(0, Math.max(0, entries.length - max))) {
    delete state.profileWatchlist[handle];
  }
}

export interface CooldownSettings {
  instagramAuthorCooldownDays: number;
}

/** True while the agent leaves a person alone after a comment. */
export function isCoolingDown(
  { interactedUsersAt }: Pick<Watching, 'interactedUsersAt'>,
  handle: string,
  { instagramAuthorCooldownDays: days }: CooldownSettings,
): boolean {
  return Date.now() - momentOf(interactedUsersAt[handle]) < days * DAY;
}

/** True unless the user or the model has turned the person down. */
export function isWanted(
  { removedHandles, rejectedHandles }: Pick<Watching, 'removedHandles' | 'rejectedHandles'>,
  handle: string,
): boolean {
  return !Object.hasOwn(removedHandles, handle) && !Object.hasOwn(rejectedHandles, handle);
}

/** A check that is further away than the longest pause was planned before the clock was set back. */
function isDue(nextCheckAt: Iso): boolean {
  const left = momentOf(nextCheckAt) - Date.now();
  return left <= 0 || left > LONGEST_PAUSE;
}

/** The people to look at now, the most promising first. */
export function dueWatchProfiles(state: Watching, cooldown: CooldownSettings): WatchProfile[] {
  return watchlistEntries(state)
    .filter(
      ({ handle, status, qualifiedAt, nextCheckAt }) =>
        status === 'active' &&
        qualifiedAt &&
        isWanted(state, handle) &&
        isDue(nextCheckAt) &&
        !isCoolingDown(state, handle, cooldown),
    )
    .sort(
      (one, other) =>
        Number(other.pinned) - Number(one.pinned) ||
        (other.score ?? 0) - (one.score ?? 0) ||
        momentOf(one.nextCheckAt) - momentOf(other.nextCheckAt),
    );
}

/**
 * The person without any data whose last attempt was longest ago, so that an empty page does not block the
 * others.
 */
export function neverRead(state: Watching): WatchProfile | undefined {
  return watchlistEntries(state)
    .filter(
      ({ handle, status, qualifiedAt, bio, nextCheckAt }) =>
        !qualifiedAt && !bio && status !== 'paused' && isDue(nextCheckAt) && isWanted(state, handle),
    )
    .sort((one, other) => momentOf(one.lastCheckedAt) - momentOf(other.lastCheckedAt))
    .at(0);
}

/** The handles shown to the user as next. */
export function nextUp(state: Watching, cooldown: CooldownSettings): string[] {
  return watchlistEntries(state)
    .filter(
      ({ handle, status, qualifiedAt }) =>
        status === 'active' && qualifiedAt && !isCoolingDown(state, handle, cooldown),
    )
    .sort(
      (one, other) =>
        Number(other.pinned) - Number(one.pinned) ||
        momentOf(one.nextCheckAt) - momentOf(other.nextCheckAt) ||
        (other.score ?? 0) - (one.score ?? 0),
    )
    .slice(0, 2)
    .map(({ handle }) => handle);
}

/** When to look at a profile again, counted from now. */
export function nextProfileCheck({ score }: Pick<WatchProfile, 'score'>): Iso {
  return new Date(Date.now() + ((score ?? 0) >= GREAT_FIT ? DAY : LONGEST_PAUSE)).toISOString();
}

/**
 * Plans the first check of profiles from earlier versions, and has people judged again when their rejection
 * expires.
 */
export function afterUpdate(stored: unknown, rejectedHandles: Record<string, Iso>): Profiles {
  const profiles = { ...(stored as Profiles | undefined) };
  for (const [handle, profile] of Object.entries(profiles)) {
    const { status, qualifiedAt, qualificationScheduleVersion } = profile ?? {};
    if (!qualifiedAt) continue;
    if (status === 'active' && !qualificationScheduleVersion) {
      const nextCheckAt = new Date().toISOString();
      profiles[handle] = { ...profile, nextCheckAt, qualificationScheduleVersion: 1 };
    } else if (status === 'inactive' && !Object.hasOwn(rejectedHandles, handle)) {
      profiles[handle] = { ...profile, qualifiedAt: null, status: 'pending' };
    }
  }
  return profiles;
}
