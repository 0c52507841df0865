// Keyboard control of the calendar. Outside the grid, the arrow keys change the week. Inside, they move
// between hours and events. With Shift, they do the same as dragging: move an event, or select hours for
// runs.

import { openOverlays } from '../../kit/kit.ts';
import { state } from '../state.ts';
import { carry as carryOff, chooseBlock } from './block-mark.ts';
import { dayOf, minuteOf, momentOn } from './days.ts';
import { carryTo, dropBlock, dropEvent } from './dragging.ts';
import { isMovable } from './event-mark.ts';
import { turnWeek } from './paging.ts';
import { slotId, slotOf } from './slot-menu.ts';
import { findEvent, shownDays, view } from './view.ts';

const STEPS: Record<string, [days: number, hours: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Events, and the buttons for hidden events. */
const MARKS = '.cal-event, .cal-more-button';

export function startKeys(): void {
  document.addEventListener('keydown', (event) => {
    if (take(event)) event.preventDefault();
  });
  document.addEventListener('keyup', ({ key }) => {
    if (key !== 'Shift' || state.tab !== 'calendar' || openOverlays().length > 0) return;
    dropEvent();
    dropBlock();
  });
  // If the window loses the focus, no event reports that the Shift key was released.
  addEventListener('blur', () => {
    if (openOverlays().length === 0) letGo();
  });
}

function letGo(): void {
  carryOff(null);
  chooseBlock(null);
}

function take(event: KeyboardEvent): boolean {
  const { key, target, shiftKey } = event;
  if (state.tab !== 'calendar' || openOverlays().length > 0 || document.querySelector('.menu')) return false;
  if (event.defaultPrevented || event.isComposing || event.ctrlKey || event.metaKey || event.altKey)
    return false;
  if (!(target instanceof Element) || target.closest('input, textarea, select, [contenteditable]'))
    return false;
  if (key === 'Escape' && (view.carried || view.block)) {
    letGo();
    return true;
  }
  const step = STEPS[key];
  if (!step) return false;
  if (target.matches(MARKS)) return shiftKey ? carry(target, step) : toEvent(target, step);
  if (target.matches('.cal-cell')) return shiftKey ? extend(target, step) : toSlot(target, step);
  if (step[0] === 0 || shiftKey) return false;
  turnWeek(step[0]);
  return true;
}

/** Moves an event within the visible week. To move it further, use its dialog. */
function carry(mark: Element, [days, hours]: [number, number]): boolean {
  const id = (mark as HTMLElement).dataset.event ?? '';
  const event = view.carried?.event ?? findEvent(id);
  if (!event || event.id !== id || !isMovable(event)) return true;
  const at = view.carried?.to ?? event.ts;
  const day = dayOf(at) + days;
  const next = Math.floor(minuteOf(at) / 60) + hours;
  // When the clocks go forward, one hour does not exist and becomes the next one. This skips it, so that the
  // event can also be moved back.
  const hour = momentOn(day, next, minuteOf(at) % 60) === at ? next + hours : next;
  if (!shownDays().includes(day) || hour < 0 || hour > 23) return true;
  carryTo(event, { day, hour });
  document.querySelector('.cal-carried > .cal-event')?.scrollIntoView({ block: 'nearest' });
  return true;
}

function extend(slot: Element, [days, hours]: [number, number]): boolean {
  const { day, hour } = slotOf(slot);
  if (days !== 0) return true;
  const { first, last } = view.block ?? { first: hour, last: hour };
  // One end of the selection stays at the focused hour. The other end moves.
  const moving = (first === hour ? last : first) + hours;
  if (moving >= 0 && moving <= 23) {
    chooseBlock({ day, first: Math.min(hour, moving), last: Math.max(hour, moving) });
  }
  return true;
}

function toSlot(slot: Element, [days, hours]: [number, number]): boolean {
  const at = slotOf(slot);
  const [day, hour] = [at.day + days, at.hour + hours];
  if (!shownDays().includes(day)) turnWeek(days);
  focus(`#${slotId(day, Math.min(Math.max(hour, 0), 23))}`);
  return true;
}

/** Moves to the next event of the day, or to the nearest one on the next day with events. */
function toEvent(mark: Element, [days, hours]: [number, number]): boolean {
  const column = mark.closest('.cal-day') as Element;
  const place = (of: Element) => of.getBoundingClientRect();
  const marks = (of: Element) =>
    [...of.querySelectorAll<HTMLElement>(MARKS)].sort(
      (a, b) => place(a).top - place(b).top || place(a).left - place(b).left,
    );
  if (hours !== 0) {
    const all = marks(column);
    all[all.indexOf(mark as HTMLElement) + hours]?.focus();
    return true;
  }
  const side = days > 0 ? 'nextElementSibling' : 'previousElementSibling';
  let next = column[side];
  while (next && marks(next).length === 0) next = next[side];
  const top = (of: HTMLElement) => Math.abs(place(of).top - place(mark).top);
  if (next) {
    marks(next)
      .reduce((best, one) => (top(one) < top(best) ? one : best))
      .focus();
  }
  return true;
}

function focus(selector: string): void {
  document.querySelector<HTMLElement>(selector)?.focus();
}
