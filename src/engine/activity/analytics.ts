// Requests of the Analytics page. Each first updates the activity log.

import { join } from 'node:path';
import { downloadsFolder } from '../../platform/platform.ts';
import { type AnalyticsFilter, DAY, type Handlers, HOUR, type Ms, messageOf } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { DATASETS, datasetOf } from './csv.ts';
import type { Reader } from './reader.ts';
import { type ActivityFilters, complete } from './reads.ts';
import type { ActivityFile } from './store.ts';
import type { Bucket } from './summary.ts';

export interface AnalyticsServices {
  file: Pick<ActivityFile, 'getDb' | 'close'>;
  reader: Reader;
  /** Opens another thread, for work that would take too long here. */
  openReader(): Reader;
  syncAllAgents(): Promise<void>;
}

const RANGE_MS = new Map([
  ['6h', 6 * HOUR],
  ['12h', 12 * HOUR],
  ['24h', DAY],
  ['7d', 7 * DAY],
  ['30d', 30 * DAY],
]);
const USUAL_RANGE = '24h';

export function analyticsRequests(host: Pick<Host, 'chooseSavePath'>, services: AnalyticsServices): Handlers {
  const { file, reader, openReader, syncAllAgents } = services;

  const upToDate =
    <Payload, Answer>(answer: (payload: Payload) => Promise<Answer>) =>
    async (payload: Payload): Promise<Answer> => {
      file.getDb();
      await syncAllAgents();
      try {
        return await answer(payload);
      } catch (error) {
        // The reading thread cannot repair a damaged file. The connection here may not have noticed the
        // damage yet, so it checks the file.
        if (/malformed|not a database/.test(messageOf(error))) {
          file.close();
          file.getDb().check();
          // A new reader starts from the beginning, which the repaired or new file needs.
          reader.close();
        }
        throw error;
      }
    };

  return {
    'get-analytics-summary': upToDate(async ({ range = USUAL_RANGE }) => {
      const bucket = bucketFor(range, range === 'all' ? await reader.ask('oldestActionTs') : 0);
      return { range, ...(await reader.ask('summary', { sinceTs: beginOfRange(range), bucket })) };
    }),
    'get-analytics-actions': upToDate(async ({ limit, ...filter }) =>
      (await reader.ask('listBareActions', { ...filtersOf(filter), limit })).map(complete),
    ),
    'get-analytics-export-options': upToDate(async () => ({
      datasets: DATASETS,
      ...(await reader.ask('filterOptions')),
    })),
    'get-analytics-export-count': upToDate(async ({ dataset, ...filter }) => ({
      count: await reader.ask('count', datasetOf(dataset), filtersOf(filter)),
    })),

    'export-analytics-csv': upToDate(async ({ dataset, preset, fields, ...filter }) => {
      if (preset === 'custom' && !(Array.isArray(fields) && fields.length > 0)) {
        return { ok: false, error: 'Choose at least one field' };
      }
      const name = datasetOf(dataset);
      const { label } = DATASETS[name];
      const filters = { ...filtersOf(filter), limit: -1 };
      const path = await host.chooseSavePath({
        title: `Export ${label}`,
        defaultPath: join(downloadsFolder(), fileName(label, filter)),
      });
      if (!path) return { ok: false, canceled: true };
      const exporter = openReader();
      try {
        const count = await exporter.ask('exportCsv', path, name, filters, { preset, fields });
        return { ok: true, path, count };
      } finally {
        exporter.close();
      }
    }),
  };
}

/** 0 for a range without a start. */
export function beginOfRange(range: string, now = Date.now()): Ms {
  const length = RANGE_MS.get(range);
  return length ? now - length : 0;
}

/** The period that one point of the chart covers. For the whole history, it depends on the oldest action. */
export function bucketFor(range: string, oldest: Ms, now = Date.now()): Bucket {
  if (range !== 'all') return (RANGE_MS.get(range) ?? Infinity) <= DAY ? 'hour' : 'day';
  const span = oldest ? now - oldest : 0;
  if (span > 365 * DAY) return 'month';
  return span > 90 * DAY ? 'week' : 'day';
}

function filtersOf({ range = USUAL_RANGE, channel, agentId }: AnalyticsFilter): ActivityFilters {
  return { sinceTs: beginOfRange(range), channel, agentId };
}

function fileName(label: string, { channel, range = USUAL_RANGE }: AnalyticsFilter): string {
  const date = new Date().toISOString().slice(0, 10);
  return `tarvo-${[label, channel, range].map(safePart).join('-')}-${date}.csv`;
}

function safePart(value: string | null | undefined): string {
  const words = (value ?? '').toLowerCase().match(/[a-z0-9]+/g);
  return words?.join('-') ?? 'all';
}
