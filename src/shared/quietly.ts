// For work beside the main thing: a failure in it stops nothing else, but leaves a trace.

import { messageOf } from './or-refusal.ts';

/** The last failure of each kind of work: a file that stays broken is not reported again and again. */
const told = new Map<string, string>();

/** Undefined when the work failed; `what` says on the console what is missing now. */
export function quietly<T>(what: string, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    leaveTrace(what, error);
    return undefined;
  }
}

/** Prints a failure that is dealt with elsewhere. */
export function leaveTrace(what: string, error: unknown): void {
  const message = messageOf(error);
  if (told.get(what) !== message) console.warn(`[${what}] ${message}`);
  told.set(what, message);
}
