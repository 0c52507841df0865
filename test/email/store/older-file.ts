// `email-outreach.db` as created by the first version, with one person who answered and one who did not.

import { DatabaseSync } from 'node:sqlite';

/**
 * Shared by the tables that keep all three times. `prospects`, `messages` and `events` write out
 * their own columns instead, because theirs differ. There are no defaults, so these times stay
 * NULL in the rows inserted below.
 */
const ROW_TIMES = 'created_at TEXT, updated_at TEXT, deleted_at TEXT';

/**
 * Writes the whole file before it returns, so a caller can open it right afterwards. The path must
 * not lead to a database that already has these tables: apart from `email_accounts`, they are
 * created without IF NOT EXISTS, and the first one would throw.
 */
export function writeOlderFile(file: string): void {
  const db = new DatabaseSync(file);
  // Runs all statements in order, and the order matters: `node:sqlite` enforces foreign keys
  // unless told otherwise, so campaign, account and prospects must exist before the messages, and
  // the messages before the event. Both people got the same e-mail, but only 'm1' has a 'replied'
  // event, and nothing else in the file records that answer. The event is inserted without column
  // names, so its values must follow the order of the columns. `list_rows` stays empty.
  db.exec(`
    CREATE TABLE campaigns (id TEXT PRIMARY KEY, agent_id TEXT NOT NULL, name TEXT NOT NULL, goal TEXT,
      status TEXT NOT NULL DEFAULT 'active', template_json TEXT, allow_recontact INTEGER NOT NULL DEFAULT 0,
      recontact_cooldown_days INTEGER NOT NULL DEFAULT 90, ${ROW_TIMES});
    CREATE TABLE sequence_steps (id TEXT PRIMARY KEY, campaign_id TEXT NOT NULL REFERENCES campaigns(id),
      step_index INTEGER NOT NULL, wait_days INTEGER NOT NULL DEFAULT 0, prompt_hint TEXT,
      enabled INTEGER NOT NULL DEFAULT 1, ${ROW_TIMES}, UNIQUE (campaign_id, step_index));
    CREATE TABLE IF NOT EXISTS email_accounts (
      id TEXT PRIMARY KEY, label TEXT, from_name TEXT NOT NULL, from_email TEXT NOT NULL,
      smtp_host TEXT NOT NULL, smtp_port INTEGER NOT NULL DEFAULT 465, smtp_secure INTEGER NOT NULL DEFAULT 1,
      imap_host TEXT, imap_port INTEGER DEFAULT 993, imap_secure INTEGER DEFAULT 1,
      username TEXT NOT NULL,
      secret_enc TEXT NOT NULL,
      physical_address TEXT NOT NULL, signature_text TEXT, daily_cap INTEGER NOT NULL DEFAULT 50,
      warmup_started_at TEXT, verified_at TEXT, imap_error TEXT, imap_last_uid INTEGER DEFAULT 0, ${ROW_TIMES});
    CREATE TABLE prospects (id TEXT PRIMARY KEY, email TEXT COLLATE NOCASE, name TEXT, role TEXT, company TEXT,
      domain TEXT COLLATE NOCASE, phone TEXT, location TEXT, source TEXT, source_url TEXT, research_json TEXT,
      icp_score INTEGER, score_reasoning TEXT, email_confidence REAL, email_method TEXT, enrichment_provider TEXT,
      first_seen_at TEXT, updated_at TEXT, deleted_at TEXT);
    CREATE TABLE messages (id TEXT PRIMARY KEY, campaign_id TEXT NOT NULL REFERENCES campaigns(id),
      agent_id TEXT NOT NULL, prospect_id TEXT NOT NULL REFERENCES prospects(id),
      account_id TEXT REFERENCES email_accounts(id), sequence_step INTEGER NOT NULL DEFAULT 0,
      parent_message_id TEXT REFERENCES messages(id), subject TEXT NOT NULL, body_text TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending_review', message_id_header TEXT, in_reply_to_header TEXT,
      open_token TEXT, error TEXT, created_at TEXT, updated_at TEXT, sent_at TEXT, archived_at TEXT, deleted_at TEXT);
    CREATE TABLE events (id TEXT PRIMARY KEY, message_id TEXT REFERENCES messages(id),
      prospect_id TEXT REFERENCES prospects(id), type TEXT NOT NULL, meta_json TEXT, at TEXT);
    CREATE TABLE list_rows (id TEXT PRIMARY KEY, campaign_id TEXT NOT NULL REFERENCES campaigns(id),
      agent_id TEXT NOT NULL, row_index INTEGER NOT NULL, raw_json TEXT NOT NULL, company TEXT, domain TEXT,
      contact_name TEXT, contact_email TEXT, title TEXT, linkedin_url TEXT, signals TEXT,
      status TEXT NOT NULL DEFAULT 'pending', fail_reason TEXT, found_name TEXT, found_email TEXT,
      icp_score INTEGER, prospect_id TEXT, message_id TEXT, force_draft INTEGER NOT NULL DEFAULT 0,
      attempts INTEGER NOT NULL DEFAULT 0, claimed_at TEXT, processed_at TEXT, ${ROW_TIMES});

    INSERT INTO campaigns (id, agent_id, name) VALUES ('c', 'a', 'Potters');
    INSERT INTO email_accounts (id, from_name, from_email, smtp_host, username, secret_enc, physical_address)
      VALUES ('box', 'Ada', 'ada@shop.example', 'mail.shop.example', 'ada', 'sealed', '1 Main Street');
    INSERT INTO prospects (id, email) VALUES ('answered', 'Bo@pots.example'), ('silent', 'cy@pots.example');
    INSERT INTO messages (id, campaign_id, agent_id, prospect_id, account_id, subject, body_text, status, sent_at)
      VALUES ('m1', 'c', 'a', 'answered', 'box', 'Pots', 'Hello', 'sent', '2026-01-01T10:00:00.000Z'),
             ('m2', 'c', 'a', 'silent', 'box', 'Pots', 'Hello', 'sent', '2026-01-02T10:00:00.000Z');
    INSERT INTO events VALUES ('e', 'm1', 'answered', 'replied', NULL, '2026-01-03T10:00:00.000Z');`);
  // Ends this connection, so that the next one to open the file does not share it with a writer.
  db.close();
}
