// Hours of a day that are being chosen, by pointer or keyboard, and the hour over which something is carried.

import { html, nothing } from 'lit-html';
import { region } from '../../kit/kit.ts';
import { dayOf, minuteOf } from './days.ts';
import { HOUR_HEIGHT } from './rows.ts';
import { view } from './view.ts';

export const blockMark = region((day: number) => {
  const { block, carried } = view;
  if (block?.day === day) {
    const { first, last } = block;
    return html`<p class="cal-block" style=${hoursStyle(first, last)}>${first}:00 – ${last + 1}:00</p>`;
  }
  if (!carried || dayOf(carried.to) !== day) return nothing;
  const hour = Math.floor(minuteOf(carried.to) / 60);
  return html`<i class="cal-target" style=${hoursStyle(hour, hour)}></i>`;
});

const hoursStyle = (first: number, last: number) =>
  `top:${first * HOUR_HEIGHT}px;height:${(last - first + 1) * HOUR_HEIGHT}px`;

export function chooseBlock(block: typeof view.block): void {
  const before = view.block;
  view.block = block;
  if (before) blockMark.draw(before.day);
  if (block) blockMark.draw(block.day);
}
