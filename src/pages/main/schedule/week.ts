// The week as a grid of hours, with events, and bands behind them that show when agents run.

import { html, nothing } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { CalendarEvent } from '../../../shared/shared.ts';
import { menuButton, momentLabel, region } from '../../kit/kit.ts';
import { bandsOn } from './bands.ts';
import { blockMark } from './block-mark.ts';
import { DAY_NAMES, dayOf, minuteOf, weekdayOf } from './days.ts';
import { openEvent } from './details/details.ts';
import { eventMark, eventText, hourLabel, isCarried, lookOf, placeStyle, topOf } from './event-mark.ts';
import { toRows } from './rows.ts';
import { hourSlot } from './slot-menu.ts';
import { colorOf, eventsOn, shownDays, shownWeek, view } from './view.ts';
import './week.css';
import './marks.css';

/**
 * Draws seven days as columns of 24 hour slots, with bands, events and the line for the current
 * time on top. Days are whole numbers counted from 1 January 1970, and the labels are derived from
 * them. The grid draws a `marks` region for each shown day, which groups that day's events into
 * rows and gives each event a column. Events that find no room in their row go into a menu behind
 * a "+N" button.
 */
const HOURS = Array.from({ length: 24 }, (_, hour) => hour);
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** In UTC, since all its days have 24 hours. */
const dateOf = (day: number) => new Date(day * 86_400_000);
const weekdayName = (day: number) => DAY_NAMES[weekdayOf(day)].slice(0, 3);
const monthOf = (day: number) => MONTHS[dateOf(day).getUTCMonth()];

const dayLabel = (day: number) => `${weekdayName(day)} ${dateOf(day).getUTCDate()} ${monthOf(day)}`;

/** Such as "Sep 14 – Sep 20, 2026". */
export function weekLabel(): string {
  // A week is seven consecutive day numbers, so the last day is the first plus 6.
  const [first, last] = [shownWeek(), shownWeek() + 6];
  const text = (day: number) => `${monthOf(day)} ${dateOf(day).getUTCDate()}`;
  // Only the last day's year is shown, so a week across New Year reads "Dec 28 – Jan 3, 2027".
  return `${text(first)} – ${text(last)}, ${dateOf(last).getUTCFullYear()}`;
}

export const weekGrid = region(() => {
  // Read once per draw, so the highlighted day moves on only when the grid is drawn again.
  const today = dayOf(Date.now());
  return html`<div class="cal-head">
      <div></div>
      ${shownDays().map(
        (day) => html`<div class="cal-date" aria-current=${day === today ? 'date' : nothing}>
          ${weekdayName(day)}<b>${dateOf(day).getUTCDate()} ${monthOf(day)}</b>
        </div>`,
      )}
    </div>
    <div class="cal-hours" aria-hidden="true">${HOURS.map((hour) => html`<span>${hourLabel(hour)}</span>`)}</div>
    <div class="cal-days">
      ${shownDays().map(
        (
          day,
        ) => html`<div class="cal-day ${day === today ? 'present' : ''}" data-day=${day} role="group" aria-label=${dayLabel(day)}>
          ${HOURS.map((hour) => hourSlot(day, hour))} ${marks(day)} ${blockMark(day)}
          ${day === today ? nowLine() : nothing}
        </div>`,
      )}
    </div>`;
});

/** The events and bands of one day. */
export const marks = region((day: number) => {
  // Each row has a start minute, the events it shows and those it hides; `isMinor` tells `toRows`
  // which events matter less.
  const rows = toRows(eventsOn(day), ({ ts }) => minuteOf(ts), isMinor);
  const placed = rows.flatMap(({ minute, shown, hidden }) => {
    // The "+N" button takes a column of its own: 3 shown and 2 hidden events make 4 columns, with
    // events in 0 to 2 and the button in 3. The last value of `place` is true only for the first
    // event of the day's first row. `place` is a new array on every draw, so it is spread into the
    // `guard` list; as a single item it would never compare equal.
    const columns = shown.length + (hidden.length > 0 ? 1 : 0);
    return shown.map((event, column) => ({
      event,
      place: [minute, column, columns, event === rows[0].shown[0]] as const,
    }));
  });
  // The bands come first in the markup, ahead of the events that are drawn over them.
  return html`${bandsOn(day)}
    ${repeat(
      placed,
      ({ event }) => event.id,
      ({ event, place }) =>
        // Only draws what has changed: there may be hundreds of events, and dragging affects only a few.
        guard([event, ...place, colorOf(event.agentId), view.posting.has(event.id), isCarried(event)], () =>
          eventMark(event, ...place),
        ),
    )}
    ${rows.filter(({ hidden }) => hidden.length > 0).map(({ minute, shown, hidden }) => moreEvents(day, minute, shown.length, hidden))}`;
});

/**
 * Past events can no longer be changed. E-mails leave by the dozen at the same hour, and would hide everything else.
 */
const isMinor = ({ kind }: CalendarEvent) => !kind.startsWith('scheduled') || kind === 'scheduled-email';

/**
 * `column` is the number of shown events, which is the first free column, so `column + 1` equals
 * the column count that `marks` gave to the events of this row. Day and minute in the menu's key
 * keep the menus of different rows apart.
 */
function moreEvents(day: number, minute: number, column: number, hidden: CalendarEvent[]) {
  return html`<span class="cal-more" style=${placeStyle(minute, column, column + 1)}>${menuButton(
    `more-${day}-${minute}`,
    {
      content: `+${hidden.length}`,
      label: `${hidden.length} more — click to expand`,
      look: 'cal-more-button',
      tabIndex: -1,
      head: html`<p class="menu-head">${hidden.length} more events</p>`,
      items: () =>
        hidden.map((event) => ({
          label: `${momentLabel(event.ts)} · ${event.agentName || 'Agent'} · ${eventText(event)}`,
          icon: lookOf(event)[0],
          run: () => openEvent(event),
        })),
    },
  )}</span>`;
}

/**
 * The position is worked out at drawing time, so the line stands still until this region is drawn
 * again.
 */
export const nowLine = region(
  () => html`<i class="cal-now" style="top:${topOf(minuteOf(Date.now()))}px"></i>`,
);
