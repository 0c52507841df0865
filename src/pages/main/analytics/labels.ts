// Periods, channels, methods and times in words.

import { type ActivityChannel, type AnalyticsRange, DAY, HOUR, SITE_NAMES } from '../../../shared/shared.ts';
import { localFormat } from '../../kit/kit.ts';

export const RANGES: { key: AnalyticsRange; label: string }[] = [
  { key: '6h', label: '6 hours' },
  { key: '12h', label: '12 hours' },
  { key: '24h', label: '24 hours' },
  { key: '7d', label: '7 days' },
  { key: '30d', label: '30 days' },
  { key: 'all', label: 'All time' },
];

export function channelLabel(channel: string): string {
  if (!channel) return 'Other';
  return (
    SITE_NAMES[channel as ActivityChannel] ??
    channel.replace(/(^|-)([a-z])/gi, (_, before, letter) => (before ? ' ' : '') + letter.toUpperCase())
  );
}

/** The ways of reaching people: the names for one action and for several, and a colour. */
export const METHODS = {
  public: { one: 'Comment / reply', many: 'Comments and replies', color: '#a855f7' },
  dm: { one: 'DM', many: 'DMs', color: '#4aa8ff' },
  email: { one: 'Email', many: 'Email', color: '#4ade80' },
};

export const momentLabel = localFormat({
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});
export const fullMomentLabel = localFormat({ dateStyle: 'full', timeStyle: 'medium' });

const utc = { timeZone: 'UTC' } as const;
const day = new Intl.DateTimeFormat(undefined, { ...utc, month: 'short', day: 'numeric' });
const hour = new Intl.DateTimeFormat(undefined, {
  ...utc,
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});
const month = new Intl.DateTimeFormat(undefined, { ...utc, month: 'short', year: 'numeric' });

/**
 * The name of a period in local time. The keys come from the activity log: 2026-03-05T14:00, 2026-03-05,
 * 2026-W09 or 2026-03.
 */
export function bucketLabel(bucket: string): string {
  const [, year, week] = /^(\d{4})-W(\d\d)$/.exec(bucket) ?? [];
  if (week) return day.format(firstDay(Number(year), Number(week)));
  const at = Date.parse(bucket.includes('T') ? `${bucket}Z` : bucket);
  if (Number.isNaN(at)) return bucket;
  const format = bucket.includes('T') ? hour : bucket.length === 7 ? month : day;
  return format.format(at);
}

/** Adds the missing periods in which nothing happened. */
export function withoutGaps(buckets: string[]): string[] {
  const all: string[] = [];
  const last = buckets.at(-1) ?? '';
  for (let next = buckets[0]; next && next <= last && all.length < MAX_PERIODS; next = after(next))
    all.push(next);
  return buckets.every((bucket) => all.includes(bucket)) ? all : buckets;
}

/** More periods than any chart has. */
const MAX_PERIODS = 1000;

function after(bucket: string): string {
  const [, year, week] = (/^(\d{4})-W(\d\d)$/.exec(bucket) ?? []).map(Number);
  if (week !== undefined) {
    const isLast = new Date(firstDay(year, week + 1)).getUTCFullYear() > year;
    // The next year's first week is 1 if that year begins on a Monday, and otherwise 0.
    const first = firstDay(year + 1, 1) === Date.UTC(year + 1, 0, 1) ? 1 : 0;
    return isLast ? weekOf(year + 1, first) : weekOf(year, week + 1);
  }
  const at = new Date(bucket.includes('T') ? `${bucket}Z` : bucket);
  if (Number.isNaN(at.getTime())) return '';
  if (bucket.length === 7) at.setUTCMonth(at.getUTCMonth() + 1);
  else at.setTime(at.getTime() + (bucket.includes('T') ? HOUR : DAY));
  return at.toISOString().slice(0, bucket.length);
}

const weekOf = (year: number, week: number) => `${year}-W${String(week).padStart(2, '0')}`;

/** Weeks begin on Mondays. The days before the first Monday are week 0. */
function firstDay(year: number, week: number): number {
  const daysToMonday = (8 - new Date(Date.UTC(year, 0, 1)).getUTCDay()) % 7;
  return Date.UTC(year, 0, week === 0 ? 1 : 1 + daysToMonday + 7 * (week - 1));
}
