// Work that is done at certain times. Each service provides its own jobs, and a job that fails does not stop
// the others.

import { Cron } from 'croner';
import type { TimedJob } from '../engine/engine.ts';

/** Each run waits until `isReady` resolves. Returns a function that stops all jobs. */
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
