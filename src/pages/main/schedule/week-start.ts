// On which day weeks begin: the user's choice, in the corner of the calendar.

import { icon, menuButton } from '../../kit/kit.ts';
import { calRefreshAll } from './feed.ts';
import { calendarChanged, setFirstWeekday, view } from './view.ts';

/**
 * Offers three weekdays in a menu and marks the current one. A choice goes to the view first, and
 * only then are the calendar and its feed told. Weekday numbers count from Sunday as 0.
 */
const FIRST_DAYS: [weekday: number, name: string][] = [
  [1, 'Monday'],
  [0, 'Sunday'],
  [6, 'Saturday'],
];

export function weekStart() {
  return menuButton('week-start', {
    content: icon('sliders'),
    label: 'First day of the week',
    look: 'icon-button quiet small',
    fromLeft: true,
    items: () =>
      FIRST_DAYS.map(([weekday, name]) => ({
        label: `Weeks begin on ${name}`,
        mark: view.firstWeekday === weekday ? icon('check') : undefined,
        run() {
          // Must come first, since the next two calls pass no weekday.
          setFirstWeekday(weekday);
          calendarChanged();
          calRefreshAll();
        },
      })),
  });
}
