// Decides when a campaign looks for people: during the hours of its schedule, in the computer's time. Many
// computers are off then, so a missed search is made up for when the computer is on again.

import {
  DAY,
  HOUR,
  MINUTE,
  type Ms,
  momentOf,
  RESEARCH_SCHEDULE,
  type ResearchSchedule,
} from '../../shared/shared.ts';
import type { StoredCampaign } from '../store/store.ts';
import { minutesBetween } from './settings-reader.ts';

type Searching = Pick<StoredCampaign, 'settings' | 'launched_at'>;
type Window = { start: Ms; end: Ms };

export interface SearchHours {
  /** Whether the campaign may look for people now. */
  isOpen: boolean;
  /** When the current search began, not counting short breaks. Without a current search: now. */
  began: Ms;
  /** When the next window begins. */
  next: Ms;
}

/** A first search that is late by less than this still counts as part of its window. */
const ON_TIME = HOUR;

/**
 * `hasEnough` tells whether the campaign has found enough people since a given time. `awakeSince` is when the
 * computer last woke up, if known. Many computers wake up for a moment at night; this does not count as a
 * night of searching.
 */
export function searchHours(
  { settings, launched_at: launched }: Searching,
  now: Ms,
  hasEnough: (since: Ms) => boolean,
  awakeSince: Ms = 0,
): SearchHours {
  const window = latestWindow(now, settings?.researchSchedule ?? RESEARCH_SCHEDULE);
  if (!window) return { isOpen: true, began: now, next: now };
  const { start, end } = window;
  const length = end - start;
  const pause = ON_TIME + minutesBetween(settings?.researchSchedule?.intervalMinutes) * MINUTE;
  const last = momentOf(settings?.researchLastAttemptAt);
  const first = Math.max(start, momentOf(settings?.researchBeganAt));
  const isGoingOn = last >= Math.max(start, awakeSince) && now - last <= pause;
  const began = isGoingOn ? first : now;
  const isUsed = () => last - first >= length - pause || hasEnough(start);
  const isMadeUpFor = momentOf(launched) < start && began > start + ON_TIME && (isGoingOn || !isUsed());
  return {
    isOpen: now < end || (isMadeUpFor && now < began + length),
    began,
    next: sameTime(start, 1),
  };
}

/** The latest window that has begun; none if searches are allowed all day, or if the hours are invalid. */
function latestWindow(now: Ms, { windowStart, windowEnd }: Partial<ResearchSchedule>): Window | undefined {
  const today = (text: string) => {
    const [hours, minutes] = text.split(':').map(Number);
    return new Date(now).setHours(hours, minutes, 0, 0);
  };
  const first = today(windowStart || RESEARCH_SCHEDULE.windowStart);
  const last = today(windowEnd || RESEARCH_SCHEDULE.windowEnd);
  if (!Number.isFinite(first + last) || first === last) return undefined;
  const start = first > now ? sameTime(first, -1) : first;
  const end = [-1, 0, 1].map((days) => sameTime(last, days)).find((time) => time > start);
  return { start, end: end ?? start + DAY };
}

/** The same clock time some days later. Also right when a day has 23 or 25 hours. */
function sameTime(time: Ms, days: number): Ms {
  const date = new Date(time);
  return date.setDate(date.getDate() + days);
}
