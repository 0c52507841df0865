// Reads a list that grows while one scrolls, such as a search, until it shows something new or ends. The
// posts on top are often the same for weeks.

const MOST_FURTHER = 6;
/** Pages are slow at times, so one part without new rows is not yet the end of the list. */
const MOST_STALE = 2;

export interface ReadingOn<Row, New> {
  keyOf(row: Row): string;
  /** Picks what is new among the rows. Each row is offered once. */
  fresh(rows: Row[]): New[];
  /** Loads the next part, which may repeat rows that were shown before. */
  further(): Promise<Row[]>;
  /** Asked before each further part. */
  mayGoOn(): boolean;
  /** How many new finds end the reading; 1 unless given. */
  enough?: number;
}

/** `rows` are those already loaded. `isSpent`: the list was read on and shows nothing new. */
export async function readOn<Row, New>(
  rows: Row[],
  { keyOf, fresh, further, mayGoOn, enough = 1 }: ReadingOn<Row, New>,
): Promise<{ found: New[]; isSpent: boolean }> {
  const shown = new Set<string>();
  const unseen = (some: Row[]) => some.filter((row) => !shown.has(keyOf(row)) && shown.add(keyOf(row)));
  const found = fresh(unseen(rows));
  // A page that shows nothing at all may not have loaded.
  if (rows.length === 0) return { found, isSpent: false };
  let parts = 0;
  for (let stale = 0; found.length < enough && parts < MOST_FURTHER && stale < MOST_STALE; parts++) {
    if (!mayGoOn()) break;
    const more = unseen(await further());
    stale = more.length > 0 ? 0 : stale + 1;
    found.push(...fresh(more));
  }
  return { found, isSpent: found.length === 0 && parts > 0 };
}
