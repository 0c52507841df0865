// Converts data of earlier versions, beyond adding columns. Each function checks itself whether there is
// anything to do.

import { SENDING_STOPPED } from '../../shared/shared.ts';
import { type Database, isoTime } from '../../store/store.ts';
import { IN_DOUBT, protect } from './protection.ts';

/**
 * Earlier versions only knew mailboxes with SMTP and a password. SQLite can only change the constraints of a
 * column by rebuilding the table.
 */
export function rebuildAccounts(db: Database): void {
  const columns = db.all<{ name: string; notnull: number }>(
    `SELECT name, "notnull" FROM pragma_table_info('email_accounts')`,
  );
  if (!columns.some(({ name, notnull }) => name === 'secret_enc' && notnull)) return;

  const names = columns.map(({ name }) => name).join(', ');
  const enforced = db.get<{ foreign_keys: number }>('PRAGMA foreign_keys')?.foreign_keys;
  // Foreign keys are switched off, since messages refer to this table while it is being replaced.
  db.exec('PRAGMA foreign_keys = OFF');
  try {
    db.transaction(() => {
      const stored = db.get<{ sql: string }>(
        `SELECT sql FROM sqlite_master WHERE type = 'table' AND name = 'email_accounts'`,
      );
      const relaxed = String(stored?.sql)
        .replace(/email_accounts/, 'email_accounts_v2')
        .replace(/\b(smtp_host|username|secret_enc)(["\]`]?\s+TEXT)\s+NOT\s+NULL/gi, '$1$2');
      db.exec(`${relaxed};
        INSERT INTO email_accounts_v2 (${names}) SELECT ${names} FROM email_accounts;
        DROP TABLE email_accounts;
        ALTER TABLE email_accounts_v2 RENAME TO email_accounts`);
    });
  } finally {
    db.exec(`PRAGMA foreign_keys = ${enforced}`);
  }
}

/**
 * Earlier versions did not store to which address an e-mail was sent, and the user can change a person's
 * address.
 */
export function recordRecipients(db: Database): void {
  db.exec(`UPDATE messages SET sent_to = (SELECT email FROM prospects WHERE id = prospect_id)
    WHERE status IN ('sent', 'sending')`);
}

/**
 * Earlier versions did not store from which address an e-mail was sent, and the user can change a mailbox's
 * address.
 */
export function recordSenders(db: Database): void {
  db.exec(`UPDATE messages SET sent_from = (SELECT from_email FROM email_accounts WHERE id = account_id)
    WHERE status IN ('sent', 'sending')`);
}

/** Earlier versions mark unclear deliveries only by the text that the user reads. */
export function markDoubts(db: Database): void {
  db.run('UPDATE email_reply_protection SET in_doubt = 1 WHERE in_doubt = 0 AND reason = ?', IN_DOUBT.reason);
}

/**
 * Earlier versions mark stopped e-mails only by the text that the user reads, and do not know of requests to
 * send.
 */
export function markStopped(db: Database): void {
  db.exec(`UPDATE messages SET stopped_at = coalesce(stopped_at, updated_at), asked_at = NULL
    WHERE status = 'approved' AND error = '${SENDING_STOPPED}'
      AND (scheduled_at IS NOT NULL AND stopped_at IS NULL OR asked_at IS NOT NULL)`);
}

/**
 * Earlier versions did not store who had chosen a planned time. Nobody chooses the same minute for many
 * e-mails one by one.
 */
export function markGivenTimes(db: Database): void {
  db.exec(`UPDATE messages SET given_at = scheduled_at
    WHERE status = 'approved' AND (campaign_id, scheduled_at) IN (
      SELECT campaign_id, scheduled_at FROM messages WHERE status = 'approved' AND scheduled_at IS NOT NULL
      GROUP BY campaign_id, scheduled_at HAVING count(*) > 2)`);
}

/**
 * Earlier versions knew the web site of a business on Google Maps by its English label, and ruled out all
 * businesses whose label was in another language. What they write still lacks `any_language`.
 */
export function reopenBusinesses(db: Database): void {
  db.exec(`DELETE FROM evaluated
    WHERE any_language = 0 AND outcome = 'no_domain' AND identity_key LIKE 'gmaps:%'`);
}

const LAST_REPLY = 'last-protected-reply';
/** SQLite gives the numbers of deleted rows at the end out again, so a few earlier rows are read once more. */
const READ_AGAIN = 100;

/** Earlier versions store replies only as events. Reads those that came since the last time. */
export function protectEarlierReplies(db: Database): void {
  const { value: last = 0 } =
    db.get<{ value: string }>('SELECT value FROM sync_meta WHERE key = ?', LAST_REPLY) ?? {};
  db.run(
    `INSERT OR IGNORE INTO email_reply_protection (email, campaign_id, kind, reason, updated_at)
     SELECT lower(p.email), '', 'replied', 'Reply previously recorded. Follow-ups stopped.',
       coalesce(max(e.at), ?)
     FROM events e JOIN prospects p ON p.id = e.prospect_id
     WHERE e.rowid > ? AND +e.type = 'replied' AND p.email <> ''
     GROUP BY lower(p.email)`,
    isoTime(),
    Number(last) - READ_AGAIN,
  );
  db.run(
    'INSERT OR REPLACE INTO sync_meta (key, value) SELECT ?, coalesce(max(rowid), 0) FROM events',
    LAST_REPLY,
  );
}

/**
 * E-mails that were being sent when the application ended may have arrived. They are not sent again until the
 * user has checked.
 */
export function settleInterruptedSends(db: Database): void {
  db.transaction(() => {
    const cutOff = db.all<{ id: string; campaign_id: string; sent_to: string | null }>(
      `SELECT id, campaign_id, sent_to FROM messages WHERE status = 'sending'`,
    );
    for (const { id, campaign_id: campaignId, sent_to: email } of cutOff) {
      db.run(
        `UPDATE messages SET status = 'failed', error = ?, asked_at = NULL, updated_at = ? WHERE id = ?`,
        IN_DOUBT.reason,
        isoTime(),
        id,
      );
      if (email) protect(db, { ...IN_DOUBT, email, campaignId, messageId: id });
    }
  });
}
