// Changes to profiles during a run. If the user pauses or removes a profile in the meantime, the user's
// change wins.

import type { WatchProfile } from '../../shared/shared.ts';
import type { InstagramWork } from './settings.ts';
import { changeState } from './state.ts';
import { upsertWatchProfile } from './watchlist.ts';

type Watching = Pick<InstagramWork, 'stateFile' | 'config'>;

/**
 * Stores what was found out about a profile, and returns its current version. If the list is full, only this
 * run knows the profile.
 */
export function recordProfile(
  { stateFile, config }: Watching,
  profile: WatchProfile,
  changes: Partial<WatchProfile>,
): WatchProfile {
  let stored: WatchProfile = { ...profile, ...changes };
  changeState(stateFile, (state) => {
    const { handle } = profile;
    const known = state.profileWatchlist[handle];
    if (Object.hasOwn(state.removedHandles, handle)) {
      stored = { ...stored, status: 'paused' };
      return;
    }
    const isPaused = known?.status === 'paused';
    const kept = known ? { ...changes, ...(isPaused && { status: known.status }), handle } : stored;
    stored = upsertWatchProfile(state, kept, config.instagramWatchlistMax) ?? stored;
  });
  return stored;
}

/**
 * Records a profile that does not fit, and removes it from the list unless the user added it. It is left
 * alone for a month.
 */
export function rejectProfile(
  work: Watching,
  profile: WatchProfile,
  changes: Partial<WatchProfile>,
  { keep = false } = {},
): WatchProfile {
  const rejected = recordProfile(work, profile, { ...changes, status: 'inactive' });
  changeState(work.stateFile, (state) => {
    const { handle, source, pinned, status } = rejected;
    state.rejectedHandles[handle] = new Date().toISOString();
    // A profile that the user paused stays on the list, or it would be found again and commented on.
    if (!keep && source === 'auto' && !pinned && status !== 'paused') delete state.profileWatchlist[handle];
  });
  return rejected;
}
