// Dragging in the calendar: events are moved to another hour, and empty hours are selected for runs. If the
// mouse stays within the hour, it is a click.

import type { CalendarEvent } from '../../../shared/shared.ts';
import { openBlockDialog } from './block-dialog.ts';
import { carry, chooseBlock } from './block-mark.ts';
import { dayOf, minuteOf, momentOn } from './days.ts';
import { isMovable } from './event-mark.ts';
import { moveEvent } from './moves.ts';
import { HOUR_HEIGHT } from './rows.ts';
import { findEvent, shownDays, view } from './view.ts';

interface Point {
  day: number;
  hour: number;
}

/** If the mouse is this close to the edge, the grid scrolls. */
const EDGE = 28;
const SCROLL_STEP = 10;
const SCROLL_MS = 25;

export function startDrag(press: PointerEvent): void {
  const { target, currentTarget, pointerType, button } = press;
  // On a touch screen, the same gesture scrolls.
  if (button !== 0 || pointerType === 'touch' || !(target instanceof Element)) return;
  const grid = currentTarget as HTMLElement;
  const pointAt = (pointer: PointerEvent) => pointOn(grid, pointer);
  const mark = target.closest<HTMLElement>('.cal-event');
  const event = mark && findEvent(mark.dataset.event ?? '');
  if (event) {
    if (isMovable(event))
      follow(
        grid,
        (pointer) => carryTo(event, pointAt(pointer)),
        dropEvent,
        () => carry(null),
      );
  } else if (target.matches('.cal-cell')) {
    const from = pointAt(press);
    follow(
      grid,
      (pointer) => extend(from, pointAt(pointer).hour),
      dropBlock,
      () => chooseBlock(null),
    );
  }
}

/** `drop` returns whether anything was dragged. */
function follow(
  grid: HTMLElement,
  move: (pointer: PointerEvent) => void,
  drop: () => boolean,
  cancel: () => void,
): void {
  const listening = new AbortController();
  const { signal } = listening;
  let last: PointerEvent | undefined;
  const onMove = (pointer: PointerEvent) => {
    last = pointer;
    move(pointer);
  };
  /** Also scrolls while the mouse is not moving. */
  const scrolling = setInterval(() => {
    if (!last) return;
    const { top, bottom } = hoursIn(grid);
    const step = last.clientY > bottom - EDGE ? SCROLL_STEP : last.clientY < top + EDGE ? -SCROLL_STEP : 0;
    if (step === 0) return;
    grid.scrollBy(0, step);
    move(last);
  }, SCROLL_MS);
  const end = (finish: () => void) => () => {
    listening.abort();
    clearInterval(scrolling);
    finish();
  };
  document.addEventListener('pointermove', onMove, { signal });
  document.addEventListener(
    'pointerup',
    end(() => drop() && swallowClick()),
    { signal },
  );
  document.addEventListener('pointercancel', end(cancel), { signal });
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    end(cancel)();
    document.addEventListener('pointerup', swallowClick, { once: true });
  };
  document.addEventListener('keydown', onKey, { signal, capture: true });
}

/** Ignores the click event that follows the release. */
function swallowClick(): void {
  const swallow = (event: Event) => event.stopPropagation();
  document.addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => document.removeEventListener('click', swallow, { capture: true }));
}

/** The top and bottom of the visible hours, below the names of the days. */
function hoursIn(grid: HTMLElement): { top: number; bottom: number } {
  const { bottom } = grid.getBoundingClientRect();
  return { top: grid.querySelector('.cal-head')?.getBoundingClientRect().bottom ?? 0, bottom };
}

/**
 * The hour under the mouse pointer, or the nearest visible one, so that nothing is dropped at an invisible
 * place.
 */
function pointOn(grid: HTMLElement, { clientX, clientY }: PointerEvent): Point {
  const { left, top, width } = (grid.querySelector('.cal-days') as Element).getBoundingClientRect();
  const seen = hoursIn(grid);
  const y = Math.min(Math.max(clientY, seen.top), seen.bottom - 1);
  const within = (value: number, max: number) => Math.min(Math.max(Math.floor(value), 0), max);
  return {
    day: shownDays()[within(((clientX - left) / width) * 7, 6)],
    hour: within((y - top) / HOUR_HEIGHT, 23),
  };
}

/** Moves an event to another hour, but keeps its minute. */
export function carryTo(event: CalendarEvent, { day, hour }: Point): void {
  const minute = minuteOf(event.ts);
  const isHome = day === dayOf(event.ts) && hour === Math.floor(minute / 60);
  const to = isHome ? event.ts : momentOn(day, hour, minute % 60);
  const before = view.carried?.to ?? event.ts;
  if (to === before) return;
  carry({ event, to });
}

export function dropEvent(): boolean {
  const { carried } = view;
  if (!carried) return false;
  if (carried.to === carried.event.ts) carry(null);
  else moveEvent(carried.event, carried.to);
  return true;
}

function extend({ day, hour: anchor }: Point, hour: number): void {
  if (!view.block && hour === anchor) return;
  chooseBlock({ day, first: Math.min(anchor, hour), last: Math.max(anchor, hour) });
}

export function dropBlock(): boolean {
  const { block } = view;
  if (!block) return false;
  const { day, first, last } = block;
  if (first === last) {
    chooseBlock(null);
    return false;
  }
  openBlockDialog({ from: momentOn(day, first), until: momentOn(day, last + 1) });
  return true;
}
