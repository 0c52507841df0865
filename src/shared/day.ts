// Days and times of day as the user's own clock has them.

import type { Clock, Day } from './records/records.ts';

/** Daily limits and counters begin again at the user's midnight. */
export function todayKey(at: number = Date.now()): Day {
  const day = new Date(at);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}

/** Whether a text is a time such as "09:30", on a clock of 24 hours. */
export const validTime = (text: unknown): text is Clock =>
  typeof text === 'string' && /^([01]\d|2[0-3]):[0-5]\d$/.test(text);
