// The pointer on the week: an event is carried to another hour, and empty hours become a block of runs. A press that
// stays within its hour is a click.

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

/** Near the edge the grid moves along. */
const EDGE = 28;
const SCROLL_STEP = 14;

export function startDrag(press: PointerEvent): void {
  const { target, currentTarget, pointerType, button } = press;
  // A finger scrolls.
  if (button !== 0 || pointerType === 'touch' || !(target instanceof Element)) return;
  const grid = currentTarget as HTMLElement;
  const pointAt = (pointer: PointerEvent) => pointOn(grid.querySelector('.cal-days') as Element, pointer);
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

/** `drop` answers whether anything was dragged. */
function follow(
  grid: HTMLElement,
  move: (pointer: PointerEvent) => void,
  drop: () => boolean,
  cancel: () => void,
): void {
  const listening = new AbortController();
  const { signal } = listening;
  const onMove = (pointer: PointerEvent) => {
    const { top, bottom } = grid.getBoundingClientRect();
    if (pointer.clientY > bottom - EDGE) grid.scrollBy(0, SCROLL_STEP);
    else if (pointer.clientY < top + EDGE + HOUR_HEIGHT) grid.scrollBy(0, -SCROLL_STEP);
    move(pointer);
  };
  const end = (finish: () => void) => () => {
    listening.abort();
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

/** The one that the release makes. */
function swallowClick(): void {
  const swallow = (event: Event) => event.stopPropagation();
  document.addEventListener('click', swallow, { capture: true, once: true });
  setTimeout(() => document.removeEventListener('click', swallow, { capture: true }));
}

function pointOn(days: Element, { clientX, clientY }: PointerEvent): Point {
  const { left, top, width } = days.getBoundingClientRect();
  const within = (value: number, most: number) => Math.min(Math.max(Math.floor(value), 0), most);
  return {
    day: shownDays()[within(((clientX - left) / width) * 7, 6)],
    hour: within((clientY - top) / HOUR_HEIGHT, 23),
  };
}

/** It keeps its minute. */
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
