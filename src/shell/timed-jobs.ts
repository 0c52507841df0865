// Work that is done at certain times. Each service provides its own jobs, and a job that fails does not stop
// the others.

import { Cron } from 'croner';
import type { TimedJob } from '../engine/engine.ts';
import { clockIsSet } from '../platform/platform.ts';

/** Each run waits until `isReady` resolves. */
export function startTimedJobs(jobs: TimedJob[], isReady?: () => Promise<void>) {
  const started = jobs.map(({ name, at, firstAfter, run }) => {
    let running = false;
    const once = async () => {
      if (running) return;
      running = true;
      try {
        await clockIsSet();
        if (isReady) await isReady();
        await run();
      } catch (error) {
        console.error(`[${name}] ${(error as Error).message}`);
      } finally {
        running = false;
      }
    };
    return { firstAfter, once, cron: new Cron(at, { unref: true }, once) };
  });
  return {
    /** Call this when the user has signed in, or was still signed in at the start. */
    signedIn() {
      for (const { firstAfter, once } of started) {
        if (firstAfter !== undefined) setTimeout(once, firstAfter).unref();
      }
    },
    stop() {
      for (const { cron } of started) cron.stop();
    },
  };
}
