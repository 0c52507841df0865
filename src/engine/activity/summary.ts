// The key figures and charts of a period: whom the agents reached, how often, on which channels and when.

import type { ActivityCount, ActivitySummary, Ms } from '../../shared/shared.ts';
import type { Database } from '../../store/store.ts';
import { IS_CONFIRMED } from './reads.ts';

export type Bucket = 'hour' | 'day' | 'week' | 'month';

export interface Period {
  /** 0 for the whole history. */
  sinceTs?: Ms;
  beforeTs?: Ms;
  bucket?: Bucket;
}

type Totals = Record<ActivityCount, number>;
type ChannelRow = Totals & { channel: string; actions: number };

export function createSummary(getDb: () => Database) {
  /** Each person counts once in each channel. No person is in two channels, so the sum is right too. */
  const byChannel = (since: Ms, before: Ms) => getDb().all<ChannelRow>(BY_CHANNEL, { since, before });

  return function summary({
    sinceTs = 0,
    beforeTs = Date.now() + 1,
    bucket = 'day',
  }: Period = {}): ActivitySummary {
    const channels = byChannel(sinceTs, beforeTs);
    const totals = sum(channels);
    const prior = sinceTs > 0 ? sum(byChannel(2 * sinceTs - beforeTs, sinceTs)) : undefined;
    return {
      totals,
      deltas: prior ? record((count) => totals[count] - prior[count]) : {},
      hasPriorData:
        prior !== undefined && prior.public_actions + prior.dms + prior.emails + prior.content > 0,
      series: getDb().all(SERIES, {
        since: sinceTs,
        before: beforeTs,
        format: FORMATS[bucket] ?? FORMATS.day,
      }),
      byChannel: channels.map(({ channel, unique_people: people, actions }) => ({
        channel,
        people,
        actions,
      })),
    };
  };
}

const COUNTS: ActivityCount[] = [
  'unique_people',
  'public_people',
  'direct_people',
  'public_actions',
  'comments',
  'replies',
  'dms',
  'emails',
  'content',
];

const record = (value: (count: ActivityCount) => number) =>
  Object.fromEntries(COUNTS.map((count) => [count, value(count)])) as Totals;

const sum = (rows: Totals[]) => record((count) => rows.reduce((total, row) => total + row[count], 0));

const IN_PERIOD = `${IS_CONFIRMED} AND ts >= :since AND ts < :before`;

/** Groups by person first, which is much faster than counting distinct people for each figure. */
const BY_CHANNEL = `
  SELECT channel,
    sum(is_known AND public_actions + dms + emails > 0) AS unique_people,
    sum(is_known AND public_actions > 0) AS public_people,
    sum(is_known AND dms + emails > 0) AS direct_people,
    sum(public_actions) AS public_actions, sum(comments) AS comments, sum(replies) AS replies,
    sum(dms) AS dms, sum(emails) AS emails, sum(content) AS content, sum(actions) AS actions
  FROM (
    SELECT channel, coalesce(recipient_key, '') <> '' AS is_known,
      sum(method = 'public') AS public_actions,
      sum(method = 'public' AND type LIKE '%comment%') AS comments,
      sum(method = 'public' AND type = 'reply') AS replies,
      sum(method = 'dm') AS dms, sum(method = 'email') AS emails, sum(method = 'content') AS content,
      count(*) AS actions
    FROM activity WHERE ${IN_PERIOD} GROUP BY channel, coalesce(recipient_key, ''))
  GROUP BY channel ORDER BY unique_people DESC, actions DESC, channel`;

const FORMATS: Record<Bucket, string> = {
  hour: '%Y-%m-%dT%H:00',
  day: '%Y-%m-%d',
  week: '%Y-W%W',
  month: '%Y-%m',
};

/** Converts to local time only once for each quarter of an hour, since clocks never change within one. */
const SERIES = `
  WITH quarters AS MATERIALIZED (
    SELECT quarter, strftime(:format, quarter * 900, 'unixepoch', 'localtime') AS bucket
    FROM (SELECT DISTINCT ts / 900000 AS quarter FROM activity WHERE ts >= :since AND ts < :before))
  SELECT bucket, method,
    count(DISTINCT CASE WHEN recipient_key <> '' THEN channel || ':' || recipient_key END) AS people,
    count(*) AS actions
  FROM activity CROSS JOIN quarters ON quarter = ts / 900000
  WHERE ${IN_PERIOD} GROUP BY bucket, method ORDER BY bucket, method`;
