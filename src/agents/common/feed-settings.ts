// X and Threads ask for the same settings, and one module serves several kinds of agents on each.

import type { RunOptions } from '../../engine/engine.ts';
import { type Agent, type FeedConfig, HOUR } from '../../shared/shared.ts';

/** What belongs to this kind of agent and to this run, beside the settings that the user sees. */
export function feedSettings(
  { platform, postFreqHrs }: Agent,
  { force = false }: RunOptions,
): Pick<FeedConfig, 'mode' | 'postIntervalMs' | 'force'> {
  const mode = /-(post|reply)$/.exec(platform ?? '')?.[1] as 'post' | 'reply' | undefined;
  return { mode: mode ?? 'both', postIntervalMs: (postFreqHrs || 4) * HOUR, force };
}
