// The application stands open for weeks, and travels with its user: a new day begins, and clocks show another time.

import { timeZoneMark } from '../../kit/kit.ts';
import { dayOf } from './days.ts';
import { forgetEvents, shownDays, view } from './view.ts';

let today = dayOf(Date.now());
let zone = timeZoneMark();

/** Whether the day or the time zone has changed since this was asked last; then the week is to be read again. */
export function hasTurned(): boolean {
  const [now, here] = [dayOf(Date.now()), timeZoneMark()];
  if (now === today && here === zone) return false;
  // Whoever has the present week before him finds it there tomorrow as well.
  if (shownDays().includes(today)) view.day = now;
  if (here !== zone) forgetEvents();
  [today, zone] = [now, here];
  return true;
}
