// Waits for something on a page by checking again and again. The browser's own functions for this do not work
// reliably in a page that is not visible.

import { setTimeout as pause } from 'node:timers/promises';

/** The first result that is truthy, or undefined when the time is over. */
export async function waitFor<T>(
  look: () => Promise<T | null | undefined | false>,
  { ms, everyMs = 300 }: { ms: number; everyMs?: number },
): Promise<T | undefined> {
  for (const end = Date.now() + ms; ; ) {
    const seen = await look();
    if (seen) return seen;
    if (Date.now() >= end) return undefined;
    await pause(everyMs);
  }
}
