// Converts times and limits to the form that the databases use.

/** A time in the form that the tables use. */
export function isoTime(ms = Date.now()): string {
  return new Date(ms).toISOString();
}

/** The maximum number of rows to read. For 0 or an invalid number, this is the default. */
export function rowLimit(wanted: unknown, standard: number, max: number): number {
  return Math.trunc(Math.min(Math.max(Number(wanted) || standard, 1), max));
}

/** Today, in the computer's time zone, as a range of stored times. The end is not included. */
export function localDay(): { from: string; to: string } {
  const now = new Date();
  const midnight = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);
  return { from: midnight(0).toISOString(), to: midnight(1).toISOString() };
}
