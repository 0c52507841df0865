// Durations in milliseconds.

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
export const WEEK = 7 * DAY;

/**
 * Whether the computer's clock can be right. When its battery is empty, it starts decades away from the present, and
 * stays there until the network has set it.
 */
export const isClockPossible = (now = Date.now()): boolean => now > Date.UTC(2020) && now < Date.UTC(2060);

/** Whether a session has ended, `exp` seconds after 1970. None ends because the clock is decades ahead. */
export const hasExpired = (exp: number): boolean => isClockPossible() && !(exp * 1000 > Date.now());

/** The time in a text, in milliseconds; 0 if there is none. */
export const momentOf = (text: string | null | undefined): number => Date.parse(text ?? '') || 0;
