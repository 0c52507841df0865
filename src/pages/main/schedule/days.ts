// Days in local time, counted as whole numbers since 1970. This handles days of 23 or 25 hours, and events
// that were planned in another time zone.

import { DAY } from '../../../shared/shared.ts';

export const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

export function dayOf(at: number): number {
  const date = new Date(at);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY;
}

/** If the time does not exist because the clocks go forward, uses the one an hour later. */
export function momentOn(day: number, hour = 0, minute = 0): number {
  const date = new Date(day * DAY);
  return new Date(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate(), hour, minute).getTime();
}

/** 0 is Sunday. */
export const weekdayOf = (day: number) => (day + 4) % 7;

/** The Monday of the day's week. */
export const weekOf = (day: number): number => day - ((weekdayOf(day) + 6) % 7);

/** Minutes after midnight in local time. */
export function minuteOf(at: number): number {
  const date = new Date(at);
  return date.getHours() * 60 + date.getMinutes();
}

/** The next full hour, or the current one if it has just begun. */
export function nextHour(now = Date.now()): number {
  const date = new Date(now);
  if (date.getMinutes() + date.getSeconds() + date.getMilliseconds() === 0) return now;
  return now - (date.getMinutes() * 60 + date.getSeconds()) * 1000 - date.getMilliseconds() + 3_600_000;
}

/** Moves times to later days with the same distances, so that the first one is in the future. */
export function onLaterDays(times: number[], now: number): number[] {
  const later = (at: number, days: number) => new Date(at).setDate(new Date(at).getDate() + days);
  const first = Math.min(...times);
  const days = dayOf(now) - dayOf(first);
  const isOver = later(first, days) <= now;
  return times.map((at) => later(at, isOver ? days + 1 : days));
}
