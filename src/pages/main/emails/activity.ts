// The e-mails sent on each day of the last twenty weeks, as a grid with a column for each week.

import { html, nothing } from 'lit-html';
import { type SequenceOverview, several, todayKey } from '../../../shared/shared.ts';
import { localFormat, region } from '../../kit/kit.ts';

const CELLS = 7 * 20;
const monthAndDay = localFormat({ month: 'short', day: 'numeric' });

type Activity = SequenceOverview['activity'];

export interface Cell {
  /** Noon on that day. */
  at: number;
  isFuture: boolean;
  first: number;
  followUps: number;
  level: 0 | 1 | 2 | 3 | 4;
}

/** The grid ends with Saturday of the current week. */
export function activityCells(activity: Activity, now = Date.now()): Cell[] {
  const days = new Map(activity.map((one) => [one.day, one]));
  const today = new Date(now);
  return Array.from({ length: CELLS }, (_, index) => {
    const fromToday = index - (CELLS - 1) + 6 - today.getDay();
    // Uses calendar days, since a day can have 23 or 25 hours.
    const at = new Date(today.getFullYear(), today.getMonth(), today.getDate() + fromToday, 12).getTime();
    const { first_touch: first = 0, follow_ups: followUps = 0 } = days.get(todayKey(at)) ?? {};
    return { at, isFuture: fromToday > 0, first, followUps, level: levelOf(first + followUps) };
  });
}

function levelOf(total: number): Cell['level'] {
  if (total >= 7) return 4;
  if (total >= 4) return 3;
  return total >= 2 ? 2 : total > 0 ? 1 : 0;
}

function tipOf({ at, first, followUps }: Cell): string {
  const total = first + followUps;
  if (total === 0) return `${monthAndDay(at)} · no emails sent`;
  return `${monthAndDay(at)} · ${total} sent — ${first} new · ${several(followUps, 'follow-up')}`;
}

export function activityGrid(activity: Activity) {
  if (activity.length === 0) return nothing;
  const cells = activityCells(activity);
  const point = ({ target }: Event) => {
    const cell = target as HTMLElement;
    const index = Number(cell.dataset.index ?? Number.NaN);
    pointed = cells[index] && { text: tipOf(cells[index]), left: cell.offsetLeft, top: cell.offsetTop };
    tip.draw();
  };
  const total = cells.reduce((sum, { first, followUps }) => sum + first + followUps, 0);
  return html`<section class="card sent-activity" aria-labelledby="sent-activity">
    <h2 id="sent-activity">Sent activity</h2>
    <p>${total} ${total === 1 ? 'email' : 'emails'} in the last 20 weeks</p>
    <div class="days" aria-hidden="true" @pointerover=${point} @pointerleave=${point}>${cells.map(
      ({ isFuture, level }, index) =>
        isFuture ? html`<i></i>` : html`<i class="level-${level}" data-index=${index}></i>`,
    )}${tip()}</div>
  </section>`;
}

let pointed: { text: string; left: number; top: number } | undefined;

/** Shown without a delay, unlike other tooltips, since the user moves over many days in a row. */
const tip = region(() => {
  if (!pointed) return nothing;
  const [day, ...rest] = pointed.text.split(' · ');
  return html`<p class="day-tip" style="left: ${pointed.left}px; top: ${pointed.top}px"><b>${day}</b> · ${rest.join(' · ')}</p>`;
});
