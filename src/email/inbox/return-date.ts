// Reads from an automatic answer until when somebody is away: "until 5 January", "am 7.1. wieder da", "back
// on Monday".

import { DAY } from '../../shared/shared.ts';
import { authoredText } from './authored-text.ts';
import { plainWords } from './plain-words.ts';

/**
 * A date without a year means the next such day if it is at most this far away, and otherwise the last one.
 */
const NEAR = 180 * DAY;
/** A date further away than this is a misreading. */
const FAR = 400 * DAY;
/** For an ambiguous date such as 3/2: the later reading counts if it is at most this far away. */
const SOON = 60 * DAY;

/** Languages whose names of months and days are known. */
const LANGUAGES = 'en de fr es it nl pt pl sv da nb fi cs sk hu ro tr ru uk el'.split(' ');
const WITH_SHORT_NAMES = ['en', 'de', 'nl', 'fr', 'es'];

/**
 * The day after the latest date in the text, seen from the day on which it was written; null without a date.
 */
export function returnAfter(text: string, written: number | Date = Date.now()): string | null {
  const own = plainWords(authoredText(text).slice(0, 5000).toLowerCase());
  const today = Math.floor(Number(written) / DAY) * DAY;
  const dates = datesIn(own, today).filter((date) => date >= today);
  const last = dates.length > 0 ? Math.max(...dates) : nextWeekday(own, today);
  return last === undefined ? null : new Date(last + DAY).toISOString();
}

function datesIn(text: string, today: number): number[] {
  const { months } = names();
  const month = [...months.keys()].join('|');
  const monthOf = (name: string) => months.get(name) ?? 0;
  const found: (number | undefined)[] = [];
  const look = (pattern: string, read: (...parts: string[]) => number | undefined) => {
    for (const [, ...parts] of text.matchAll(new RegExp(pattern, 'gu'))) found.push(read(...parts));
  };
  look(String.raw`(?<!\d)(\d{4})-(\d\d)-(\d\d)(?!\d)`, (y, m, d) => dateOf(d, +m, y, today));
  look(
    String.raw`(?<!\d)(\d{1,2})(?:\.|st|nd|rd|th|er|º|ª)?(?: of| de| di)? ?(${month})(?!\p{L})(?:\.?,? (?:de |of )?(\d{4}))?`,
    (d, m, y) => dateOf(d, monthOf(m), y, today),
  );
  look(String.raw`(?<!\p{L})(${month})\.? (\d{1,2})(?:st|nd|rd|th)?(?![\d:])(?:,? (\d{4}))?`, (m, d, y) =>
    dateOf(d, monthOf(m), y, today),
  );
  look(
    String.raw`(?<![\d.,])(\d{1,2})\. ?(\d{1,2})\.(?: ?(\d{4}|\d\d)(?!\d))?(?!\d)|(?<![\d.,])(\d\d)\.(\d\d)(?![\d.,])`,
    (d, m, y, day = d, itsMonth = m) => dateOf(day, +itsMonth, y, today),
  );
  look(String.raw`(?<![\d/-])(\d{1,2})[/-](\d{1,2})(?:[/-](\d{4}|\d\d))?(?![\d/-])`, (a, b, y) => {
    const both = [dateOf(a, +b, y, today), dateOf(b, +a, y, today)].filter((date) => date !== undefined);
    const soon = both.filter((date) => date > today && date <= today + SOON);
    return soon.length > 0 ? Math.max(...soon) : undefined;
  });
  return found.filter((date) => date !== undefined);
}

/** Midnight UTC of that day. Undefined when there is no such day, or when it is implausible. */
function dateOf(day: string, month: number, year: string | undefined, today: number): number | undefined {
  const thisYear = new Date(today).getUTCFullYear();
  const inYear = (aYear: number) => {
    const date = new Date(Date.UTC(aYear, month - 1, +day));
    return date.getUTCMonth() === month - 1 && date.getUTCDate() === +day ? date.getTime() : undefined;
  };
  const known = year && inYear(+year < 100 ? 2000 + +year : +year);
  if (year) return known && known <= today + FAR ? known : undefined;
  return [inYear(thisYear), inYear(thisYear + 1)].find(
    (date) => date !== undefined && date >= today && date <= today + NEAR,
  );
}

/** The last of the named weekdays, counted from today. */
function nextWeekday(text: string, today: number): number | undefined {
  const named = text.match(/\p{L}+/gu)?.map((word) => names().weekdays.get(word)) ?? [];
  const ahead = named
    .filter((day) => day !== undefined)
    .map((day) => (day - new Date(today).getUTCDay() + 7) % 7 || 7);
  return ahead.length > 0 ? today + Math.max(...ahead) * DAY : undefined;
}

interface Names {
  /** Numbers from 1 on. */
  months: Map<string, number>;
  /** Sunday is 0. */
  weekdays: Map<string, number>;
}

let known: Names | undefined;

/** Names of months and weekdays in the form used within a date: Russian and other languages inflect them. */
function names(): Names {
  if (known) return known;
  const months = new Map<string, number>();
  const weekdays = new Map<string, number>();
  const addNames = (language: string, length: 'long' | 'short') => {
    const format = new Intl.DateTimeFormat(language, {
      weekday: 'long',
      day: 'numeric',
      month: length,
      timeZone: 'UTC',
    });
    for (let month = 0; month < 12; month++) {
      const first = new Date(Date.UTC(2027, month, 1)).getUTCDay();
      // Takes a different weekday from each month, so that all seven occur.
      const date = new Date(Date.UTC(2027, month, 1 + ((month - first + 14) % 7)));
      for (const { type, value } of format.formatToParts(date)) {
        const name = plainWords(value.toLowerCase()).replace(/\.$/, '');
        if (type === 'month' && /^\p{L}{3,}$/u.test(name)) months.set(name, month + 1);
        if (type === 'weekday') weekdays.set(name.replace(/-feira$/, ''), date.getUTCDay());
      }
    }
  };
  for (const language of LANGUAGES) addNames(language, 'long');
  for (const language of WITH_SHORT_NAMES) addNames(language, 'short');
  known = { months, weekdays };
  return known;
}
