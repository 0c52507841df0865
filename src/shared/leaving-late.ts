// What the user has sent, and what could not leave then.

import type { Ms } from './records/records.ts';
import { HOUR } from './time.ts';

/** What waits since yesterday leaves by day: nobody writes to strangers at night because a server works again. */
export function mayLeaveLate(sentAt: Ms, now = new Date()): boolean {
  const isFresh = now.getTime() - sentAt < 2 * HOUR;
  return isFresh || (now.getHours() >= 8 && now.getHours() < 20);
}
