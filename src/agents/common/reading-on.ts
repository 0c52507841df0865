// Reads a list that grows while one scrolls, such as a search, until it shows something new or its pages are spent. What
// an agent has dealt with stands on top of such lists for weeks.

const MOST_FURTHER = 6;
/** Pages are slow at times: a part that shows nothing more is the end only when the next one is the same. */
const MOST_STALE = 2;

export interface ReadingOn<Row, New> {
  keyOf(row: Row): string;
  /** What is new among rows, of which each is offered once. */
  fresh(rows: Row[]): New[];
  /** The next part. Rows that were shown before may be among them. */
  further(): Promise<Row[]>;
  /** Asked before each further part. */
  mayGoOn(): boolean;
  /** How much that is new ends the reading; 1 unless given. */
  enough?: number;
}

/** `rows` is the part that is loaded already. `isSpent`: the list was read on and shows nothing new. */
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
