// Posts on which a comment failed today. The next run leaves them alone: one that takes no comments would stop it
// for good. They are no part of the agent's record, since nothing was published.

import { todayKey } from '../../shared/shared.ts';
import { type PostNames, postIdentityKeys } from './state.ts';

let day = '';
const failed = new Map<string, Set<string>>();

export function enterFailure(stateFile: string, post: PostNames): void {
  const keys = failedToday(stateFile);
  for (const key of postIdentityKeys(post)) keys.add(key);
}

export function hasFailed(stateFile: string, post: PostNames): boolean {
  const keys = failedToday(stateFile);
  return postIdentityKeys(post).some((key) => keys.has(key));
}

function failedToday(stateFile: string): Set<string> {
  const today = todayKey();
  if (day !== today) failed.clear();
  day = today;
  const keys = failed.get(stateFile) ?? new Set();
  failed.set(stateFile, keys);
  return keys;
}
