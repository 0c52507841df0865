// Moments to the minute, as a date field has them.

const MINUTE = 60_000;

export function nextMinute(at: number): number {
  return Math.ceil(at / MINUTE) * MINUTE;
}

/** The minute that runs is not over. */
export function isOver(at: number, now = Date.now()): boolean {
  return at + MINUTE <= now;
}

/** In local time: "2026-03-05T09:30". */
export function fieldTime(at: number): string {
  const local = new Date(at - new Date(at).getTimezoneOffset() * MINUTE);
  return local.toISOString().slice(0, 16);
}
