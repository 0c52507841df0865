// What agents did, as numbers and as exported files.

import type { ActivityAction } from '../records/records.ts';
import { answers, answersBare } from './request.ts';

/**
 * Describes the requests that read activity figures and export them, together with the types their
 * payloads and answers share. The summary is narrowed by range alone, while the action list, the
 * export count and the CSV export also accept a channel and an agent. The export options supply
 * the datasets, columns, channels and agents from which an export request can be put together.
 */
export type AnalyticsRange = '6h' | '12h' | '24h' | '7d' | '30d' | 'all';
export type ExportDataset = 'actions' | 'runs' | 'logs';

export type ActivityCount =
  | 'unique_people'
  | 'public_people'
  | 'direct_people'
  | 'public_actions'
  | 'comments'
  | 'replies'
  | 'dms'
  | 'emails'
  | 'content';

export interface ActivitySummary {
  totals: Record<ActivityCount, number>;
  /** Changes from the previous period of the same length; empty when the period is "all time". */
  deltas: Partial<Record<ActivityCount, number>>;
  hasPriorData: boolean;
  series: { bucket: string; method: string; people: number; actions: number }[];
  byChannel: { channel: string; people: number; actions: number }[];
}

/**
 * The count and the CSV export both extend this type with a dataset, so the same filter can be
 * passed to each and the number then describes the same selection.
 */
export interface AnalyticsFilter {
  range?: AnalyticsRange;
  channel?: string | null;
  agentId?: string | null;
}

export interface ExportDatasetInfo {
  label: string;
  /** Key and header of each column, in order. */
  columns: [key: string, header: string][];
  /** Keys of the columns that contain no texts and no people. */
  metadata: string[];
}

export interface ExportOptions {
  datasets: Record<ExportDataset, ExportDatasetInfo>;
  channels: string[];
  agents: { agent_id: string; name: string }[];
}

/**
 * Typed through `totals`, which requires each key of ActivityCount: a new kind of count does not
 * compile until it has a zero here.
 */
const NOTHING_COUNTED: ActivitySummary['totals'] = {
  unique_people: 0,
  public_people: 0,
  direct_people: 0,
  public_actions: 0,
  comments: 0,
  replies: 0,
  dms: 0,
  emails: 0,
  content: 0,
};
/**
 * One object stands for all three datasets in the empty export options, so a change made to it in
 * place would show in each of them.
 */
const NO_COLUMNS: ExportDatasetInfo = { label: '', columns: [], metadata: [] };

export const analyticsRequests = {
  'get-analytics-summary': answersBare<
    { range?: AnalyticsRange },
    { range: AnalyticsRange } & ActivitySummary
  >({
    range: '24h',
    totals: NOTHING_COUNTED,
    deltas: {},
    hasPriorData: false,
    series: [],
    byChannel: [],
  }).as('getAnalyticsSummary'),
  'get-analytics-actions': answersBare<AnalyticsFilter & { limit?: number }, ActivityAction[]>([]).as(
    'getAnalyticsActions',
  ),
  'get-analytics-export-options': answersBare<undefined, ExportOptions>({
    datasets: { actions: NO_COLUMNS, runs: NO_COLUMNS, logs: NO_COLUMNS },
    channels: [],
    agents: [],
  }).as('getAnalyticsExportOptions'),
  'get-analytics-export-count': answersBare<AnalyticsFilter & { dataset: ExportDataset }, { count: number }>({
    count: 0,
  }).as('getAnalyticsExportCount'),
  'export-analytics-csv': answers<
    AnalyticsFilter & { dataset: ExportDataset; preset?: 'full' | 'metadata' | 'custom'; fields?: string[] },
    { path: string; count: number },
    { canceled: true }
  >().as('exportAnalyticsCsv'),
};
