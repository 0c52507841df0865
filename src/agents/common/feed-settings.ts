// X and Threads ask for the same settings, and one module serves several kinds of agents on each.

import type { RunOptions } from '../../engine/engine.ts';
import { type Agent, type FeedConfig, HOUR } from '../../shared/shared.ts';

/** Settings that follow from the kind of agent and from this run, not from the user's form. */
export function feedSettings(
  { platform, postFreqHrs }: Agent,
  { force = false }: RunOptions,
): Pick<FeedConfig, 'mode' | 'postIntervalMs' | 'force'> {
  const mode = /-(post|reply)$/.exec(platform ?? '')?.[1] as 'post' | 'reply' | undefined;
  return { mode: mode ?? 'both', postIntervalMs: (postFreqHrs || 4) * HOUR, force };
}
