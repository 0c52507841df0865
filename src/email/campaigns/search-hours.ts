// Decides when a campaign looks for people: during the hours of its schedule, in the computer's time. Many
// computers are off then, so a missed search is made up for when the computer is on again.

import { DAY, HOUR, type Ms, RESEARCH_SCHEDULE, type ResearchSchedule } from '../../shared/shared.ts';
import type { StoredCampaign } from '../store/store.ts';

type Searching = Pick<StoredCampaign, 'settings' | 'launched_at'>;
type Window = { start: Ms; end: Ms };

export interface SearchHours {
  /** Whether the campaign may look for people now. */
  isOpen: boolean;
  /** When the first search of the current window began, or will begin. */
  began: Ms;
  /** When the next window begins. */
  next: Ms;
}

/** A first search that is late by less than this still counts as part of its window. */
const ON_TIME = HOUR;

export function searchHours({ settings, launched_at: launched }: Searching, now: Ms): SearchHours {
  const window = latestWindow(now, settings?.researchSchedule ?? RESEARCH_SCHEDULE);
  if (!window) return { isOpen: true, began: now, next: now };
  const { start, end } = window;
  const last = timeOf(settings?.researchLastAttemptAt);
  const first = timeOf(settings?.researchBeganAt);
  const began = first >= start ? first : last >= start ? start : now;
  const hasMissed = timeOf(launched) < start && began > start + ON_TIME;
  return {
    isOpen: now < end || (hasMissed && now < began + (end - start)),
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

const timeOf = (text: string | null | undefined): Ms => Date.parse(text ?? '') || 0;
