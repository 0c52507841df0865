// Notices work that hangs. Silence is the main signal: a browser that does not answer lets every call
// wait out its own time, so a hung run neither fails nor ends, and a limit on the whole time alone would
// have to be long enough for the slowest healthy run.

export interface WatchLimits {
  /** The longest time without a sign of progress. */
  silenceMs: number;
  /** The longest time in all, whatever the work reports. */
  totalMs: number;
  tickMs: number;
}

export const WATCH_LIMITS: WatchLimits = { silenceMs: 4 * 60_000, totalMs: 15 * 60_000, tickMs: 15_000 };

export interface Hung {
  reason: 'stalled' | 'hard-cap';
  /** Time since the start. */
  ms: number;
  /** Settles when the work ends after all. */
  ended: Promise<void>;
}

/** Undefined when the work came to its end. It must not reject, and calls `progress` as it goes on. */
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

/** A timer cannot wait longer than this, and would ring at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** Waits at most so long, `Infinity` included; true when the promise settled, however it did. */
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
