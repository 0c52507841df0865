// Exports the activity log for spreadsheets.

import type { ActivityAction, ExportDataset, ExportDatasetInfo, Ms, RunRecord } from '../../shared/shared.ts';
import type { Rows, RunLogRow } from './reads.ts';

export interface CsvChoice {
  /** Any value except `metadata` and `custom` means all columns. */
  preset?: 'full' | 'metadata' | 'custom';
  /** The keys of the columns, for `custom`. */
  fields?: string[];
}

type Cell = string | number | null | undefined;

export const DATASETS: Record<ExportDataset, ExportDatasetInfo> = {
  actions: dataset(
    'Published Actions',
    {
      occurred_at: 'Occurred at',
      agent_name: 'Agent',
      agent_id: 'Agent ID',
      channel: 'Channel',
      platform: 'Platform',
      method: 'Method',
      action_type: 'Action type',
      recipient: 'Recipient',
      subject: 'Subject',
      content: 'Content',
      source_url: 'Source URL',
      destination_url: 'Destination URL',
      status: 'Status',
      run_id: 'Run ID',
    },
    ['recipient', 'subject', 'content', 'source_url', 'destination_url'],
  ),
  runs: dataset(
    'Agent Runs',
    {
      run_id: 'Run ID',
      agent_name: 'Agent',
      agent_id: 'Agent ID',
      channel: 'Channel',
      platform: 'Platform',
      trigger_type: 'Trigger',
      started_at: 'Started at',
      ended_at: 'Ended at',
      duration_seconds: 'Duration seconds',
      outcome: 'Outcome',
      posts: 'Posts',
      public_actions: 'Public actions',
      direct_actions: 'Direct actions',
      drafts_created: 'Drafts created',
      yield_scraped: 'Items scraped',
      yield_filtered: 'Items filtered',
      error: 'Error',
    },
    [
      'posts',
      'public_actions',
      'direct_actions',
      'drafts_created',
      'yield_scraped',
      'yield_filtered',
      'error',
    ],
  ),
  logs: dataset(
    'Detailed Run Logs',
    {
      occurred_at: 'Occurred at',
      run_id: 'Run ID',
      agent_name: 'Agent',
      agent_id: 'Agent ID',
      channel: 'Channel',
      platform: 'Platform',
      severity: 'Severity',
      message: 'Operational message',
    },
    ['message'],
  ),
};

/** `details` are the columns with contents, such as texts. All others count as metadata. */
function dataset(label: string, headers: Record<string, string>, details: string[]): ExportDatasetInfo {
  const metadata = Object.keys(headers).filter((key) => !details.includes(key));
  return { label, columns: Object.entries(headers), metadata };
}

const SHAPES: { [Name in ExportDataset]: (row: Rows[Name]) => Record<string, Cell> } = {
  actions: (action: ActivityAction) => ({
    occurred_at: isoTime(action.ts),
    agent_name: action.agentName,
    agent_id: action.agentId,
    channel: action.channel,
    platform: action.platform,
    method: action.method,
    action_type: action.type,
    recipient: action.recipient,
    subject: action.subject,
    content: action.content,
    source_url: action.sourceUrl,
    destination_url: action.destinationUrl,
    status: action.status,
    run_id: action.runId,
  }),
  runs: (run: RunRecord) => ({
    ...run,
    started_at: isoTime(run.started_at),
    ended_at: isoTime(run.ended_at),
    duration_seconds: run.duration_ms === null ? null : Math.round(run.duration_ms / 1000),
  }),
  logs: (line: RunLogRow) => ({ ...line, occurred_at: isoTime(line.ts), severity: line.level }),
};

/** Unknown names mean the actions. */
export function datasetOf(name: unknown): ExportDataset {
  return name === 'runs' || name === 'logs' ? name : 'actions';
}

/** The chosen columns in the dataset's order, whatever the order of `fields`. */
export function selectedColumns(dataset: string, preset?: string, fields: string[] = []) {
  const { columns, metadata } = DATASETS[datasetOf(dataset)];
  if (preset === 'metadata') return columns.filter(([key]) => metadata.includes(key));
  return preset === 'custom' ? columns.filter(([key]) => fields.includes(key)) : columns;
}

/** Yields the file line by line, since a long history may not fit into one string. */
export function* toCsv<Name extends ExportDataset>(
  dataset: Name,
  rows: Iterable<Rows[Name]>,
  { preset, fields }: CsvChoice = {},
): Generator<string> {
  const columns = selectedColumns(dataset, preset, fields);
  const shape = SHAPES[dataset];
  // Without this byte order mark, spreadsheets assume an older encoding.
  yield `\ufeff${line(columns.map(([, header]) => header))}`;
  for (const row of rows) {
    const cells = shape(row);
    yield line(columns.map(([key]) => cells[key]));
  }
}

const line = (cells: Cell[]) => `${cells.map(safeCell).join()}\r\n`;

/**
 * Texts come from strangers. If a spreadsheet could read one as a formula, an apostrophe is put before it.
 */
export function safeCell(value: Cell): string {
  if (typeof value !== 'string') return String(value ?? '');
  const text = /^[=+\-@\t\r]/.test(value) ? `'${value}` : value;
  // Semicolons are quoted too, since spreadsheets use them as separators in many countries.
  return /[",;\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

const isoTime = (ts: Ms | null) => (ts ? new Date(ts).toISOString() : '');
