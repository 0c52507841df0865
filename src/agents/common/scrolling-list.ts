// Reads a list that grows while scrolling, such as search results, until it shows something new or ends. The
// first posts are often the same for weeks.

const MAX_FURTHER = 6;
/** Pages are slow at times, so one part without new rows is not yet the end of the list. */
const MAX_STALE = 2;

export interface ScrollingList<Row, New> {
  keyOf(row: Row): string;
  /** Selects the new rows. Each row is passed only once. */
  fresh(rows: Row[]): New[];
  /** Loads the next part, which may repeat rows that were shown before. */
  further(): Promise<Row[]>;
  /** Called before each further part. */
  mayGoOn(): boolean;
  /** How many new rows are enough. Default: 1. */
  enough?: number;
}

/** `rows` are already loaded. `isSpent` means that the list was read further and shows nothing new. */
export async function readScrollingList<Row, New>(
  rows: Row[],
  { keyOf, fresh, further, mayGoOn, enough = 1 }: ScrollingList<Row, New>,
): Promise<{ found: New[]; isSpent: boolean }> {
  const shown = new Set<string>();
  const unseen = (some: Row[]) => some.filter((row) => !shown.has(keyOf(row)) && shown.add(keyOf(row)));
  const found = fresh(unseen(rows));
  // A page that shows nothing at all may not have loaded.
  if (rows.length === 0) return { found, isSpent: false };
  let parts = 0;
  for (let stale = 0; found.length < enough && parts < MAX_FURTHER && stale < MAX_STALE; parts++) {
    if (!mayGoOn()) break;
    const more = unseen(await further());
    stale = more.length > 0 ? 0 : stale + 1;
    found.push(...fresh(more));
  }
  return { found, isSpent: found.length === 0 && parts > 0 };
}
