// Detects pages that refuse to be left, run after run, and then rebuilds the view.

import { isNavigationAbort } from './navigation.ts';

interface StreakOptions {
  recycle(reason: 'nav-aborted'): Promise<unknown>;
  log(level: 'warn' | 'error', msg: string): void;
  /** How many runs in a row must end in an aborted load before the view is rebuilt. */
  threshold?: number;
}

export interface NavAbortStreak {
  /** Counts a finished run. True when the view was rebuilt. */
  record(error: unknown, run: { usedBrowser: boolean }): Promise<boolean>;
}

export const navAbortStreak = {
  /** All agents share one counter, because they share the view. */
  create({ recycle, log, threshold = 2 }: StreakOptions): NavAbortStreak {
    let streak = 0;
    return {
      async record(error, { usedBrowser }) {
        if (!usedBrowser) return false;
        streak = isNavigationAbort(error) ? streak + 1 : 0;
        if (streak < threshold) return false;
        const runs = streak;
        streak = 0;
        log(
          'warn',
          `The agent browser cancelled page loads on ${runs} runs in a row. Rebuilding it (your logins are kept).`,
        );
        try {
          await recycle('nav-aborted');
          return true;
        } catch (failure) {
          log('error', `Could not rebuild the agent browser: ${(failure as Error).message}`);
          return false;
        }
      },
    };
  },
};
