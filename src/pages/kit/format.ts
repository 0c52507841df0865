// Formats numbers, dates and times for the user's locale.

const WINTER = Date.UTC(2026, 0, 1);
const SUMMER = Date.UTC(2026, 6, 1);

/** A text that identifies the user's time zone. Must be fast, since a page calls it hundreds of times. */
export function timeZoneMark(): string {
  return `${new Date(WINTER).getTimezoneOffset()} ${new Date(SUMMER).getTimezoneOffset()}`;
}

/**
 * Formats times in the current time zone. An `Intl` format on its own keeps the zone in which it was created,
 * even after the user has travelled.
 */
export function localFormat(options: Intl.DateTimeFormatOptions): (at: number) => string {
  let zone = '';
  let format: Intl.DateTimeFormat;
  return (at) => {
    if (zone !== timeZoneMark()) {
      zone = timeZoneMark();
      format = new Intl.DateTimeFormat(undefined, options);
    }
    return format.format(at);
  };
}

const day = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeZone: 'UTC' });

const number = new Intl.NumberFormat();

/** A missing or invalid value counts as 0. */
export function numberText(value: unknown): string {
  return number.format(Number(value) || 0);
}

/** Hours, minutes and seconds. */
export const timeOfDay = localFormat({ timeStyle: 'medium' });

/** For a date in the form YYYY-MM-DD. Other texts stay unchanged. */
export function dayText(date: string): string {
  const at = Date.parse(date);
  return Number.isNaN(at) ? date : day.format(at);
}

/** How long ago, in the most suitable unit; empty without a valid time. */
export function ageText(at: number | undefined, now = Date.now()): string {
  if (!at) return '';
  const minutes = Math.max(0, Math.floor((now - at) / 60_000));
  if (minutes < 1) return 'now';
  if (minutes < 60) return `${minutes} min`;
  if (minutes < 48 * 60) return `${Math.floor(minutes / 60)} h`;
  return `${Math.floor(minutes / 1440)} days`;
}

/** Local time in the format of a date-and-time field: YYYY-MM-DDTHH:MM. */
export function datetimeInput(at: number): string {
  const moment = new Date(at);
  return new Date(at - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

/** NaN while the field is incomplete. */
export function fromDatetimeInput(text: string): number {
  return new Date(text).getTime();
}
