// Numbers, dates and times as the user's locale writes them.

const WINTER = Date.UTC(2026, 0, 1);
const SUMMER = Date.UTC(2026, 6, 1);

/** Tells the user's time zone from others; quickly, since hundreds of times on a page ask for it. */
export function timeZoneMark(): string {
  return `${new Date(WINTER).getTimezoneOffset()} ${new Date(SUMMER).getTimezoneOffset()}`;
}

/** Writes moments in local time, also after a journey: a format of `Intl` keeps its first time zone. */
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

/** A value that is missing or not a number counts as 0. */
export function numberText(value: unknown): string {
  return number.format(Number(value) || 0);
}

/** Hours, minutes and seconds. */
export const timeOfDay = localFormat({ timeStyle: 'medium' });

/** A calendar day given as YYYY-MM-DD; other text stays as it is. */
export function dayText(date: string): string {
  const at = Date.parse(date);
  return Number.isNaN(at) ? date : day.format(at);
}

/** How long ago, in the one unit that says it best; empty for what has no time. */
export function ageText(at: number | undefined, now = Date.now()): string {
  if (!at) return '';
  const minutes = Math.max(0, Math.floor((now - at) / 60_000));
  if (minutes < 1) return 'now';
  if (minutes < 60) return `${minutes} min`;
  if (minutes < 48 * 60) return `${Math.floor(minutes / 60)} h`;
  return `${Math.floor(minutes / 1440)} days`;
}

/** Local time as a date-and-time field holds it: YYYY-MM-DDTHH:MM. */
export function datetimeInput(at: number): string {
  const moment = new Date(at);
  return new Date(at - moment.getTimezoneOffset() * 60_000).toISOString().slice(0, 16);
}

/** NaN while the field is not filled in. */
export function fromDatetimeInput(text: string): number {
  return new Date(text).getTime();
}
