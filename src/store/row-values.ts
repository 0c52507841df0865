// How times and limits are brought into the form that the databases keep and compare.

/** A time as the tables hold it. */
export function isoTime(ms = Date.now()): string {
  return new Date(ms).toISOString();
}

/** A number of rows to read: 0 and anything that is not a number give the default. */
export function rowLimit(wanted: unknown, standard: number, most: number): number {
  return Math.trunc(Math.min(Math.max(Number(wanted) || standard, 1), most));
}

/** The current calendar day of this computer as a range of stored times, the end not included. */
export function localDay(): { from: string; to: string } {
  const now = new Date();
  const midnight = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);
  return { from: midnight(0).toISOString(), to: midnight(1).toISOString() };
}
