// The tables of `outreach.db`. Times are ISO-8601 texts in UTC of equal length, so that they can be compared
// as texts. Only the X tables and the account book use epoch milliseconds.

import type { Database } from '../store/store.ts';

/**
 * SQL for the current UTC time, put as a column default into the table texts below. `%f` writes
 * seconds with three decimals, giving for example 2024-05-01T09:07:03.250Z, the same shape as
 * JavaScript's toISOString. The fixed length matters because times are compared as texts: "03Z"
 * would sort after "03.250Z", although it is earlier. SQLite requires the outer parentheses around
 * a default that is an expression. The default applies only when an insert leaves the column out;
 * an explicit null is not replaced.
 */
const NOW = `(strftime('%Y-%m-%dT%H:%M:%fZ', 'now'))`;

/**
 * Also executed on files of earlier versions, so these statements may only use columns that all versions
 * have.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS prospects (
  handle TEXT PRIMARY KEY COLLATE NOCASE,
  platform TEXT NOT NULL DEFAULT 'twitter-dm',
  account_key TEXT,
  prospect_key TEXT,
  profile_url TEXT,
  display_name TEXT,
  profile_json TEXT NOT NULL,
  website_summary TEXT,
  score INTEGER,
  score_reasoning TEXT,
  dm_open INTEGER,
  first_seen_at TEXT DEFAULT ${NOW},
  last_scraped_at TEXT
);

CREATE TABLE IF NOT EXISTS messages (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  agent_id TEXT NOT NULL,
  handle TEXT NOT NULL COLLATE NOCASE REFERENCES prospects(handle),
  draft TEXT NOT NULL,
  final_sent_text TEXT,
  status TEXT NOT NULL DEFAULT 'pending_review'
    CHECK (status IN ('pending_review', 'approved', 'sent', 'skipped')),
  cross_agent_warning TEXT,
  source_tweet_url TEXT,
  platform TEXT NOT NULL DEFAULT 'twitter-dm',
  account_key TEXT,
  identity_key TEXT,
  action_type TEXT NOT NULL DEFAULT 'direct_message',
  profile_url TEXT,
  relationship_snapshot TEXT,
  source_type TEXT,
  source_url TEXT,
  source_context TEXT,
  conversation_url TEXT,
  created_at TEXT DEFAULT ${NOW},
  sent_at TEXT,
  follow_state TEXT,
  followed_at TEXT,
  next_follow_check_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_messages_agent_status ON messages(agent_id, status);
CREATE INDEX IF NOT EXISTS idx_messages_handle ON messages(handle);
CREATE UNIQUE INDEX IF NOT EXISTS uq_messages_active ON messages(agent_id, handle)
  WHERE status IN ('pending_review', 'approved');

CREATE TABLE IF NOT EXISTS research_cache (
  cache_key TEXT PRIMARY KEY,
  payload TEXT NOT NULL,
  fetched_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS evaluated (
  agent_id TEXT NOT NULL,
  handle TEXT NOT NULL COLLATE NOCASE,
  outcome TEXT NOT NULL,
  score INTEGER,
  at TEXT DEFAULT ${NOW},
  PRIMARY KEY (agent_id, handle)
);

CREATE TABLE IF NOT EXISTS daily_stats (
  agent_id TEXT NOT NULL,
  date TEXT NOT NULL,
  prospects_added INTEGER DEFAULT 0,
  pages_visited INTEGER DEFAULT 0,
  PRIMARY KEY (agent_id, date)
);

CREATE TABLE IF NOT EXISTS page_visits (
  agent_id TEXT NOT NULL,
  at TEXT NOT NULL DEFAULT ${NOW}
);
CREATE INDEX IF NOT EXISTS idx_page_visits ON page_visits(agent_id, at);

CREATE TABLE IF NOT EXISTS thread_sources (
  agent_id TEXT NOT NULL,
  url TEXT NOT NULL,
  share_url TEXT,
  title TEXT,
  subreddit TEXT,
  note TEXT,
  requested INTEGER,
  found INTEGER DEFAULT 0,
  use_count INTEGER DEFAULT 1,
  last_used_at TEXT DEFAULT ${NOW},
  PRIMARY KEY (agent_id, url)
);
CREATE INDEX IF NOT EXISTS idx_thread_sources_recent ON thread_sources(agent_id, last_used_at DESC);

CREATE TABLE IF NOT EXISTS linkedin_candidates (
  agent_id TEXT NOT NULL,
  prospect_key TEXT NOT NULL COLLATE NOCASE,
  profile_url TEXT NOT NULL,
  display_name TEXT,
  status TEXT NOT NULL DEFAULT 'discovered'
    CHECK (status IN ('discovered', 'researching', 'qualified', 'drafted', 'rejected', 'unreachable',
      'pending_invitation', 'contacted')),
  source_type TEXT,
  source_role TEXT,
  source_url TEXT,
  source_context TEXT,
  topic TEXT,
  profile_json TEXT,
  score INTEGER,
  score_reasoning TEXT,
  action_type TEXT,
  relationship_snapshot TEXT,
  drafted_message_id INTEGER,
  discovered_at TEXT DEFAULT ${NOW},
  researched_at TEXT,
  updated_at TEXT DEFAULT ${NOW},
  PRIMARY KEY (agent_id, prospect_key)
);
CREATE INDEX IF NOT EXISTS idx_linkedin_candidates_status
  ON linkedin_candidates(agent_id, status, discovered_at);

CREATE TABLE IF NOT EXISTS social_relationships (
  platform TEXT NOT NULL,
  identity_key TEXT NOT NULL COLLATE NOCASE,
  display_handle TEXT,
  conversation_state TEXT NOT NULL DEFAULT 'unknown',
  conversation_url TEXT,
  conversation_fingerprint TEXT,
  latest_inbound_text TEXT,
  last_inbound_at TEXT,
  last_outbound_at TEXT,
  verified_at TEXT,
  unavailable_until TEXT,
  metadata_json TEXT,
  PRIMARY KEY (platform, identity_key)
);

CREATE TABLE IF NOT EXISTS social_interactions (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  platform TEXT NOT NULL,
  identity_key TEXT NOT NULL COLLATE NOCASE,
  account_key TEXT,
  agent_id TEXT,
  action_type TEXT NOT NULL,
  direction TEXT,
  status TEXT,
  source_url TEXT,
  metadata_json TEXT,
  happened_at TEXT NOT NULL DEFAULT ${NOW}
);
CREATE INDEX IF NOT EXISTS idx_social_interactions_identity
  ON social_interactions(platform, identity_key, happened_at DESC);
CREATE INDEX IF NOT EXISTS idx_social_interactions_account
  ON social_interactions(platform, account_key, action_type, happened_at DESC);

CREATE TABLE IF NOT EXISTS account_book (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  site TEXT NOT NULL,
  account TEXT NOT NULL,
  agent_id TEXT NOT NULL,
  draft_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  target TEXT NOT NULL,
  person TEXT NOT NULL,
  text TEXT,
  stage TEXT NOT NULL,
  reason TEXT,
  url TEXT,
  at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS idx_account_book_target ON account_book(site, target);
CREATE INDEX IF NOT EXISTS idx_account_book_person ON account_book(site, person, at);
CREATE INDEX IF NOT EXISTS idx_account_book_account ON account_book(site, account, at);
CREATE INDEX IF NOT EXISTS idx_account_book_agent ON account_book(agent_id, at);
CREATE INDEX IF NOT EXISTS idx_account_book_draft ON account_book(draft_id);
CREATE INDEX IF NOT EXISTS idx_account_book_stage ON account_book(stage) WHERE stage = 'released';

CREATE TABLE IF NOT EXISTS account_book_agents (agent_id TEXT PRIMARY KEY);

CREATE TABLE IF NOT EXISTS wanted_messages (
  message_id INTEGER PRIMARY KEY,
  agent_id TEXT NOT NULL,
  needs_approval INTEGER NOT NULL,
  asked_at INTEGER,
  since INTEGER NOT NULL,
  tries INTEGER NOT NULL DEFAULT 0,
  not_before INTEGER NOT NULL DEFAULT 0
);

CREATE TABLE IF NOT EXISTS account_rests (
  site TEXT NOT NULL,
  account TEXT NOT NULL,
  why TEXT NOT NULL,
  at INTEGER NOT NULL,
  until INTEGER NOT NULL,
  PRIMARY KEY (site, account, why)
);

CREATE TABLE IF NOT EXISTS account_names (
  site TEXT NOT NULL,
  id TEXT NOT NULL,
  name TEXT NOT NULL,
  PRIMARY KEY (site, id)
);
`;

/**
 * Columns that files of earlier versions lack. They are added one by one. The first two are added to new
 * files too.
 */
const ADDED_COLUMNS = [
  ['messages', 'archived_at', 'TEXT'],
  ['messages', 'last_error', 'TEXT'],
  ['prospects', 'platform', `TEXT NOT NULL DEFAULT 'twitter-dm'`],
  ['prospects', 'account_key', 'TEXT'],
  ['prospects', 'prospect_key', 'TEXT'],
  ['prospects', 'profile_url', 'TEXT'],
  ['messages', 'platform', `TEXT NOT NULL DEFAULT 'twitter-dm'`],
  ['messages', 'account_key', 'TEXT'],
  ['messages', 'identity_key', 'TEXT'],
  ['messages', 'action_type', `TEXT NOT NULL DEFAULT 'direct_message'`],
  ['messages', 'profile_url', 'TEXT'],
  ['messages', 'relationship_snapshot', 'TEXT'],
  ['messages', 'source_type', 'TEXT'],
  ['messages', 'source_url', 'TEXT'],
  ['messages', 'source_context', 'TEXT'],
  ['messages', 'follow_state', 'TEXT'],
  ['messages', 'followed_at', 'TEXT'],
  ['messages', 'next_follow_check_at', 'TEXT'],
  ['account_book', 'was_at', 'INTEGER'],
  ['account_rests', 'was_at', 'INTEGER'],
] as const;

/** SQL: true for drafts that were neither sent nor skipped. The queue's indexes are sorted by this. */
export const IS_OPEN = `(status IN ('pending_review', 'approved'))`;

/** Indexes that use added columns. They only make queries faster. */
const LATE_INDEXES = [
  'idx_prospects_platform_key ON prospects(platform, prospect_key)',
  'idx_messages_account_identity ON messages(platform, account_key, identity_key, status)',
  `idx_messages_agent_queue ON messages(agent_id, ${IS_OPEN}) WHERE archived_at IS NULL`,
  `idx_messages_queue ON messages(${IS_OPEN}) WHERE archived_at IS NULL`,
  'idx_messages_created ON messages(agent_id, created_at)',
  'idx_messages_sent ON messages(agent_id, sent_at, status)',
  'idx_account_book_at ON account_book(at)',
  'idx_account_book_was_at ON account_book(was_at) WHERE was_at IS NOT NULL',
];

/**
 * Brings a new or an older file to the same set of columns in three steps whose order matters:
 * tables, then missing columns, then the indexes that need those columns. It can run again on a
 * file that is already set up, because the tables and indexes are created only if absent. Errors
 * in the first two steps reach the caller, since the data cannot be used without its tables and
 * columns; only a failed late index is tolerated.
 */
export function setUpTables(db: Database): void {
  // For a table that already exists, IF NOT EXISTS skips the whole statement, even if its columns
  // differ. A column written only into `TABLES` therefore never reaches an older file and must be
  // listed in `ADDED_COLUMNS` too. The unique index `uq_messages_active` is created here and not
  // with the late ones because it enforces a rule: an agent has at most one open draft per handle.
  // While a draft is pending or approved, a second insert fails; once it is sent or skipped,
  // another is allowed.
  db.exec(TABLES);
  // Most entries repeat columns that `TABLES` gives to a new file, so this relies on `addColumn`
  // accepting a column that is already there. SQLite adds a NOT NULL column only with a default
  // that is not null, hence the defaults in those declarations: an old message without a platform
  // reads as 'twitter-dm'. The other columns are null in old rows, so an old message has no
  // `archived_at` and counts as not archived.
  for (const [table, column, declaration] of ADDED_COLUMNS) db.addColumn(table, column, declaration);
  // Must follow the columns: `archived_at` and `was_at` are not in `TABLES`, so even in a new file
  // the indexes on them could not be created earlier. SQLite uses the two queue indexes only for
  // queries that contain the same expression, which is why queries should insert `IS_OPEN` and not
  // spell the condition differently.
  for (const index of LATE_INDEXES) {
    // The try is inside the loop so that one failed index does not stop those after it. A failed
    // one is attempted again the next time this function runs. Any error is swallowed here, so a
    // unique index or anything else that correctness depends on belongs in `TABLES`.
    try {
      // SQLite compares only the index name. If an entry's columns or condition change under the
      // same name, existing files keep the old index, so a changed definition needs a new name.
      db.exec(`CREATE INDEX IF NOT EXISTS ${index}`);
    } catch {
      // If the disk is full, creating an index may fail. The data can still be used without it.
    }
  }
}
