// The profiles that the agent watches.

import { instagramHandle, type WatchedHandle } from '../../shared/shared.ts';

const MAX_SEEDS = 30;

/** The profiles watched by the account's comment agents, then this agent's own. */
export function mergeInstagramDmWatchlist(
  watched: readonly WatchedHandle[],
  seeds: readonly string[] | null | undefined,
  ownHandle: string,
): WatchedHandle[] {
  const own = instagramHandle(ownHandle);
  const kept = new Map<string, WatchedHandle>();
  for (const profile of watched) {
    const handle = instagramHandle(profile.handle);
    if (handle && handle !== own) kept.set(handle, { ...profile, handle });
  }
  for (const handle of (seeds ?? []).map(instagramHandle).slice(0, MAX_SEEDS)) {
    if (handle && handle !== own && !kept.has(handle)) {
      kept.set(handle, { handle, pinned: true, source: 'agent-seed' });
    }
  }
  return [...kept.values()];
}
