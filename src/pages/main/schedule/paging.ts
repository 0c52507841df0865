// Changing the week: with the buttons, the keyboard, and by swiping on a trackpad.

import { closeMenu } from '../../kit/kit.ts';
import { dayOf } from './days.ts';
import { refreshCalendar } from './feed.ts';
import { createSwipe } from './swipe.ts';
import { calendarChanged, view } from './view.ts';

const SLIDE = { duration: 220, easing: 'ease-out' };

/** Shows the known events of the week at once, and loads it again. */
export function turnWeek(by: number): void {
  closeMenu();
  view.day += 7 * by;
  calendarChanged();
  refreshCalendar();
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const from = { transform: `translateX(${by * 32}px)`, opacity: 0 };
  document.querySelector('.cal-days')?.animate([from, {}], SLIDE);
}

export function showToday(): void {
  closeMenu();
  view.day = dayOf(Date.now());
  calendarChanged();
  refreshCalendar();
}

const swipe = createSwipe();

export function onWheel(event: WheelEvent): void {
  const { isSideways, turn } = swipe({ dx: event.deltaX, dy: event.deltaY, at: event.timeStamp });
  if (isSideways) event.preventDefault();
  if (turn) turnWeek(turn);
}
