// When a campaign looks for people: in the window of its schedule, by the computer's clock. Many computers
// sleep then, so a window that passed without a search is made up for once the computer is on.

import { DAY, HOUR, type Ms, RESEARCH_SCHEDULE, type ResearchSchedule } from '../../shared/shared.ts';
import type { StoredCampaign } from '../store/store.ts';

type Searching = Pick<StoredCampaign, 'settings' | 'launched_at'>;
type Window = { start: Ms; end: Ms };

export interface SearchHours {
  /** Now is a time to look for people. */
  isOpen: boolean;
  /** When the first search since the window began was or is. */
  began: Ms;
  /** When the next window begins. */
  next: Ms;
}

/** A first search that is only a little late is no missed window. */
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

/** The last window that has begun; none if the search may run all day, or if the hours make no sense. */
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

/** This clock time some days later, also where a day has 23 or 25 hours. */
function sameTime(time: Ms, days: number): Ms {
  const date = new Date(time);
  return date.setDate(date.getDate() + days);
}

const timeOf = (text: string | null | undefined): Ms => Date.parse(text ?? '') || 0;
