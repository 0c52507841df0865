// Texts that the user sent, but that could not go out at that moment.

import type { Ms } from './records/records.ts';
import { HOUR } from './time.ts';

/** A text that is this much late counts as delayed. */
export const DELAYED = 2 * HOUR;

/**
 * A text that has waited for hours goes out only during the day: people do not write to strangers at night.
 */
export function mayLeaveLate(sentAt: Ms, now = new Date()): boolean {
  const isFresh = now.getTime() - sentAt < DELAYED;
  return isFresh || (now.getHours() >= 8 && now.getHours() < 20);
}
