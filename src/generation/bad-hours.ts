// Sometimes a model writes nothing usable for a while. A text is only given up if it still fails after that
// time.

import { HOUR, type Ms } from '../shared/shared.ts';

const LONGEST_MS = 3 * HOUR;

/** The key `of` identifies the agent and what its text answers. */
export function createBadHours() {
  const begun = new Map<string, Ms>();
  const mayPass = (of: string) => Date.now() - (begun.get(of) ?? 0) <= LONGEST_MS;
  return {
    /** Whether the first failure was recent, so that another try makes sense. */
    mayPass,
    /** Records a failure. True if the text should be given up. */
    isHopeless(of: string): boolean {
      begun.getOrInsert(of, Date.now());
      return !mayPass(of);
    },
    end: (of: string) => void begun.delete(of),
  };
}
