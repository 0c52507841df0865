// Names for the kinds of numbers and texts in records, so that a type says what a value means.

/** Epoch milliseconds. */
export type Ms = number;
/** ISO-8601 UTC text. */
export type Iso = string;
/** Local calendar day, YYYY-MM-DD. */
export type Day = string;
/** Local time in 24-hour format, HH:MM. */
export type Clock = string;

/** One of a set of texts. It can also be stored as an empty text, which means unset. */
export type Setting<T extends string> = T | '';

export interface SiteAccount {
  /** The name as the site writes it, without "@" or the like before it. */
  name: string;
  /** An id that stays the same when the name changes, if the page shows one. */
  id?: string;
}
