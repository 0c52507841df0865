// Names for the kinds of numbers and texts that records hold, so that a type says which one it is.

/** Epoch milliseconds. */
export type Ms = number;
/** ISO-8601 UTC text. */
export type Iso = string;
/** Local calendar day, YYYY-MM-DD. */
export type Day = string;
/** Local 24-hour time, HH:MM. */
export type Clock = string;

/** An enumerated text as it is stored: empty text can stand there too and means unset. */
export type Setting<T extends string> = T | '';
