// Texts that the user sent, but that could not go out at that moment.

import type { Ms } from './records/records.ts';
import { HOUR } from './time.ts';

/**
 * A text that has waited for hours goes out only during the day: people do not write to strangers at night.
 */
export function mayLeaveLate(sentAt: Ms, now = new Date()): boolean {
  const isFresh = now.getTime() - sentAt < 2 * HOUR;
  return isFresh || (now.getHours() >= 8 && now.getHours() < 20);
}
