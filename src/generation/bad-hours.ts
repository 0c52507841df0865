// A model can have a bad hour, in which it writes nothing usable to anybody. What it still gets wrong after that is
// given up.

import type { Ms } from '../shared/shared.ts';

const LONGEST_MS = 3 * 60 * 60_000;

/** `of` says for which agent a text was to be, and what it was to answer. */
export function createBadHours() {
  const begun = new Map<string, Ms>();
  const mayPass = (of: string) => Date.now() - (begun.get(of) ?? 0) <= LONGEST_MS;
  return {
    /** The model got it wrong a while ago. */
    mayPass,
    /** The model got it wrong again, or for the first time. */
    isHopeless(of: string): boolean {
      begun.getOrInsert(of, Date.now());
      return !mayPass(of);
    },
    end: (of: string) => void begun.delete(of),
  };
}
