// How often a block of hours can repeat.

import { DAY_NAMES } from './days.ts';

export interface Repeat {
  label: string;
  /** Days of the week, 0 is Sunday; empty for a block that does not repeat. */
  days: number[];
  /** "Poster runs Thursday 9:00 AM–12:00 PM." */
  when: string;
  /** "7 runs per Thursday" */
  per: string;
}

export function repeatsFrom(weekday: number): Repeat[] {
  const name = DAY_NAMES[weekday];
  return [
    { label: `Every week on ${name}`, days: [weekday], when: name, per: name },
    { label: 'Just this week', days: [], when: name, per: 'window' },
  ];
}
