// The tables of the activity log, and how files of earlier versions are upgraded.

import type { Database } from '../../store/store.ts';

/**
 * Brings new and old files to the same layout. The order matters: tables first, then the columns
 * an old table lacks, then the indexes that name those columns, and last the values, which are
 * found through one of these indexes.
 */
export function setUpTables(db: Database): void {
  // After a power cut, the last lines may be missing, but the file stays intact. In return, not every line
  // has to wait for the disk.
  db.exec('PRAGMA synchronous = NORMAL');
  db.transaction(() => {
    // Leaves an existing table as it is, so an index in TABLES must not name a later column: in an
    // old file, that column does not exist yet.
    db.exec(TABLES);
    for (const column of LATER_COLUMNS) db.addColumn('activity', column, 'TEXT');
    db.exec(INDEXES_OF_LATER_COLUMNS);
    db.exec(FILL_IN);
  });
}

/**
 * Column names must match the fields in store.ts, which turns `startedAt` into `started_at`. Times
 * are in milliseconds.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS activity (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    dedup_key TEXT UNIQUE NOT NULL,
    source_id TEXT,
    agent_id TEXT NOT NULL,
    agent_name TEXT,
    platform TEXT NOT NULL,
    channel TEXT,
    method TEXT,
    type TEXT NOT NULL,
    handle TEXT,
    recipient TEXT,
    recipient_key TEXT,
    content TEXT,
    subject TEXT,
    target_user TEXT,
    target_url TEXT,
    post_url TEXT,
    model TEXT,
    status TEXT DEFAULT 'posted',
    ts INTEGER NOT NULL,
    run_id TEXT,
    is_trial INTEGER DEFAULT 0,
    synced_at TEXT,
    created_at TEXT DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ', 'now')));
  CREATE TABLE IF NOT EXISTS agent_runs (
    run_id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    agent_name TEXT,
    platform TEXT,
    channel TEXT,
    trigger_type TEXT,
    started_at INTEGER NOT NULL,
    ended_at INTEGER,
    duration_ms INTEGER,
    outcome TEXT DEFAULT 'running',
    posts INTEGER DEFAULT 0,
    public_actions INTEGER DEFAULT 0,
    direct_actions INTEGER DEFAULT 0,
    drafts_created INTEGER DEFAULT 0,
    yield_scraped INTEGER,
    yield_filtered INTEGER,
    error TEXT);
  CREATE TABLE IF NOT EXISTS run_logs (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    agent_name TEXT,
    platform TEXT,
    channel TEXT,
    level TEXT,
    message TEXT,
    ts INTEGER NOT NULL);
  CREATE INDEX IF NOT EXISTS idx_activity_ts ON activity(ts);
  CREATE INDEX IF NOT EXISTS idx_activity_platform ON activity(platform, ts);
  CREATE INDEX IF NOT EXISTS idx_activity_agent ON activity(agent_id, ts);
  CREATE INDEX IF NOT EXISTS idx_agent_runs_started ON agent_runs(started_at);
  CREATE INDEX IF NOT EXISTS idx_agent_runs_agent ON agent_runs(agent_id, started_at);
  CREATE INDEX IF NOT EXISTS idx_run_logs_ts ON run_logs(ts);
  CREATE INDEX IF NOT EXISTS idx_run_logs_run ON run_logs(run_id, ts);`;

/**
 * These columns must also be in TABLES. In old rows they start as NULL.
 */
const LATER_COLUMNS = ['source_id', 'channel', 'method', 'recipient', 'recipient_key', 'subject', 'run_id'];

const NO_CHANNEL = `coalesce(channel, '') = ''`;
const NO_METHOD = `coalesce(method, '') = ''`;
/**
 * A row without a target user does not match, so forgotten e-mails, whose `target_user` is
 * emptied, are not filled in again. A target such as 'r/books' is skipped, because each key counts
 * as a person.
 */
const NO_RECIPIENT = `(coalesce(recipient_key, '') = '' AND target_user <> '' AND target_user NOT LIKE 'r/%')`;
/**
 * SQLite uses the partial index only if a query's WHERE implies the index's, so each UPDATE
 * repeats this whole condition beside its own narrower one.
 */
const INCOMPLETE = `(${NO_CHANNEL} OR ${NO_METHOD} OR ${NO_RECIPIENT})`;

/** The last index makes it fast to find the rows that still need values for these columns. */
const INDEXES_OF_LATER_COLUMNS = `
  CREATE INDEX IF NOT EXISTS idx_activity_channel ON activity(channel, ts);
  CREATE INDEX IF NOT EXISTS idx_activity_recipient ON activity(channel, recipient_key, ts);
  CREATE INDEX IF NOT EXISTS idx_activity_incomplete ON activity(id) WHERE ${INCOMPLETE};`;

const FILL_IN = `
  UPDATE activity SET channel = CASE
      WHEN platform LIKE 'twitter%' OR platform LIKE 'github-twitter%' THEN 'x'
      WHEN platform LIKE 'reddit%' THEN 'reddit'
      WHEN platform LIKE 'linkedin%' THEN 'linkedin'
      WHEN platform LIKE 'threads%' THEN 'threads'
      WHEN platform LIKE 'instagram%' THEN 'instagram'
      WHEN platform LIKE 'facebook%' THEN 'facebook'
      ELSE platform END
    WHERE ${INCOMPLETE} AND ${NO_CHANNEL};
  UPDATE activity SET method = CASE
      WHEN type IN ('post', 'github-post') THEN 'content'
      WHEN platform LIKE '%-dm' OR platform LIKE '%outreach' THEN 'dm'
      ELSE 'public' END
    WHERE ${INCOMPLETE} AND ${NO_METHOD};
  UPDATE activity SET recipient = target_user,
      recipient_key = lower(replace(replace(target_user, '@', ''), 'u/', ''))
    WHERE ${INCOMPLETE} AND ${NO_RECIPIENT};`;
