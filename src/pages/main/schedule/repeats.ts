// How often a block of hours can come again.

import { DAY_NAMES } from './days.ts';

export interface Repeat {
  label: string;
  /** 0 is Sunday; none when it comes once. */
  days: number[];
  /** "Poster runs weekdays 9:00 AM–12:00 PM." */
  when: string;
  /** "7 runs per Thursday" */
  per: string;
}

export function repeatsFrom(weekday: number): Repeat[] {
  const name = DAY_NAMES[weekday];
  const isWeekend = weekday === 0 || weekday === 6;
  return [
    { label: `Every week on ${name}`, days: [weekday], when: name, per: name },
    isWeekend
      ? { label: 'Every weekend', days: [0, 6], when: 'weekends', per: 'day' }
      : { label: 'Every weekday, Monday to Friday', days: [1, 2, 3, 4, 5], when: 'weekdays', per: 'day' },
    { label: 'Every day', days: [0, 1, 2, 3, 4, 5, 6], when: 'daily', per: 'day' },
    { label: 'Just this week', days: [], when: name, per: 'window' },
  ];
}
