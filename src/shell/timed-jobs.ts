// Work that happens by the clock. Each service brings its own jobs; none may stop the others.

import { Cron } from 'croner';
import type { TimedJob } from '../engine/engine.ts';

/** Each run waits until `isReady` resolves. Gives a function that ends all jobs. */
export function startTimedJobs(jobs: TimedJob[], isReady?: () => Promise<void>): () => void {
  const timers = jobs.flatMap(({ name, at, firstAfter, run }) => {
    let running = false;
    const once = async () => {
      if (running) return;
      running = true;
      try {
        if (isReady) await isReady();
        await run();
      } catch (error) {
        console.error(`[${name}] ${(error as Error).message}`);
      } finally {
        running = false;
      }
    };
    const cron = new Cron(at, { unref: true }, once);
    const first = firstAfter === undefined ? undefined : setTimeout(once, firstAfter).unref();
    return () => {
      cron.stop();
      clearTimeout(first);
    };
  });
  return () => {
    for (const stop of timers) stop();
  };
}
