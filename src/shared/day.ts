// Days and times of day in the user's time zone.

import type { Clock, Day } from './records/records.ts';

/** Today's date. Daily limits and counters start again at the user's midnight. */
export function todayKey(at: number = Date.now()): Day {
  const day = new Date(at);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}

/** Whether a text is a 24-hour time such as "09:30". */
export const validTime = (text: unknown): text is Clock =>
  typeof text === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(text);
