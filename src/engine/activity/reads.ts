// Reads the activity log by time, channel and agent, newest first. Actions are only included if they were
// really published.

import type { ActivityAction, Ms, RunRecord } from '../../shared/shared.ts';
import type { Database } from '../../store/store.ts';

export interface ActivityFilters {
  /** Inclusive. */
  sinceTs?: Ms;
  /** Exclusive; 0 means no end. */
  beforeTs?: Ms;
  channel?: string | null;
  agentId?: string | null;
  /** -1 for all rows. */
  limit?: number;
}

/** A row of the table `run_logs`. */
export interface RunLogRow {
  id: number;
  run_id: string;
  agent_id: string;
  agent_name: string | null;
  platform: string | null;
  channel: string | null;
  level: string | null;
  message: string | null;
  ts: Ms;
}

export interface Rows {
  actions: ActivityAction;
  runs: RunRecord;
  logs: RunLogRow;
}

export type Dataset = keyof Rows;

/** SQL: the action was published, and not in a trial. */
export const IS_CONFIRMED = `is_trial = 0 AND status IN ('posted', 'sent')`;

const text = (column: string, name = column) => `ifnull(${column}, '') AS ${name}`;
const either = (column: string, otherwise: string, name: string) =>
  `ifnull(nullif(${column}, ''), ${otherwise}) AS ${name}`;

/**
 * An action without the fields that `complete` derives from the others. Only these are sent between threads.
 */
export type BareAction = Omit<ActivityAction, 'isTrial' | 'repliedToUrl' | 'postUrl'>;

const ACTION = [
  `id, ts, type, platform, agent_id AS agentId`,
  text('source_id', 'sourceId'),
  either('agent_name', `'Agent'`, 'agentName'),
  either('channel', 'platform', 'channel'),
  text('method'),
  either('recipient', `ifnull(target_user, '')`, 'recipient'),
  text('recipient_key', 'recipientKey'),
  text('content'),
  text('subject'),
  text('target_url', 'sourceUrl'),
  text('post_url', 'destinationUrl'),
  'status',
  text('run_id', 'runId'),
  text('handle'),
  text('model'),
  text('target_user', 'repliedToUser'),
].join();

export const complete = (action: BareAction): ActivityAction =>
  Object.assign(action, {
    isTrial: false as const,
    repliedToUrl: action.sourceUrl,
    postUrl: action.destinationUrl,
  });

const SOURCES = {
  actions: { shown: ACTION, from: `activity WHERE ${IS_CONFIRMED} AND`, time: 'ts', usual: 5_000 },
  runs: { shown: '*', from: 'agent_runs WHERE', time: 'started_at', usual: 5_000 },
  logs: { shown: '*', from: 'run_logs WHERE', time: 'ts', usual: 20_000 },
};
const MAX_ROWS = 1_000_000;

export function createReads(getDb: () => Database) {
  function find<Row>(dataset: Dataset, filters: ActivityFilters): Iterable<Row> {
    const { shown, time, usual } = SOURCES[dataset];
    const limit = rowLimit(filters.limit, usual);
    return getDb()[limit === -1 ? 'each' : 'all']<Row>(
      `SELECT ${shown} ${matching(dataset, filters)} ORDER BY ${time} DESC, rowid DESC LIMIT :limit`,
      { ...filters, sinceTs: Number(filters.sinceTs) || 0, limit },
    );
  }

  /** Yields rows one by one, since a whole history may not fit into memory. */
  function* rows<Name extends Dataset>(dataset: Name, filters: ActivityFilters): Generator<Rows[Name]> {
    for (const row of find<Rows[Name]>(dataset, filters)) {
      if (dataset === 'actions') complete(row as ActivityAction);
      yield row;
    }
  }

  return {
    rows,
    listBareActions: (filters: ActivityFilters = {}) => [...find<BareAction>('actions', filters)],
    listActions: (filters: ActivityFilters = {}) => [...rows('actions', filters)],
    listAgentRuns: (filters: ActivityFilters = {}) => [...rows('runs', filters)],
    listRunLogs: (filters: ActivityFilters = {}) => [...rows('logs', filters)],

    count(dataset: Dataset, filters: ActivityFilters = {}): number {
      const sql = `SELECT count(*) AS count ${matching(dataset, filters)}`;
      const sinceTs = Number(filters.sinceTs) || 0;
      return getDb().get<{ count: number }>(sql, { ...filters, sinceTs })?.count ?? 0;
    },

    /** The values for the page's filters. An agent that was renamed appears with only one of its names. */
    filterOptions: () => ({
      channels: getDb()
        .all<{ channel: string }>(CHANNELS)
        .map(({ channel }) => channel),
      agents: getDb().all<{ agent_id: string; name: string }>(AGENTS),
    }),

    /** The time of the agent's latest stored action; 0 when there is none. */
    latestActionTs: (agentId: string): Ms =>
      getDb().get<{ ts: Ms | null }>('SELECT max(ts) AS ts FROM activity WHERE agent_id = ?', agentId)?.ts ??
      0,

    /** The time of the oldest stored action; 0 when there is none. */
    oldestActionTs: (): Ms =>
      getDb().get<{ ts: Ms }>(`SELECT ts FROM activity WHERE ${IS_CONFIRMED} ORDER BY ts LIMIT 1`)?.ts ?? 0,
  };
}

function matching(dataset: Dataset, { beforeTs, channel, agentId }: ActivityFilters): string {
  const { from, time } = SOURCES[dataset];
  return [
    `FROM ${from} ${time} >= :sinceTs`,
    beforeTs && `${time} < :beforeTs`,
    channel && 'channel = :channel',
    agentId && 'agent_id = :agentId',
  ]
    .filter(Boolean)
    .join(' AND ');
}

function rowLimit(limit: unknown, usual: number): number {
  if (limit === -1) return -1;
  const wanted = Math.max(Number(limit) || usual, 1);
  return Math.min(Math.trunc(wanted), MAX_ROWS);
}

const CHANNELS = `
  SELECT channel FROM activity WHERE channel IS NOT NULL
  UNION SELECT channel FROM agent_runs WHERE channel IS NOT NULL
  ORDER BY channel`;

/** Must read every row, which is fastest without an index. */
const AGENTS = `
  SELECT agent_id, max(name) AS name FROM (
    SELECT agent_id, max(agent_name) AS name FROM activity NOT INDEXED GROUP BY agent_id
    UNION ALL SELECT agent_id, max(agent_name) FROM agent_runs GROUP BY agent_id)
  GROUP BY agent_id ORDER BY name, agent_id`;
