// How the events of a day stand side by side: those that would cover each other share a row.

/** An hour on the screen, in pixels. */
export const HOUR_HEIGHT = 52;
const EVENT_HEIGHT = 20;
/** How long the first event of a row keeps its place. */
const ROW_MINUTES = (EVENT_HEIGHT / HOUR_HEIGHT) * 60;
const MOST_COLUMNS = 4;

export interface Row<Event> {
  /** Minutes past midnight. */
  minute: number;
  shown: Event[];
  /** Too many to stand here: a chip in the last column leads to them. */
  hidden: Event[];
}

/**
 * Where there are too many, those that are over are hidden first: what is to come can still be changed. Measured from the first event of a row, so that a long burst does not swallow what stands apart from it. In the
 * order of the clock, which on one night a year goes through an hour twice.
 */
export function toRows<Event>(
  events: Event[],
  minuteOf: (event: Event) => number,
  isOver: (event: Event) => boolean = () => false,
): Row<Event>[] {
  const rows: Row<Event>[] = [];
  for (const event of events.toSorted((a, b) => minuteOf(a) - minuteOf(b))) {
    const minute = minuteOf(event);
    const row = rows.at(-1);
    if (row && minute < row.minute + ROW_MINUTES) row.shown.push(event);
    else rows.push({ minute, shown: [event], hidden: [] });
  }
  for (const row of rows) {
    if (row.shown.length <= MOST_COLUMNS) continue;
    const first = row.shown.toSorted((a, b) => Number(isOver(a)) - Number(isOver(b)));
    const hidden = new Set(first.slice(MOST_COLUMNS - 1));
    row.hidden = row.shown.filter((event) => hidden.has(event));
    row.shown = row.shown.filter((event) => !hidden.has(event));
  }
  return rows;
}
