// Keeps "today" up to date. The application stays open for weeks, and users travel, so both the day and the
// time zone can change.

import { timeZoneMark } from '../../kit/kit.ts';
import { dayOf } from './days.ts';
import { forgetEvents, shownDays, view } from './view.ts';

let today = dayOf(Date.now());
let zone = timeZoneMark();

/**
 * Whether the day or the time zone has changed since the last call. If so, the week has to be loaded again.
 */
export function hasTurned(): boolean {
  const [now, here] = [dayOf(Date.now()), timeZoneMark()];
  if (now === today && here === zone) return false;
  // If the current week is visible, it should still be the current one tomorrow.
  if (shownDays().includes(today)) view.day = now;
  if (here !== zone) forgetEvents();
  [today, zone] = [now, here];
  return true;
}
