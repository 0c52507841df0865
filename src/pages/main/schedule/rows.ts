// Arranges the events of a day. Those that would cover each other share a row.

/** The height of an hour in pixels. */
export const HOUR_HEIGHT = 52;
const EVENT_HEIGHT = 20;
/** Events within this time after the first event of a row are in the same row. */
const ROW_MINUTES = (EVENT_HEIGHT / HOUR_HEIGHT) * 60;
const MAX_COLUMNS = 4;

export interface Row<Event> {
  /** Minutes after midnight. */
  minute: number;
  shown: Event[];
  /** Events without room. A button in the last column opens them. */
  hidden: Event[];
}

/**
 * Arranges events in rows, by clock time (which is repeated for an hour when summer time ends). The length of
 * a row is measured from its first event, so that a long series does not become a single row. If there are
 * too many events, minor ones are hidden first.
 */
export function toRows<Event>(
  events: Event[],
  minuteOf: (event: Event) => number,
  isMinor: (event: Event) => boolean = () => false,
): Row<Event>[] {
  const rows: Row<Event>[] = [];
  for (const event of events.toSorted((a, b) => minuteOf(a) - minuteOf(b))) {
    const minute = minuteOf(event);
    const row = rows.at(-1);
    if (row && minute < row.minute + ROW_MINUTES) row.shown.push(event);
    else rows.push({ minute, shown: [event], hidden: [] });
  }
  for (const row of rows) {
    if (row.shown.length <= MAX_COLUMNS) continue;
    const first = row.shown.toSorted((a, b) => Number(isMinor(a)) - Number(isMinor(b)));
    const hidden = new Set(first.slice(MAX_COLUMNS - 1));
    row.hidden = row.shown.filter((event) => hidden.has(event));
    row.shown = row.shown.filter((event) => !hidden.has(event));
  }
  return rows;
}
