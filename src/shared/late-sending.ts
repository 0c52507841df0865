// Texts that the user sent, but that could not go out at that moment.

import type { Agent, Ms, ScheduledItem } from './records/records.ts';
import { DAY, HOUR } from './time.ts';

/** A text that is this much late counts as delayed. */
export const DELAYED = 2 * HOUR;

/**
 * A text that has waited for hours goes out during the day, since people do not write to strangers at night.
 * Who sent it early in the morning or late in the evening may only have the computer on then, so it also goes out
 * as early or as late as it was sent.
 */
export function mayLeaveLate(sentAt: Ms, now = new Date()): boolean {
  const isFresh = now.getTime() - sentAt < DELAYED;
  const [hour, sentHour] = [now, new Date(sentAt)].map(hourOfDay);
  return isFresh || (hour >= Math.min(8, sentHour) && hour < Math.max(20, sentHour + 1));
}

/** A day ends when the last people go to bed and the first get up: 2 AM is hour 26 of the day before. */
const hourOfDay = (at: Date): number => ((at.getHours() + 19) % 24) + 5;

/** Long enough for a weekend with a holiday. */
const MAX_WAIT = 4 * DAY;

/**
 * "Our course starts on Monday" is wrong a week later. So the user decides again about a text that has waited
 * for days, whatever it waited for.
 */
export const isTooOld = (since: Ms, now = Date.now()): boolean => now - since > MAX_WAIT;

/** For the user, on such a text. */
export function tooOldText(since: Ms, what = 'You sent this on'): string {
  const day = new Date(since).toLocaleDateString([], { dateStyle: 'long' });
  return `${what} ${day}, and it could not leave then. Read it again before it goes out.`;
}

/** The agent was paused after the user had planned this text, which now waits until the agent is started. */
export const isHeldByPause = (
  { pausedAt }: Pick<Agent, 'pausedAt'>,
  { _askedAt = 0 }: Pick<ScheduledItem, '_askedAt'>,
): boolean => Boolean(pausedAt && pausedAt >= _askedAt);
