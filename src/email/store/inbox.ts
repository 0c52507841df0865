// What was read from the mailboxes: up to which position, and what the mails meant.

import { isoTime } from '../../store/store.ts';
import { classify } from '../inbox/classify.ts';
import { type InboundMessage, norm } from '../inbox/message.ts';
import type { SentIndex, SentMessage } from '../inbox/sent-messages.ts';
import type { StoredEmailAccount } from './accounts.ts';
import type { Connection } from './connection.ts';
import type { Protection } from './protection.ts';
import { RECIPIENT_HOST } from './schema.ts';
import { companyDomainOf } from './values.ts';

const INBOX_COLUMNS = [
  'auth_type',
  'oauth_secret_enc',
  'inbox_secret_enc',
  'inbox_username',
  'inbox_enabled',
  'inbox_folders_json',
  'inbox_state_json',
  'inbox_status',
  'inbox_last_sync',
  'inbox_error',
] as const;

export type InboxPatch = Partial<Pick<StoredEmailAccount, (typeof INBOX_COLUMNS)[number]>>;

export function createInbox({ getDb }: Connection, { recordReplyDecision }: Protection) {
  /**
   * Finds sent e-mails, the newest first. Searches all mailboxes: some forward to each other, and people may
   * opt out by writing to another address of the user.
   */
  const inboxSentMessages = (): SentIndex => ({
    to: (address) => getDb().all<SentMessage>(SENT_TO, { address }),
    withId: (messageId) => getDb().all<SentMessage>(SENT_AS, { messageId }),
    toCompanyOf(address) {
      const company = companyDomainOf(address);
      return company ? getDb().all<SentMessage>(SENT_TO_COMPANY, { company }) : [];
    },
  });

  /**
   * Whether a mail was sent from one of the user's own mailboxes. If we also wrote to that address, the mail
   * counts as an answer.
   */
  const isOwn = ({ from, messageId }: InboundMessage, sent: SentIndex) =>
    sent.withId(norm(messageId)).length > 0 ||
    (getDb().get(IS_MAILBOX, norm(from)) !== undefined && sent.to(norm(from)).length === 0);

  /** Changes only the fields about the inbox; others are ignored. */
  function updateInboxAccount(accountId: string, patch: InboxPatch): void {
    const changed = Object.keys(patch).filter((key) => (INBOX_COLUMNS as readonly string[]).includes(key));
    if (changed.length === 0) return;
    getDb().run(
      `UPDATE email_accounts SET ${changed.map((column) => `${column} = :${column}`).join(', ')}, updated_at = :now
       WHERE id = :accountId AND deleted_at IS NULL`,
      { ...patch, accountId, now: isoTime() },
    );
  }

  /** When the first e-mail was sent from a mailbox. Without one, the current time. */
  const inboxSince = (accountId: string): string =>
    getDb().get<{ since: string | null }>(SINCE, { accountId })?.since ?? isoTime();

  /** When an answer was written: it may have lain there for months. Undefined if its date cannot be true. */
  function answeredOn({ date }: InboundMessage, accountId: string): string | undefined {
    const at = Date.parse(date ?? '');
    return at >= Date.parse(inboxSince(accountId)) && at <= Date.now() ? isoTime(at) : undefined;
  }

  return {
    updateInboxAccount,

    /** Stores Gmail's id for a sent e-mail. */
    setGoogleDelivery(
      messageId: string,
      { id, threadId }: { id?: string | null; threadId?: string | null },
    ): void {
      getDb().run(
        'UPDATE messages SET gmail_message_id = ?, gmail_thread_id = ? WHERE id = ?',
        id,
        threadId,
        messageId,
      );
    },

    inboxSentMessages,

    /** If nobody reads the mailbox to which an e-mail's answers are sent any more, its address. */
    lostMailbox: (messageId: string | null): string | undefined =>
      getDb().get<{ sent_from: string }>(LOST, messageId)?.sent_from,

    /** The connected mailbox that receives the answers to an e-mail. */
    answeredAt: (messageId: string | null): StoredEmailAccount | null =>
      getDb().get<StoredEmailAccount>(ANSWERED_AT, messageId) ?? null,

    inboxSince,

    /** Applies one page of incoming mails and stores the new position in the mailbox, in one transaction. */
    commitInboxPage(accountId: string, messages: InboundMessage[], state: unknown): number {
      const db = getDb();
      return db.transaction(() => {
        const sent = inboxSentMessages();
        let applied = 0;
        for (const message of messages) {
          const { providerId, messageId } = message;
          const known = { accountId, providerId, byImap: `mid:${messageId}` };
          if (db.get(IS_DECIDED, known) || isOwn(message, sent)) continue;
          const decisions = classify(message, sent);
          if (decisions.length === 0) continue;
          db.run(
            'INSERT INTO inbox_events (account_id, provider_id, received_at, decisions_json) VALUES (?, ?, ?, ?)',
            accountId,
            providerId,
            isoTime(),
            JSON.stringify(decisions),
          );
          const at = answeredOn(message, accountId);
          for (const decision of decisions) recordReplyDecision({ ...decision, at });
          applied += decisions.length;
        }
        updateInboxAccount(accountId, { inbox_state_json: JSON.stringify(state) });
        return applied;
      });
    },
  };
}

const IS_MAILBOX = 'SELECT 1 FROM email_accounts WHERE lower(from_email) = ?';

/**
 * All mailboxes with the same address. One that was deleted and added again, for example to sign in with
 * Google, has a new id.
 */
const MAILBOXES = `
  SELECT a.id FROM email_accounts a JOIN email_accounts present ON present.id = :accountId
  WHERE a.id = present.id OR (a.deleted_at IS NOT NULL AND lower(a.from_email) = lower(present.from_email))`;

/**
 * Whether a mail was already handled. If the mailbox is read again, people whose hold the user has ended must
 * not be held again.
 */
const IS_DECIDED = `
  SELECT 1 FROM inbox_events WHERE account_id IN (${MAILBOXES}) AND provider_id IN (:providerId, :byImap)`;

/**
 * Also includes e-mails that may have been sent: an answer proves that they were. The plus sign prevents
 * SQLite from using an index that would return all sent e-mails.
 */
const HAS_LEFT = `(+m.status IN ('sent', 'sending') OR m.id IN (
  SELECT message_id FROM email_reply_protection WHERE kind = 'held' AND in_doubt))`;

const FOUND = 'm.id, m.campaign_id, m.prospect_id, m.subject, m.message_id_header, m.sent_at, m.created_at';

/** Includes the person's current address, from which they may answer. */
const SENT_TO = `
  SELECT ${FOUND}, :address AS email FROM messages m
  WHERE (m.sent_to = :address OR m.prospect_id IN (SELECT id FROM prospects WHERE email = :address))
    AND ${HAS_LEFT} AND m.message_id_header IS NOT NULL
  ORDER BY coalesce(m.sent_at, m.created_at) DESC`;

const SENT_TO_COMPANY = `
  SELECT ${FOUND}, m.sent_to AS email FROM messages m
  WHERE ${RECIPIENT_HOST} = :company AND ${HAS_LEFT} AND m.message_id_header IS NOT NULL
  ORDER BY coalesce(m.sent_at, m.created_at) DESC`;

const SENT_AS = `
  SELECT ${FOUND}, coalesce(m.sent_to, p.email) AS email FROM messages m JOIN prospects p ON p.id = m.prospect_id
  WHERE m.message_id_header = :messageId COLLATE NOCASE AND ${HAS_LEFT}
  ORDER BY coalesce(m.sent_at, m.created_at) DESC`;

/** An e-mail's own mailbox does not count as lost just because its inbox is not connected. */
const LOST = `
  SELECT m.sent_from FROM messages m
  WHERE m.id = ? AND m.sent_from IS NOT NULL AND NOT EXISTS (
    SELECT 1 FROM email_accounts a
    WHERE a.from_email = m.sent_from COLLATE NOCASE AND a.deleted_at IS NULL
      AND (a.id = m.account_id OR a.inbox_enabled))`;

const ANSWERED_AT = `
  SELECT a.* FROM messages m JOIN email_accounts a ON a.from_email = m.sent_from COLLATE NOCASE
  WHERE m.id = ? AND a.deleted_at IS NULL AND a.inbox_enabled
  ORDER BY a.inbox_last_sync DESC LIMIT 1`;

const SINCE = `
  WITH mailboxes AS (${MAILBOXES})
  SELECT min(since) AS since FROM (
    SELECT (SELECT min(sent_at) FROM messages WHERE account_id = mailboxes.id AND status = 'sent') AS since
    FROM mailboxes
    UNION ALL
    SELECT (SELECT min(created_at) FROM messages WHERE account_id = mailboxes.id AND status = 'sending')
    FROM mailboxes)`;
