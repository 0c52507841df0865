// Actions are copied repeatedly from where agents and senders store them. If an action is already in the log,
// its row is updated.

import type { ActivityInput } from '../../shared/shared.ts';
import type { Database } from '../../store/store.ts';

/** Columns that keep the value from the first copy. */
const KEPT = ['dedup_key', 'agent_id', 'handle', 'target_user', 'model', 'ts', 'is_trial'];
/** Columns that always take the newest value. */
const NEWEST = ['platform', 'type', 'status'];
/** Columns that take the newest value, unless it is empty. */
const NEWEST_TEXT = [
  'agent_name',
  'channel',
  'method',
  'recipient',
  'recipient_key',
  'content',
  'subject',
  'target_url',
  'post_url',
];
const NEWEST_GIVEN = ['source_id', 'run_id'];
const COLUMNS = [...KEPT, ...NEWEST, ...NEWEST_TEXT, ...NEWEST_GIVEN];

/** SQL: whether a copy would change nothing. `copy` is the prefix of its column names. */
const isUpToDate = (copy: string) =>
  [
    ...NEWEST.map((name) => `${name} IS ${copy}${name}`),
    ...NEWEST_TEXT.map((name) => `(${copy}${name} = '' OR ${name} IS ${copy}${name})`),
    ...NEWEST_GIVEN.map((name) => `(${copy}${name} IS NULL OR ${name} IS ${copy}${name})`),
  ].join(' AND ');

const STORE = `
  INSERT INTO activity (${COLUMNS}) VALUES (${COLUMNS.map((name) => `:${name}`)})
  ON CONFLICT (dedup_key) DO UPDATE SET
    ${[
      ...NEWEST.map((name) => `${name} = excluded.${name}`),
      ...NEWEST_TEXT.map((name) => `${name} = coalesce(nullif(excluded.${name}, ''), ${name})`),
      ...NEWEST_GIVEN.map((name) => `${name} = coalesce(excluded.${name}, ${name})`),
    ]}
  WHERE NOT (${isUpToDate('excluded.')})`;

const FIND = `SELECT 1 FROM activity WHERE dedup_key = :dedup_key AND ${isUpToDate(':')}`;

/** Stores all rows or none, and returns how many. Trial actions and those without a time are skipped. */
export function recordActions(db: Database, rows: ActivityInput[]): number {
  const kept = rows.filter(belongsOnFile);
  db.transaction(() => {
    for (const row of kept) db.run(STORE, columnsOf(row));
  });
  return kept.length;
}

/** Actions that are missing in the log or have changed. */
export function notOnFile(db: Database, rows: ActivityInput[]): ActivityInput[] {
  return rows.filter((row) => belongsOnFile(row) && !db.get(FIND, columnsOf(row)));
}

const belongsOnFile = (row: ActivityInput) => Boolean(row && row.isTrial !== true && Number(row.ts));

function columnsOf(row: ActivityInput) {
  const { platform = '', type } = row;
  return {
    dedup_key: row.dedupKey || composedKey(row),
    source_id: row.sourceId,
    agent_id: row.agentId ?? '',
    agent_name: row.agentName ?? '',
    platform,
    channel: row.channel ?? '',
    method: row.method ?? '',
    type: platform === 'reddit-reply' && type === 'reply' ? 'comment' : type || 'action',
    handle: row.handle ?? '',
    recipient: row.recipient || row.repliedToUser || '',
    recipient_key: row.recipientKey ?? '',
    content: row.content ?? '',
    subject: row.subject ?? '',
    target_user: row.repliedToUser || row.recipient || '',
    target_url: row.targetUrl || row.repliedToUrl || '',
    post_url: row.postUrl ?? '',
    model: row.model ?? '',
    status: row.status || 'posted',
    ts: Number(row.ts),
    run_id: row.runId,
    is_trial: row.isTrial === true,
  };
}

/** Identifies an action, so that every copy of it gets the same key. */
function composedKey({ agentId, ts, type, postUrl, targetUrl, content }: ActivityInput): string {
  const what = postUrl || targetUrl || content || '';
  return [agentId || 'unknown', ts, type || 'unknown', what.slice(0, 240)].join('|');
}
