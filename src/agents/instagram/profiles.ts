// Changes to profiles during a run. If the user pauses or removes one in the meantime, that holds.

import type { WatchProfile } from '../../shared/shared.ts';
import type { InstagramWork } from './settings.ts';
import { changeState } from './state.ts';
import { upsertWatchProfile } from './watchlist.ts';

type Watching = Pick<InstagramWork, 'stateFile' | 'config'>;

/**
 * Stores what was found out about a profile, and gives it as it is now. If the list is full, only this run
 * knows it.
 */
export function enterProfile(
  { stateFile, config }: Watching,
  profile: WatchProfile,
  changes: Partial<WatchProfile>,
): WatchProfile {
  let entered: WatchProfile = { ...profile, ...changes };
  changeState(stateFile, (state) => {
    const { handle } = profile;
    const known = state.profileWatchlist[handle];
    if (Object.hasOwn(state.removedHandles, handle)) {
      entered = { ...entered, status: 'paused' };
      return;
    }
    const isPaused = known?.status === 'paused';
    const kept = known ? { ...changes, ...(isPaused && { status: known.status }), handle } : entered;
    entered = upsertWatchProfile(state, kept, config.instagramWatchlistMax) ?? entered;
  });
  return entered;
}

/**
 * Notes a profile that does not fit, and takes it off the list unless the user put it there. It is left alone
 * for a month.
 */
export function rejectProfile(
  work: Watching,
  profile: WatchProfile,
  changes: Partial<WatchProfile>,
  { keep = false } = {},
): WatchProfile {
  const rejected = enterProfile(work, profile, { ...changes, status: 'inactive' });
  changeState(work.stateFile, (state) => {
    const { handle, source, pinned, status } = rejected;
    state.rejectedHandles[handle] = new Date().toISOString();
    // A profile that the user paused stays on the list, or it would be found again and commented on.
    if (!keep && source === 'auto' && !pinned && status !== 'paused') delete state.profileWatchlist[handle];
  });
  return rejected;
}
