// Loads the data for the calendar: the events of one week at a time, and the agents' schedules.

import { answerTo } from '../../../shared/shared.ts';
import { state } from '../state.ts';
import { momentOn } from './days.ts';
import { calendarChanged, setEvents, shownWeek, view } from './view.ts';

let reading: Promise<void> | undefined;
let isOutdated = false;

/** Resolves when the calendar contains everything that was stored before the call. */
export function refreshCalendar(): Promise<void> {
  isOutdated = true;
  // While the calendar is hidden, nothing is loaded. It is updated when the user returns.
  if (state.tab !== 'calendar') return Promise.resolve();
  reading ??= readAll();
  return reading;
}

async function readAll(): Promise<void> {
  try {
    while (isOutdated) {
      isOutdated = false;
      await readWeek(shownWeek());
    }
  } finally {
    reading = undefined;
  }
}

async function readWeek(week: number): Promise<void> {
  const [events, schedules] = await Promise.all([
    tarvo.getCalendarEvents({ from: momentOn(week), to: momentOn(week + 7) - 1 }).catch(() => null),
    answerTo(tarvo.getAutomationCatalog()),
  ]);
  view.hasFailed = events === null;
  if (events) setEvents(week, events);
  if (schedules.ok) view.catalog = schedules.catalog;
  // The user may have moved to another week in the meantime.
  if (week !== shownWeek()) isOutdated = true;
  calendarChanged();
}
