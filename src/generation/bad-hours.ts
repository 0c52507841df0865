// A model can have a bad hour, in which nothing that it writes is usable. A text that still fails after that
// time is given up.

import type { Ms } from '../shared/shared.ts';

const LONGEST_MS = 3 * 60 * 60_000;

/** The key `of` names the agent and what its text should answer. */
export function createBadHours() {
  const begun = new Map<string, Ms>();
  const mayPass = (of: string) => Date.now() - (begun.get(of) ?? 0) <= LONGEST_MS;
  return {
    /** Whether the model first failed at this text only a short while ago, and may try again. */
    mayPass,
    /** Notes a failure, and tells whether the text should be given up. */
    isHopeless(of: string): boolean {
      begun.getOrInsert(of, Date.now());
      return !mayPass(of);
    },
    end: (of: string) => void begun.delete(of),
  };
}
