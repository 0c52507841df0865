// The tables of `email-outreach.db`. They are designed to be copied into another database: ids are random
// texts, each change is dated, and deleted rows stay, marked as deleted. Times are ISO-8601 texts in UTC of
// equal length, so that they can be compared as texts.

import { protectionsThat, SENDING_STOPPED } from '../../shared/shared.ts';
import type { Database } from '../../store/store.ts';
import { forgetDeleted } from './forgetting.ts';
import { EVENT_TYPES } from './history.ts';
import {
  markDoubts,
  markGivenTimes,
  markStopped,
  protectEarlierReplies,
  rebuildAccounts,
  recordRecipients,
  recordSenders,
  reopenBusinesses,
} from './upgrades.ts';
import { IN_QUEUE, sqlList, UNSENT } from './values.ts';

/**
 * The outer parentheses belong to the value, because SQLite accepts an expression as a column
 * default only in parentheses. `%f` gives the seconds with three decimals, so 7.04 seconds after
 * 9:03 ends in `T09:03:07.040Z`, as long as any other time and sorting correctly as text. The
 * default applies only when an INSERT leaves the column out. Nothing in these tables renews
 * `updated_at` on an UPDATE, so each statement that changes a row has to set it.
 */
export const NOW = `(strftime('%Y-%m-%dT%H:%M:%fZ', 'now'))`;

/**
 * Also executed on files of earlier versions, so the indexes here may only use columns that all versions
 * have.
 */
const TABLES = `
CREATE TABLE IF NOT EXISTS campaigns (
  id TEXT PRIMARY KEY,
  agent_id TEXT NOT NULL,
  name TEXT NOT NULL,
  goal TEXT,
  status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused', 'archived')),
  template_json TEXT,
  allow_recontact INTEGER NOT NULL DEFAULT 0,
  recontact_cooldown_days INTEGER NOT NULL DEFAULT 90,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_campaigns_agent ON campaigns(agent_id);

CREATE TABLE IF NOT EXISTS sequence_steps (
  id TEXT PRIMARY KEY,
  campaign_id TEXT NOT NULL REFERENCES campaigns(id),
  step_index INTEGER NOT NULL,
  wait_days INTEGER NOT NULL DEFAULT 0,
  prompt_hint TEXT,
  enabled INTEGER NOT NULL DEFAULT 1,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  deleted_at TEXT,
  UNIQUE (campaign_id, step_index)
);

CREATE TABLE IF NOT EXISTS email_accounts (
  id TEXT PRIMARY KEY,
  label TEXT,
  from_name TEXT NOT NULL,
  from_email TEXT NOT NULL,
  smtp_host TEXT,
  smtp_port INTEGER NOT NULL DEFAULT 465,
  smtp_secure INTEGER NOT NULL DEFAULT 1,
  imap_host TEXT,
  imap_port INTEGER DEFAULT 993,
  imap_secure INTEGER DEFAULT 1,
  username TEXT,
  secret_enc TEXT,
  physical_address TEXT NOT NULL,
  signature_text TEXT,
  daily_cap INTEGER NOT NULL DEFAULT 50,
  warmup_started_at TEXT,
  verified_at TEXT,
  imap_error TEXT,
  imap_last_uid INTEGER DEFAULT 0,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  deleted_at TEXT
);

CREATE TABLE IF NOT EXISTS prospects (
  id TEXT PRIMARY KEY,
  email TEXT COLLATE NOCASE,
  name TEXT,
  role TEXT,
  company TEXT,
  domain TEXT COLLATE NOCASE,
  phone TEXT,
  location TEXT,
  source TEXT,
  source_url TEXT,
  research_json TEXT,
  icp_score INTEGER,
  score_reasoning TEXT,
  email_confidence REAL,
  email_method TEXT,
  enrichment_provider TEXT,
  first_seen_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  deleted_at TEXT
);
CREATE UNIQUE INDEX IF NOT EXISTS uq_prospects_email ON prospects(email)
  WHERE email IS NOT NULL AND deleted_at IS NULL;
CREATE INDEX IF NOT EXISTS idx_prospects_domain ON prospects(domain);

CREATE TABLE IF NOT EXISTS campaign_prospects (
  campaign_id TEXT NOT NULL REFERENCES campaigns(id),
  prospect_id TEXT NOT NULL REFERENCES prospects(id),
  status TEXT NOT NULL DEFAULT 'researched',
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  PRIMARY KEY (campaign_id, prospect_id)
);

CREATE TABLE IF NOT EXISTS messages (
  id TEXT PRIMARY KEY,
  campaign_id TEXT NOT NULL REFERENCES campaigns(id),
  agent_id TEXT NOT NULL,
  prospect_id TEXT NOT NULL REFERENCES prospects(id),
  account_id TEXT REFERENCES email_accounts(id),
  sequence_step INTEGER NOT NULL DEFAULT 0,
  parent_message_id TEXT REFERENCES messages(id),
  subject TEXT NOT NULL,
  body_text TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'pending_review' CHECK (status IN
    ('pending_review', 'approved', 'sending', 'sent', 'skipped', 'failed', 'cancelled')),
  message_id_header TEXT,
  in_reply_to_header TEXT,
  open_token TEXT,
  error TEXT,
  scheduled_at TEXT,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  sent_at TEXT,
  archived_at TEXT,
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_email_messages_agent_status ON messages(agent_id, status);
CREATE INDEX IF NOT EXISTS idx_email_messages_prospect ON messages(prospect_id);
CREATE INDEX IF NOT EXISTS idx_email_messages_midheader ON messages(message_id_header);
CREATE UNIQUE INDEX IF NOT EXISTS uq_email_messages_active ON messages(campaign_id, prospect_id, sequence_step)
  WHERE status IN ('pending_review', 'approved', 'sending') AND deleted_at IS NULL;

CREATE TABLE IF NOT EXISTS follow_up_trouble (
  message_id TEXT PRIMARY KEY REFERENCES messages(id),
  tries INTEGER NOT NULL,
  until_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS events (
  id TEXT PRIMARY KEY,
  message_id TEXT REFERENCES messages(id),
  prospect_id TEXT REFERENCES prospects(id),
  type TEXT NOT NULL CHECK (type IN ${sqlList(EVENT_TYPES)}),
  meta_json TEXT,
  at TEXT DEFAULT ${NOW}
);
CREATE INDEX IF NOT EXISTS idx_events_message ON events(message_id);
CREATE INDEX IF NOT EXISTS idx_events_prospect_type ON events(prospect_id, type);

CREATE TABLE IF NOT EXISTS suppression (
  email TEXT PRIMARY KEY COLLATE NOCASE,
  domain TEXT COLLATE NOCASE,
  reason TEXT NOT NULL CHECK (reason IN
    ${sqlList(protectionsThat(({ isListed }) => isListed === true))}),
  source_message_id TEXT,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW}
);

CREATE TABLE IF NOT EXISTS evaluated (
  agent_id TEXT NOT NULL,
  identity_key TEXT COLLATE NOCASE NOT NULL,
  outcome TEXT NOT NULL,
  score INTEGER,
  at TEXT DEFAULT ${NOW},
  PRIMARY KEY (agent_id, identity_key)
);

CREATE TABLE IF NOT EXISTS research_cache (
  cache_key TEXT PRIMARY KEY,
  payload TEXT NOT NULL,
  fetched_at TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS daily_stats (
  agent_id TEXT NOT NULL,
  date TEXT NOT NULL,
  discovered INTEGER DEFAULT 0,
  drafted INTEGER DEFAULT 0,
  pages_visited INTEGER DEFAULT 0,
  PRIMARY KEY (agent_id, date)
);

CREATE TABLE IF NOT EXISTS account_daily (
  account_id TEXT NOT NULL,
  date TEXT NOT NULL,
  sent INTEGER DEFAULT 0,
  PRIMARY KEY (account_id, date)
);

CREATE TABLE IF NOT EXISTS sync_meta (key TEXT PRIMARY KEY, value TEXT);

CREATE TABLE IF NOT EXISTS list_rows (
  id TEXT PRIMARY KEY,
  campaign_id TEXT NOT NULL REFERENCES campaigns(id),
  agent_id TEXT NOT NULL,
  row_index INTEGER NOT NULL,
  raw_json TEXT NOT NULL,
  company TEXT,
  domain TEXT COLLATE NOCASE,
  contact_name TEXT,
  contact_email TEXT COLLATE NOCASE,
  title TEXT,
  linkedin_url TEXT,
  external_source TEXT,
  external_ref TEXT,
  identity_key TEXT,
  signals TEXT,
  location TEXT,
  status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'processing', 'drafted', 'no_email',
    'low_score', 'no_domain', 'duplicate', 'suppressed', 'already_emailed', 'failed', 'skipped')),
  fail_reason TEXT,
  found_name TEXT,
  found_email TEXT COLLATE NOCASE,
  icp_score INTEGER,
  prospect_id TEXT REFERENCES prospects(id),
  message_id TEXT REFERENCES messages(id),
  force_draft INTEGER NOT NULL DEFAULT 0,
  attempts INTEGER NOT NULL DEFAULT 0,
  claimed_at TEXT,
  processed_at TEXT,
  created_at TEXT DEFAULT ${NOW},
  updated_at TEXT DEFAULT ${NOW},
  deleted_at TEXT
);
CREATE INDEX IF NOT EXISTS idx_list_rows_campaign_status ON list_rows(campaign_id, status);
CREATE INDEX IF NOT EXISTS idx_list_rows_agent ON list_rows(agent_id, status);

CREATE TABLE IF NOT EXISTS enrichment_daily (
  provider TEXT NOT NULL,
  date TEXT NOT NULL,
  calls INTEGER DEFAULT 0,
  PRIMARY KEY (provider, date)
);

CREATE TABLE IF NOT EXISTS inbox_events (
  account_id TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  received_at TEXT NOT NULL,
  decisions_json TEXT NOT NULL,
  PRIMARY KEY (account_id, provider_id)
);

CREATE TABLE IF NOT EXISTS email_reply_protection (
  email TEXT NOT NULL COLLATE NOCASE,
  campaign_id TEXT NOT NULL DEFAULT '',
  kind TEXT NOT NULL,
  reason TEXT NOT NULL,
  until_at TEXT,
  message_id TEXT,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (email, campaign_id)
);
`;

/** Columns that files of earlier versions may lack. Added one by one. */
const ADDED_COLUMNS = [
  ['messages', 'gmail_message_id', 'TEXT'],
  ['messages', 'gmail_thread_id', 'TEXT'],
  ['list_rows', 'external_source', 'TEXT'],
  ['list_rows', 'external_ref', 'TEXT'],
  ['list_rows', 'identity_key', 'TEXT'],
  ['campaigns', 'source', `TEXT NOT NULL DEFAULT 'organic'`],
  ['campaigns', 'list_meta_json', 'TEXT'],
  ['campaigns', 'context_snapshot_json', 'TEXT'],
  ['campaigns', 'settings_json', 'TEXT'],
  ['campaigns', 'launched_at', 'TEXT'],
  ['campaigns', 'completed_at', 'TEXT'],
  ['campaigns', 'found_nobody', 'TEXT'],
  ['evaluated', 'any_language', 'INTEGER NOT NULL DEFAULT 0'],
  ['messages', 'scheduled_at', 'TEXT'],
  ['messages', 'step_hint', 'TEXT'],
  ['messages', 'missed_at', 'TEXT'],
  ['list_rows', 'location', 'TEXT'],
  ['email_accounts', 'unsubscribe_enabled', 'INTEGER NOT NULL DEFAULT 1'],
  ['email_accounts', 'unsubscribe_text', 'TEXT'],
  ['email_accounts', 'auth_type', `TEXT NOT NULL DEFAULT 'password'`],
  ['email_accounts', 'oauth_secret_enc', 'TEXT'],
  ['email_accounts', 'inbox_secret_enc', 'TEXT'],
  ['email_accounts', 'inbox_username', 'TEXT'],
  ['email_accounts', 'inbox_enabled', 'INTEGER NOT NULL DEFAULT 0'],
  ['email_accounts', 'inbox_folders_json', 'TEXT'],
  ['email_accounts', 'inbox_state_json', `TEXT NOT NULL DEFAULT '{}'`],
  ['email_accounts', 'inbox_status', `TEXT NOT NULL DEFAULT 'disconnected'`],
  ['email_accounts', 'inbox_last_sync', 'TEXT'],
  ['email_accounts', 'inbox_error', 'TEXT'],
] as const;

/** The mail host of an e-mail's recipient. */
export const RECIPIENT_HOST = `substr(sent_to, instr(sent_to, '@') + 1)`;

/** Indexes that use added columns. They only make queries faster. */
const LATE_INDEXES = [
  'idx_list_rows_identity ON list_rows(identity_key) WHERE deleted_at IS NULL',
  'idx_list_rows_external ON list_rows(external_source, external_ref) WHERE deleted_at IS NULL',
  'idx_list_rows_order ON list_rows(campaign_id, row_index) WHERE deleted_at IS NULL',
  `idx_list_rows_claimed ON list_rows(id) WHERE status = 'processing'`,
  'idx_list_rows_email ON list_rows(contact_email) WHERE deleted_at IS NULL',
  'idx_list_rows_linkedin ON list_rows(linkedin_url COLLATE NOCASE) WHERE deleted_at IS NULL',
  'idx_list_rows_name ON list_rows(contact_name COLLATE NOCASE) WHERE deleted_at IS NULL',
  'idx_prospects_source_url ON prospects(source_url COLLATE NOCASE)',
  'idx_prospects_every_email ON prospects(email)',
  'idx_prospects_changed ON prospects(updated_at, id)',
  'idx_email_messages_sent_to ON messages(sent_to)',
  `idx_email_messages_sent_to_host ON messages(${RECIPIENT_HOST})`,
  'idx_email_messages_header ON messages(message_id_header COLLATE NOCASE)',
  'idx_email_messages_account ON messages(account_id, status, sent_at)',
  `idx_email_messages_steps ON messages(agent_id, campaign_id, prospect_id, sequence_step, deleted_at, status,
    scheduled_at, sent_at)`,
  'idx_email_messages_changed ON messages(updated_at, id)',
  'idx_email_messages_created ON messages(agent_id, created_at)',
  'idx_email_messages_sent ON messages(agent_id, sent_at)',
  `idx_email_messages_planned ON messages(scheduled_at) WHERE status = 'approved' AND scheduled_at IS NOT NULL`,
  'idx_email_messages_asked ON messages(asked_at) WHERE asked_at IS NOT NULL',
  `idx_email_messages_sending ON messages(id) WHERE status = 'sending'`,
  `idx_email_messages_stopped ON messages(id) WHERE error = '${SENDING_STOPPED}'`,
  `idx_email_messages_queue ON messages(agent_id, created_at) WHERE ${IN_QUEUE}`,
  `idx_email_messages_queue_of_all ON messages(created_at) WHERE ${IN_QUEUE}`,
  `idx_email_messages_unsent ON messages(agent_id, campaign_id, created_at, status, scheduled_at, sequence_step)
    WHERE ${UNSENT} AND ${IN_QUEUE}`,
  `idx_evaluated_unread ON evaluated(identity_key) WHERE any_language = 0 AND outcome = 'no_domain'`,
  `idx_events_answers ON events(type, prospect_id, message_id, at) WHERE type <> 'sent'`,
  'idx_campaign_prospects_changed ON campaign_prospects(campaign_id, updated_at)',
];

/**
 * Brings a new file or one of an earlier version to the current shape. Tables come first, then
 * missing columns with the one-time filling of old rows, then the repairs, the indexes, and last
 * the steps that are repeated at each start. The order matters: each stage may use the columns of
 * the one before it. Because the whole function runs again on a file that is already up to date,
 * every step added here must do no harm when repeated.
 */
export function setUpTables(db: Database): void {
  // In one transaction: otherwise each statement would wait for the disk.
  db.transaction(() => {
    // For a table that already exists, `IF NOT EXISTS` skips the whole statement. A new column,
    // default or CHECK value written into `TABLES` therefore reaches new files only; a column also
    // needs an entry in `ADDED_COLUMNS` or its own `addColumn` call. An index in `TABLES` on a
    // column that an old file lacks would make this call fail, before that column could be added.
    db.exec(TABLES);
    // Some entries, such as `scheduled_at` of `messages` or `location` of `list_rows`, are also in
    // `TABLES`, so on a new file `addColumn` meets columns that exist. Old rows get the declared
    // default, for example 'organic' as the `source` of a campaign, or null without one. That is
    // enough for these columns, so the result of the call is not needed.
    for (const [table, column, declaration] of ADDED_COLUMNS) db.addColumn(table, column, declaration);
    // `addColumn` tells whether the column was added just now, so old rows are filled once and not
    // at each start. Both happen in the same transaction, so that no later start finds the column
    // present but its old rows unfilled. `NOCASE` lets a search by address ignore the case of
    // ASCII letters, and the late indexes on `sent_to` and on the host taken from it need the
    // column.
    if (db.addColumn('messages', 'sent_to', 'TEXT COLLATE NOCASE')) recordRecipients(db);
    // Checked separately from `sent_to`, so a file that has only one of the two columns gets just
    // the missing one filled. The review queue shows this value as the sender of an e-mail.
    if (db.addColumn('messages', 'sent_from', 'TEXT COLLATE NOCASE')) recordSenders(db);
    // No filling depends on this column, so e-mails from before it simply keep null here.
    db.addColumn('messages', 'stopped_at', 'TEXT');
    // Filled only at the moment when the column is added, like `sent_to`. Without the condition,
    // the marking would run again at each start, also over e-mails that were written since.
    if (db.addColumn('messages', 'given_at', 'TEXT')) markGivenTimes(db);
    // Null in all e-mails that exist at this point, which keeps them out of the partial index on
    // `asked_at`. That index is created further down and would fail without this column.
    db.addColumn('messages', 'asked_at', 'TEXT');
    // SQLite adds a NOT NULL column to an existing table only if it has a default other than null.
    // E-mails that are already stored read as 0.
    db.addColumn('messages', 'asked_alone', 'INTEGER NOT NULL DEFAULT 0');
    // The last of the added columns. Everything after this transaction can rely on the complete
    // set, whichever version wrote the file.
    db.addColumn('email_reply_protection', 'in_doubt', 'INTEGER NOT NULL DEFAULT 0');
  });
  // Runs after the commit, so the columns added to `email_accounts` are already there. An error
  // here is not caught and ends the setup, but the tables and columns stay, and the next start can
  // repeat the steps from the top.
  rebuildAccounts(db);
  // Not tied to a new column, so it is called each time and has to find out by itself whether
  // anything is left to do. On the first start after an upgrade the late indexes do not exist yet,
  // so it cannot count on their speed.
  reopenBusinesses(db);
  try {
    db.transaction(() => {
      // An index is recognised by its name alone, so a changed definition needs a new name, and
      // the old index a DROP like the one below. SQLite uses a partial index only for queries
      // whose conditions imply its WHERE, and an index on an expression only for the same
      // expression. That is why `IN_QUEUE`, `UNSENT` and `RECIPIENT_HOST` are shared texts. A
      // UNIQUE index that protects data belongs in `TABLES`, because errors are swallowed here.
      for (const index of LATE_INDEXES) db.exec(`CREATE INDEX IF NOT EXISTS ${index}`);
      // Of earlier versions. It also holds everything that was sent at a planned time.
      db.exec('DROP INDEX IF EXISTS idx_email_messages_due');
    });
  } catch {
    // If the disk is full, the existing data can still be used without these indexes.
  }
  // The user can go back to an earlier version and forward again, so these are looked for at each start.
  db.transaction(() => {
    // Placed after the index transaction, so that these searches can use the new indexes if they
    // could be created. The three steps share one transaction and are saved together.
    markStopped(db);
    markDoubts(db);
    // Runs at every start and not just once, so it must cope with replies that it has already
    // handled in an earlier run.
    protectEarlierReplies(db);
  });
  // Comes last, after the marks are committed: the steps above still see the rows as they were,
  // and an error here does not undo their work.
  forgetDeleted(db);
}
