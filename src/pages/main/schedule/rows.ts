// How the events of a day are arranged: those that would cover each other share a row.

/** An hour on the screen, in pixels. */
export const HOUR_HEIGHT = 52;
const EVENT_HEIGHT = 20;
/** Events within this time of a row's first event join the row. */
const ROW_MINUTES = (EVENT_HEIGHT / HOUR_HEIGHT) * 60;
const MOST_COLUMNS = 4;

export interface Row<Event> {
  /** Minutes past midnight. */
  minute: number;
  shown: Event[];
  /** Events without room: a button in the last column leads to them. */
  hidden: Event[];
}

/**
 * Arranges events in rows, by the clock, which on one night a year goes through an hour twice. A row is
 * measured from its first event, so that a long series does not become a single row. If there are too many,
 * past events are hidden first, since the others can still be changed.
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
