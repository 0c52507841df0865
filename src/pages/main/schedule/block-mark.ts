// The marks for selected hours, and for the hour to which an event is being moved.

import { html, nothing } from 'lit-html';
import { dateTimeLabel, region } from '../../kit/kit.ts';
import { dayOf, minuteOf } from './days.ts';
import { eventMark } from './event-mark.ts';
import { HOUR_HEIGHT } from './rows.ts';
import { calendarChanged, view } from './view.ts';

export const blockMark = region((day: number) => {
  const { block, carried } = view;
  if (block?.day === day) {
    const { first, last } = block;
    return html`<p class="cal-block" style=${hoursStyle(first, last)}>${first}:00 – ${last + 1}:00</p>`;
  }
  if (!carried || dayOf(carried.to) !== day) return nothing;
  const minute = minuteOf(carried.to);
  const hour = Math.floor(minute / 60);
  return html`<i class="cal-target" style=${hoursStyle(hour, hour)}></i>
    <div class="cal-carried">${eventMark({ ...carried.event, ts: carried.to }, minute, 0, 1)}</div>`;
});

/** For screen readers: the time to which an event is being moved. */
export const carriedTo = region(() => (view.carried ? dateTimeLabel(view.carried.to) : nothing));

const hoursStyle = (first: number, last: number) =>
  `top:${first * HOUR_HEIGHT}px;height:${(last - first + 1) * HOUR_HEIGHT}px`;

/** Shows the event at its new time. Its original element stays in the page, so that it keeps the focus. */
export function carry(carried: typeof view.carried): void {
  const before = view.carried;
  view.carried = carried;
  const days = [before, carried].map((one) => one && dayOf(one.to));
  for (const day of new Set(days)) if (day !== null) blockMark.draw(day);
  carriedTo.draw();
  const event = (before ?? carried)?.event;
  if (event && !(before && carried)) calendarChanged([dayOf(event.ts)]);
}

export function chooseBlock(block: typeof view.block): void {
  const before = view.block;
  view.block = block;
  if (before) blockMark.draw(before.day);
  if (block) blockMark.draw(block.day);
}
