// Days of the user's calendar, counted as whole numbers since 1970. A day of 23 or 25 hours is a day like any
// other, and an event planned in another time zone shows at its local time here.

import { DAY } from '../../../shared/shared.ts';

export const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];

export function dayOf(at: number): number {
  const date = new Date(at);
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / DAY;
}

/** A time that does not exist, because the clocks go forward, becomes the one an hour later. */
export function momentOn(day: number, hour = 0, minute = 0): number {
  const date = new Date(day * DAY);
  return new Date(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate(), hour, minute).getTime();
}

/** 0 is Sunday. */
export const weekdayOf = (day: number) => (day + 4) % 7;

/** The Monday of the day's week. */
export const weekOf = (day: number): number => day - ((weekdayOf(day) + 6) % 7);

/** Minutes past midnight, as the clock shows them. */
export function minuteOf(at: number): number {
  const date = new Date(at);
  return date.getHours() * 60 + date.getMinutes();
}

/** The next full hour, or the present one if it has just begun. */
export function nextHour(now = Date.now()): number {
  const date = new Date(now);
  if (date.getMinutes() + date.getSeconds() + date.getMilliseconds() === 0) return now;
  return now - (date.getMinutes() * 60 + date.getSeconds()) * 1000 - date.getMilliseconds() + 3_600_000;
}

/** Moves times to later days, with the same distances, so that the first one is still to come. */
export function onLaterDays(times: number[], now: number): number[] {
  const later = (at: number, days: number) => new Date(at).setDate(new Date(at).getDate() + days);
  const first = Math.min(...times);
  const days = dayOf(now) - dayOf(first);
  const isOver = later(first, days) <= now;
  return times.map((at) => later(at, isOver ? days + 1 : days));
}
