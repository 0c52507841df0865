// For side jobs whose failure must not stop the main work, but should be visible on the console.

import { messageOf } from './or-refusal.ts';

/** The last error of each job. The same error is printed only once. */
const printed = new Map<string, string>();

/** Returns undefined when the work failed, and prints the error. `what` names what is missing now. */
export function tryOrLog<T>(what: string, work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    logFailure(what, error);
    return undefined;
  }
}

/** Prints an error that has already been handled. */
export function logFailure(what: string, error: unknown): void {
  const message = messageOf(error);
  if (printed.get(what) !== message) console.warn(`[${what}] ${message}`);
  printed.set(what, message);
}
