// Durations in milliseconds.

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
export const WEEK = 7 * DAY;

/** The time in a text, in milliseconds; 0 if there is none. */
export const momentOf = (text: string | null | undefined): number => Date.parse(text ?? '') || 0;
