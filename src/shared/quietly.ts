// For work beside the main thing: what goes wrong in it stops nobody, but leaves a trace.

import { messageOf } from './or-refusal.ts';

/** What was told last, by what was tried: a file that stays broken is not told about with each line of a log. */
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

/** For failures that are noticed elsewhere. */
export function leaveTrace(what: string, error: unknown): void {
  const message = messageOf(error);
  if (told.get(what) !== message) console.warn(`[${what}] ${message}`);
  told.set(what, message);
}
