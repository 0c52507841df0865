// How a block of hours can be repeated.

import { DAY_NAMES } from './days.ts';

export interface Repeat {
  label: string;
  /** Weekdays, with 0 for Sunday; empty for a block without repetition. */
  days: number[];
  /** Such as "Poster runs Thursday 9:00 AM–12:00 PM." */
  when: string;
  /** Such as "7 runs per Thursday". */
  per: string;
}

export function repeatsFrom(weekday: number): Repeat[] {
  const name = DAY_NAMES[weekday];
  return [
    { label: `Every week on ${name}`, days: [weekday], when: name, per: name },
    { label: 'Just this week', days: [], when: name, per: 'window' },
  ];
}
