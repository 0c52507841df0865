// Suggests a good time for an e-mail: the morning of the next working day, in the recipient's time zone if
// that is known, and otherwise in the user's.

import { type CampaignSettings, MINUTE } from '../../shared/shared.ts';
import {
  CITY_ZONES,
  COUNTRY_CODES,
  COUNTRY_ZONES,
  canonicalZone,
  PROVINCE_ZONES,
  US_STATE_ZONES,
  zonesOfCountry,
} from './places.ts';

export interface SendTimeSuggestion {
  whenMs: number;
  /** The recipient's time zone; null means the user's own time. */
  zone: string | null;
  basis: 'prospect' | 'user';
  localLabel: string;
}

type SendTimeOptions = Partial<
  Pick<CampaignSettings, 'sendWindowStart' | 'sendWindowEnd' | 'recipientTimezone' | 'startDate'>
>;

interface Wall {
  year: number;
  /** From 1. */
  month: number;
  day: number;
}

/**
 * The time zone of a place as people write it, such as "Austin TX startup scene"; null when it cannot be
 * told.
 */
export function inferZone(location: string | null | undefined): string | null {
  const text = normalize(location);
  if (!text) return null;
  const parts = text
    .split(',')
    .flatMap((part) => cityAndState(part.trim()))
    .filter(Boolean);
  const candidates = [text, ...parts];
  const country = zonesOfCountry(parts.at(-1) ?? '');
  /** The time zone of a place. If several places have the same name, the country decides. */
  const find = (zones: ReadonlyMap<string, string>, place: string) => {
    // "Kassel, DE" is in Germany, unless the user's own customers may be in Delaware.
    if (place === 'de' && zones === US_STATE_ZONES && !isInAmerica()) return undefined;
    const zone = zones.get(place);
    return zone && (!country || country.includes(canonicalZone(zone))) ? zone : undefined;
  };
  const city = candidates.find((candidate) => CITY_ZONES.has(candidate));
  if (city) {
    // "DE" in "Berlin, DE" means Germany, not Delaware.
    const abbreviation = COUNTRY_CODES.get(CITY_ZONES.get(city) ?? '');
    // Some towns are named after a famous city: Athens in Georgia, London in Ontario.
    const regions = parts.slice(parts.indexOf(city) + 1).filter((part) => part !== abbreviation);
    const region = regions.flatMap((part) => REGIONS.map((zones) => find(zones, part))).find(Boolean);
    const zone = region ?? find(CITY_ZONES, city);
    if (zone) return zone;
  }
  for (const zones of REGIONS) {
    const place = candidates.find((candidate) => find(zones, candidate));
    if (place) return zones.get(place) ?? null;
  }
  if (country?.length === 1) return country[0];
  // Within a sentence, "in", "me" and "or" are not abbreviations of states.
  const words = text
    .replaceAll(',', ' ')
    .split(' ')
    .filter((word) => word.length > 2);
  for (const [index, word] of words.entries()) {
    const phrase = `${word} ${words[index + 1] ?? ''}`;
    const zone =
      find(CITY_ZONES, phrase) ??
      find(CITY_ZONES, word) ??
      find(US_STATE_ZONES, phrase) ??
      find(US_STATE_ZONES, word);
    if (zone) return zone;
  }
  return null;
}

const isInAmerica = () => new Intl.DateTimeFormat().resolvedOptions().timeZone.startsWith('America/');

const REGIONS = [US_STATE_ZONES, PROVINCE_ZONES, COUNTRY_ZONES];

/** Splits "athens ga" into city and state. */
function cityAndState(part: string): string[] {
  const [, city = '', state = ''] = /^(.+) ([a-z]{2})$/.exec(part) ?? [];
  const isBoth = CITY_ZONES.has(city) && (US_STATE_ZONES.has(state) || PROVINCE_ZONES.has(state));
  return isBoth ? [city, state] : [part];
}

const normalize = (location: string | null | undefined) =>
  String(location ?? '')
    .toLowerCase()
    .replace(/[().]/g, ' ')
    .replace(/[^a-z\u00c0-\u024f\s,]/g, ' ')
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .replace(/\s+/g, ' ')
    .trim();

/** Kept, since it takes long to make one, and a list has thousands of people. */
const clocks = new Map<string, Intl.DateTimeFormat>();

function clockIn(zone: string): Intl.DateTimeFormat {
  const known = clocks.get(zone);
  if (known) return known;
  const numeric = 'numeric';
  const date = { year: numeric, month: numeric, day: numeric } as const;
  const time = { hour: numeric, minute: numeric, second: numeric, hourCycle: 'h23' } as const;
  const made = new Intl.DateTimeFormat('en-US', { timeZone: zone, ...date, ...time });
  clocks.set(zone, made);
  return made;
}

/** The offset of a time zone from UTC at a given instant. */
function zoneOffsetMinutes(zone: string, instant: number): number {
  const parts = clockIn(zone).formatToParts(instant);
  const part = (name: string) => Number(parts.find(({ type }) => type === name)?.value);
  const wall = Date.UTC(
    part('year'),
    part('month') - 1,
    part('day'),
    part('hour'),
    part('minute'),
    part('second'),
  );
  return Math.round((wall - instant) / 60_000);
}

/** The instant at which clocks in the zone show this time. */
export function zonedWallTimeToUtcMs(zone: string, { year, month, day }: Wall, hour: number, minute: number) {
  const asUtc = Date.UTC(year, month - 1, day, hour, minute);
  const before = (instant: number) => asUtc - zoneOffsetMinutes(zone, instant) * 60_000;
  // Calculated twice, because the offset may change to or from summer time in between.
  return before(before(asUtc));
}

/** What a clock shows. */
export interface Clock {
  hour: number;
  minute: number;
}

export function clockOf(instant: number, zone: string | null): Clock {
  const time = zone ? new Date(instant + zoneOffsetMinutes(zone, instant) * MINUTE) : new Date(instant);
  return zone
    ? { hour: time.getUTCHours(), minute: time.getUTCMinutes() }
    : { hour: time.getHours(), minute: time.getMinutes() };
}

/** When clocks in the zone show this time on a day of the user, which begins at `midnight`. */
export function timeOn(midnight: number, zone: string | null, { hour, minute }: Clock): number {
  if (!zone) return new Date(midnight).setHours(hour, minute);
  const day = wallOf(midnight, zone);
  const time = zonedWallTimeToUtcMs(zone, day, hour, minute);
  return time < midnight ? zonedWallTimeToUtcMs(zone, { ...day, day: day.day + 1 }, hour, minute) : time;
}

/** The campaign's first day must have begun both for the user and for the recipient. */
export function notBefore(settings: SendTimeOptions | null | undefined, zone: string | null): number {
  const first = dateOf(settings?.startDate);
  if (!first) return 0;
  const midnight = new Date(first.year, first.month - 1, first.day).getTime();
  return zone ? Math.max(midnight, zonedWallTimeToUtcMs(zone, first, 0, 0)) : midnight;
}

/** Two hours after the campaign's window opens, as long as it is still open then. */
export function goodHour(settings: SendTimeOptions | null | undefined): Clock {
  const start = readClock(settings?.sendWindowStart) ?? { hour: 9, minute: 0 };
  const end = readClock(settings?.sendWindowEnd) ?? { hour: 16, minute: 0 };
  const hour = Math.min(start.hour + 2, Math.max(start.hour, end.hour - 1));
  return { hour, minute: start.minute };
}

/** The recipient's time zone; null when it is not known, or the user wants their own. */
export const zoneFor = (
  location: string | null | undefined,
  settings: SendTimeOptions | null | undefined,
): string | null => (settings?.recipientTimezone === false ? null : inferZone(location));

/**
 * Whether it is a working day in the zone, and its daytime, and when that begins and ends on the user's clock.
 */
export function dayIn(
  zone: string | null,
  now = Date.now(),
): { isWorking: boolean; isNow: boolean; hours: string } {
  const at = (hour: number) => {
    if (!zone) return new Date(now).setHours(hour, 0, 0, 0);
    return zonedWallTimeToUtcMs(zone, wallOf(now, zone), hour, 0);
  };
  const [begin, end] = [at(MORNING), at(EVENING)];
  const isWorking = isWorkingDay(now, zone);
  return {
    isWorking,
    isNow: now >= begin && now < end && isWorking,
    hours: `from ${hourText(begin)} to ${hourText(end)} your time`,
  };
}

const MORNING = 8;
const EVENING = 20;

/** On weekends businesses read no mail. `zone`: the recipient's, or null for the user's. */
export function isWorkingDay(instant: number, zone: string | null): boolean {
  const day = zone
    ? new Date(instant + zoneOffsetMinutes(zone, instant) * MINUTE).getUTCDay()
    : new Date(instant).getDay();
  return day % 6 !== 0;
}

function nextWorkingDay(time: number, zone: string | null): number {
  let day = time;
  while (!isWorkingDay(day, zone)) day = daysLater(day, zone, 1);
  return day;
}

function daysLater(planned: number, zone: string | null, days: number): number {
  if (!zone) return new Date(planned).setDate(new Date(planned).getDate() + days);
  const { year, month, day } = wallOf(planned, zone);
  const wall = new Date(planned + zoneOffsetMinutes(zone, planned) * MINUTE);
  const at = zonedWallTimeToUtcMs(
    zone,
    { year, month, day: day + days },
    wall.getUTCHours(),
    wall.getUTCMinutes(),
  );
  return at + (planned % MINUTE);
}

export function defaultSendTime(
  location: string | null | undefined,
  now: number = Date.now(),
  options: SendTimeOptions = {},
): SendTimeSuggestion {
  const { hour, minute } = goodHour(options);
  const earliest = dateOf(options.startDate);
  const followsRecipient = options.recipientTimezone !== false;
  const zone = zoneFor(location, options);

  if (!zone) {
    const today = new Date(now);
    const tomorrow = { year: today.getFullYear(), month: today.getMonth() + 1, day: today.getDate() + 1 };
    const at = ({ year, month, day }: Wall) => new Date(year, month - 1, day, hour, minute).getTime();
    const whenMs = nextWorkingDay(Math.max(at(tomorrow), earliest ? at(earliest) : 0), zone);
    const unknown = followsRecipient ? " (couldn't infer their timezone)" : '';
    return { whenMs, zone, basis: 'user', localLabel: `${clock(whenMs)} your time${unknown}` };
  }

  const at = (day: Wall) => zonedWallTimeToUtcMs(zone, day, hour, minute);
  const today = wallOf(now, zone);
  const days = [{ ...today, day: today.day + 1 }];
  // The campaign's first day must have begun both for the user and for the recipient.
  if (earliest) {
    const midnight = new Date(earliest.year, earliest.month - 1, earliest.day).getTime();
    const first = wallOf(midnight, zone);
    days.push(earliest, at(first) < midnight ? { ...first, day: first.day + 1 } : first);
  }
  const whenMs = nextWorkingDay(Math.max(...days.map(at)), zone);
  const localLabel = `${clock(whenMs, zone)} for them (${zone.replaceAll('_', ' ')})`;
  return { whenMs, zone, basis: 'prospect', localLabel };
}

function readClock(text: string | undefined): Clock | undefined {
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(text ?? '') ?? [];
  return hour ? { hour: Math.min(Number(hour), 23), minute: Number(minute) } : undefined;
}

function dateOf(text: string | null | undefined): Wall | undefined {
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(text ?? '') ?? [];
  return year ? { year: Number(year), month: Number(month), day: Number(day) } : undefined;
}

function wallOf(instant: number, zone: string): Wall {
  const wall = new Date(instant + zoneOffsetMinutes(zone, instant) * 60_000);
  return { year: wall.getUTCFullYear(), month: wall.getUTCMonth() + 1, day: wall.getUTCDate() };
}

/** Such as "11:00 AM". */
const hourText = (instant: number, timeZone?: string): string =>
  new Intl.DateTimeFormat('en-US', { timeZone, hour: 'numeric', minute: '2-digit' })
    .format(instant)
    // Newer versions of Node put a narrow space before "AM", which some fonts lack.
    .replace(/\s/g, ' ');

/** Such as "11:00 AM Tue". */
function clock(instant: number, timeZone?: string): string {
  const day = new Intl.DateTimeFormat('en-US', { timeZone, weekday: 'short' }).format(instant);
  return `${hourText(instant, timeZone)} ${day}`;
}
