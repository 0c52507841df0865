// Pauses in which the agent stays away from the site.

import { isSiteLimit } from '../../engine/engine.ts';
import { quietFromNow, quietMinutes, recordSiteLimit } from '../common/common.ts';
import type { InstagramWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

/** Runs the task. If the site limits the account during the task, the account rests. */
export async function withInstagramLimits<T>(
  work: Pick<InstagramWork, 'book' | 'ownAccount'>,
  task: () => Promise<T>,
): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (isSiteLimit(error)) recordSiteLimit(work, 'instagram');
    throw error;
  }
}

export function beginQuietTime(file: string): void {
  changeState(file, (state) => {
    state.quietUntil = quietFromNow();
  });
}

export function endQuietTime(file: string): void {
  changeState(file, (state) => {
    state.quietUntil = 0;
  });
}

/** Why no run searches now, after one that found nothing; undefined when it may. */
export function quietTime({ stateFile }: Pick<InstagramWork, 'stateFile'>): string | undefined {
  const minutes = quietMinutes(loadState(stateFile));
  return minutes > 0
    ? `Recently found nothing on-topic. Waiting ~${minutes} min before the next automatic search.`
    : undefined;
}
