// Waiting for something on a page by looking again and again: what the browser offers for that does not
// work reliably in a view that nobody sees.

import { setTimeout as pause } from 'node:timers/promises';

/** The first answer that is something, or undefined when the time is up. */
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
