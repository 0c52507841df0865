// The application stays open for weeks, and travels with its user: days change, and so may the time zone.

import { timeZoneMark } from '../../kit/kit.ts';
import { dayOf } from './days.ts';
import { forgetEvents, shownDays, view } from './view.ts';

let today = dayOf(Date.now());
let zone = timeZoneMark();

/** Whether the day or the time zone has changed since the last call; the week must then be read again. */
export function hasTurned(): boolean {
  const [now, here] = [dayOf(Date.now()), timeZoneMark()];
  if (now === today && here === zone) return false;
  // If the present week is shown, it stays the present one tomorrow.
  if (shownDays().includes(today)) view.day = now;
  if (here !== zone) forgetEvents();
  [today, zone] = [now, here];
  return true;
}
