// Daily limits and counters begin again at the user's midnight.

import type { Day } from './records/records.ts';

export function todayKey(at: number = Date.now()): Day {
  const day = new Date(at);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`;
}
