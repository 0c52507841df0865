// Dates and times as the user's locale writes them.

const time = new Intl.DateTimeFormat(undefined, { timeStyle: 'medium' });
const day = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeZone: 'UTC' });

/** Hours, minutes and seconds. */
export function timeOfDay(at: number): string {
  return time.format(at);
}

/** A calendar day given as YYYY-MM-DD; other text stays as it is. */
export function dayText(date: string): string {
  const at = Date.parse(date);
  return Number.isNaN(at) ? date : day.format(at);
}
