// The mailboxes from which e-mails are sent. Passwords are already encrypted here; this file cannot read
// them.

import { randomUUID } from 'node:crypto';
import type { AccountUsage, CampaignSettings, EmailAccount } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { forgetMailboxes } from './forgetting.ts';
import { json, parsed } from './values.ts';

/** A mailbox with its secrets, which never leave the main process. */
export interface StoredEmailAccount extends EmailAccount {
  secret_enc: string | null;
  oauth_secret_enc: string | null;
  inbox_secret_enc: string | null;
  /** JSON: the position up to which the inbox has been read. */
  inbox_state_json: string;
  imap_last_uid: number | null;
  updated_at: string;
  deleted_at: string | null;
}

/**
 * Identifies the login with which a mailbox sends. When it changes, earlier successes and refusals no longer
 * count.
 */
export const loginOf = (account: StoredEmailAccount): string =>
  JSON.stringify([
    account.auth_type,
    account.smtp_host,
    account.smtp_port,
    account.smtp_secure,
    account.username,
    account.secret_enc,
    account.oauth_secret_enc,
  ]);

/** A mailbox to be saved. Absent fields get their default values. */
export interface EmailAccountInput {
  id?: string | null;
  label?: string | null;
  fromName: string;
  fromEmail: string;
  smtpHost?: string | null;
  smtpPort?: number | null;
  smtpSecure?: boolean | null;
  imapHost?: string | null;
  imapPort?: number | null;
  imapSecure?: boolean | null;
  username?: string | null;
  /** Encrypted; empty keeps the stored one. */
  secretEnc?: string | null;
  physicalAddress: string;
  signatureText?: string | null;
  dailyCap?: number | null;
  unsubscribeEnabled?: boolean | null;
  unsubscribeText?: string | null;
}

export function createAccounts({ getDb }: Connection) {
  /** Campaigns whose settings contain the mailbox's id, at any depth. */
  const campaignsNaming = (accountId: string) =>
    getDb().all<{ id: string; name: string; settings_json: string }>(
      'SELECT id, name, settings_json FROM campaigns WHERE deleted_at IS NULL AND instr(settings_json, ?) > 0',
      `"emailAccountId":${JSON.stringify(accountId)}`,
    );

  return {
    /** Returns the account's id. */
    saveAccount(account: EmailAccountInput): string {
      const id = account.id || randomUUID();
      getDb().run(SAVE, {
        id,
        label: account.label,
        from_name: account.fromName,
        from_email: account.fromEmail.trim().toLowerCase(),
        smtp_host: account.smtpHost,
        smtp_port: account.smtpPort ?? 465,
        smtp_secure: Boolean(account.smtpSecure),
        imap_host: account.imapHost,
        imap_port: account.imapPort ?? 993,
        imap_secure: account.imapSecure !== false,
        username: account.username,
        secret_enc: account.secretEnc ?? '',
        physical_address: account.physicalAddress,
        signature_text: account.signatureText,
        daily_cap: account.dailyCap ?? 50,
        unsubscribe_enabled: account.unsubscribeEnabled !== false,
        unsubscribe_text: account.unsubscribeText?.trim() || null,
        now: isoTime(),
      });
      return id;
    },

    /** Contains no secrets, so pages may see it. */
    listAccounts: () =>
      getDb().all<EmailAccount>(
        `SELECT ${LISTED} FROM email_accounts WHERE deleted_at IS NULL ORDER BY created_at, rowid`,
      ),

    getAccount: (id: string | null | undefined): StoredEmailAccount | null =>
      getDb().get<StoredEmailAccount>(
        'SELECT * FROM email_accounts WHERE id = ? AND deleted_at IS NULL',
        id,
      ) ?? null,

    /** The mailbox itself, or if it was deleted, another one with the same address. */
    successorOf: (id: string | null | undefined): StoredEmailAccount | null =>
      getDb().get<StoredEmailAccount>(SUCCESSOR, id) ?? null,

    /** Only the address stays, by which a new mailbox takes over the conversations of this one. */
    deleteAccount(id: string): void {
      const db = getDb();
      db.erase(() => {
        db.run('UPDATE email_accounts SET deleted_at = ?1, updated_at = ?1 WHERE id = ?2', isoTime(), id);
        forgetMailboxes(db);
      });
    },

    /** Stores whether the mailbox's current login works. */
    setAccountVerified(id: string, isVerified = true): void {
      getDb().run(
        'UPDATE email_accounts SET verified_at = ?, updated_at = ? WHERE id = ?',
        isVerified ? isoTime() : null,
        isoTime(),
        id,
      );
    },

    /** The warm-up begins with the first e-mail, and only once. */
    setAccountWarmupStarted(id: string): void {
      getDb().run(
        `UPDATE email_accounts SET warmup_started_at = coalesce(warmup_started_at, ?1), updated_at = ?1
         WHERE id = ?2`,
        isoTime(),
        id,
      );
    },

    /** What would lose its mailbox if this one were deleted. */
    accountUsage: (id: string): AccountUsage => ({
      campaigns: campaignsNaming(id).map(({ id, name }) => ({ id, name })),
      draftCount:
        getDb().get<{ n: number }>(
          `SELECT count(*) n FROM messages WHERE account_id = ? AND deleted_at IS NULL
             AND status IN ('pending_review', 'approved', 'sending')`,
          id,
        )?.n ?? 0,
    }),

    reassignAccount(from: string, to: string): void {
      const db = getDb();
      db.transaction(() => {
        db.run(
          `UPDATE messages SET account_id = ?, updated_at = ? WHERE account_id = ? AND deleted_at IS NULL
             AND status IN ('pending_review', 'approved', 'failed', 'sending')`,
          to,
          isoTime(),
          from,
        );
        for (const { id, settings_json: text } of campaignsNaming(from)) {
          const settings = parsed<CampaignSettings>(text);
          if (settings?.emailAccountId !== from) continue;
          db.run(
            'UPDATE campaigns SET settings_json = ?, updated_at = ? WHERE id = ?',
            json({ ...settings, emailAccountId: to }),
            isoTime(),
            id,
          );
        }
      });
    },
  };
}

const SUCCESSOR = `
  SELECT present.* FROM email_accounts named JOIN email_accounts present
    ON present.id = named.id OR present.from_email = named.from_email COLLATE NOCASE
  WHERE named.id = ? AND present.deleted_at IS NULL
  ORDER BY present.id = named.id DESC LIMIT 1`;

const LISTED = `id, label, from_name, from_email, smtp_host, smtp_port, smtp_secure, imap_host, imap_port,
  imap_secure, username, physical_address, signature_text, daily_cap, unsubscribe_enabled, unsubscribe_text,
  warmup_started_at, verified_at, imap_error, created_at, auth_type, inbox_enabled, inbox_username,
  inbox_folders_json, inbox_status, inbox_last_sync, inbox_error`;

const SAVED = [
  'label',
  'from_name',
  'from_email',
  'smtp_host',
  'smtp_port',
  'smtp_secure',
  'imap_host',
  'imap_port',
  'imap_secure',
  'username',
  'physical_address',
  'signature_text',
  'daily_cap',
  'unsubscribe_enabled',
  'unsubscribe_text',
];

const SAVE = `
  INSERT INTO email_accounts (id, secret_enc, created_at, updated_at, ${SAVED.join(', ')})
  VALUES (:id, :secret_enc, :now, :now, ${SAVED.map((column) => `:${column}`).join(', ')})
  ON CONFLICT (id) DO UPDATE SET
    ${SAVED.map((column) => `${column} = excluded.${column}`).join(', ')},
    secret_enc = CASE excluded.secret_enc WHEN '' THEN secret_enc ELSE excluded.secret_enc END,
    updated_at = excluded.updated_at`;
