// Detects work that hangs. The main sign is silence: if the browser does not answer, each call waits for its
// own time limit, so the run neither fails nor ends. A limit for the total time alone would have to allow for
// the slowest healthy run.

import { MINUTE } from '../shared/shared.ts';

export interface WatchLimits {
  /** The longest time without progress. */
  silenceMs: number;
  /** The longest time in total, even if the work reports progress. */
  totalMs: number;
  tickMs: number;
}

export const WATCH_LIMITS: WatchLimits = { silenceMs: 4 * MINUTE, totalMs: 15 * MINUTE, tickMs: 15_000 };

export interface Hung {
  reason: 'stalled' | 'hard-cap';
  /** Milliseconds since the start. */
  ms: number;
  /** Resolves when the work ends after all. */
  ended: Promise<void>;
}

/**
 * Returns undefined when the work ended normally. `work` must not reject, and must call `progress` regularly.
 */
export async function watch(
  work: (progress: () => void) => Promise<void>,
  limits: WatchLimits,
): Promise<Hung | undefined> {
  const start = performance.now();
  let lastSign = start;
  let done = false;
  const ended = work(() => {
    lastSign = performance.now();
  }).then(() => {
    done = true;
  });

  const { promise: hung, resolve: giveUp } = Promise.withResolvers<Hung>();
  const tick = setInterval(() => {
    const now = performance.now();
    const ms = Math.round(now - start);
    if (now - start > limits.totalMs) giveUp({ reason: 'hard-cap', ms, ended });
    else if (now - lastSign > limits.silenceMs) giveUp({ reason: 'stalled', ms, ended });
  }, limits.tickMs);

  const result = await Promise.race([ended, hung]);
  clearInterval(tick);
  return done || !result ? undefined : result;
}

/** The longest possible time for a timer. With more, it would fire immediately. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Waits for this time at most, which can be `Infinity`. True when the promise resolved or rejected. */
export async function settlesWithin(promise: Promise<unknown>, ms: number): Promise<boolean> {
  const { promise: late, resolve } = Promise.withResolvers<boolean>();
  const timer = ms <= LONGEST_TIMER_MS ? setTimeout(resolve, ms, false) : undefined;
  const settled = promise.then(
    () => true,
    () => true,
  );
  const inTime = await Promise.race([settled, late]);
  clearTimeout(timer);
  return inTime;
}
