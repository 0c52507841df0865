// Drafted direct messages and connection notes, from review to sent or skipped. The callers decide which
// change of status is allowed; each change is a single statement.

import { DAY, type MessageActionType, type MessageStatus, normHandle } from '../shared/shared.ts';
import type { AccountBook } from './account-book.ts';
import type { Connection } from './connection.ts';
import { lookupHandle, publicHandle, storageHandle } from './handles.ts';
import { IS_OPEN } from './schema.ts';
import { given, isoTime, json, rowLimit } from './values.ts';

/** A row of the table `messages`, with its JSON columns as text. */
export interface MessageRow {
  id: number;
  agent_id: string;
  /** The stored key of the person. Some queries return the public handle instead. */
  handle: string;
  draft: string;
  final_sent_text: string | null;
  status: MessageStatus;
  cross_agent_warning: string | null;
  source_tweet_url: string | null;
  platform: string;
  account_key: string | null;
  identity_key: string | null;
  action_type: MessageActionType;
  profile_url: string | null;
  relationship_snapshot: string | null;
  source_type: string | null;
  source_url: string | null;
  source_context: string | null;
  conversation_url: string | null;
  created_at: string;
  sent_at: string | null;
  follow_state: 'waiting' | 'ready' | 'sent' | null;
  followed_at: string | null;
  next_follow_check_at: string | null;
  archived_at: string | null;
  last_error: string | null;
}

/** A row with the public handle in `handle`. */
export interface StoredMessage extends MessageRow {
  storage_handle: string;
  accountKey: string | null;
}

/** The fields that are needed to decide about a change of status. */
export type MessageStep = Pick<MessageRow, 'id' | 'agent_id' | 'handle' | 'platform' | 'status' | 'draft'>;

export interface DraftInput {
  agentId: string;
  /** The public handle. */
  handle: string;
  draft: string;
  platform?: string | null;
  accountKey?: string | null;
  actionType?: MessageActionType | null;
  crossAgentWarning?: object | null;
  sourceTweetUrl?: string | null;
  profileUrl?: string | null;
  relationshipSnapshot?: object | null;
  sourceType?: string | null;
  sourceUrl?: string | null;
  sourceContext?: string | null;
}

/** A message that is about to be sent. */
export interface Sending extends SentAs {
  finalText: string;
  conversationUrl: string;
  /** The note on the message, which is removed once the message has appeared on the page. */
  note: string;
}

export interface DraftContext {
  draft: string;
  actionType: MessageActionType;
  relationshipSnapshot?: object | null;
  lastError?: string | null;
}

/** How a message went out. */
export interface SentAs {
  finalText?: string | null;
  conversationUrl?: string | null;
  /** The account that has sent it, if the message itself does not contain that. */
  account?: string;
}

export function createMessages({ getDb }: Connection, book: AccountBook) {
  const change = (sql: string, ...values: (string | number | null)[]) => getDb().run(sql, ...values).changes;

  function getMessage(id: number): StoredMessage | null {
    const row = getDb().get<MessageRow>('SELECT * FROM messages WHERE id = ?', id);
    if (!row) return null;
    return {
      ...row,
      storage_handle: row.handle,
      handle: publicHandle(row.handle, row.platform),
      accountKey: row.account_key,
    };
  }

  /** Records a message that was sent, or may have been, in the account book. Returns its id there. */
  function recordInBook(id: number, { finalText, account }: SentAs): number | undefined {
    const message = getMessage(id);
    if (!message) return undefined;
    const { agent_id: agentId, platform, handle: person, account_key: drafted, draft } = message;
    const draftId = `message-${id}`;
    const claim = {
      site: platform.split('-')[0],
      account: drafted || account || '',
      agentId,
      draftId,
      kind: 'message' as const,
      person,
      // 0, since the table of messages already prevents a second message to the person.
      personRest: 0,
    };
    return book.attemptAt(draftId)?.id ?? book.recordSending(claim, finalText ?? draft);
  }

  function settle(id: number, sent: SentAs, stage: 'confirmed' | 'unknown'): void {
    const entry = recordInBook(id, sent);
    if (entry !== undefined) book.settle(entry, stage, { url: sent.conversationUrl ?? undefined });
  }

  return {
    /** Returns the new message's id. Throws when this agent already has an open draft to the person. */
    insertDraft(input: DraftInput): number {
      const platform = input.platform || 'twitter-dm';
      const onInstagram = platform === 'instagram-dm';
      return getDb().run(INSERT, {
        agentId: given(input.agentId),
        handle: storageHandle(platform, input.handle, input.accountKey, input.agentId),
        draft: given(input.draft),
        platform,
        account: onInstagram ? given(normHandle(input.accountKey)) : null,
        identity: onInstagram ? given(normHandle(input.handle)) : null,
        actionType: input.actionType || 'direct_message',
        warning: json(input.crossAgentWarning),
        sourceTweetUrl: given(input.sourceTweetUrl),
        profileUrl: given(input.profileUrl),
        relationship: json(input.relationshipSnapshot),
        sourceType: given(input.sourceType),
        sourceUrl: given(input.sourceUrl),
        sourceContext: given(input.sourceContext),
        now: isoTime(),
      }).id;
    },

    getMessage,

    updateDraft: (id: number, draft: string) =>
      change('UPDATE messages SET draft = ?, last_error = NULL WHERE id = ?', draft, id),

    /** Replaces a draft because the conversation has changed. It has to be reviewed again. */
    replaceDraftContext: (id: number, context: DraftContext) =>
      change(
        `UPDATE messages SET draft = ?, action_type = ?, relationship_snapshot = ?, last_error = ?,
           status = 'pending_review' WHERE id = ?`,
        context.draft,
        context.actionType,
        json(context.relationshipSnapshot),
        given(context.lastError),
        id,
      ),

    setLastError(id: number, note?: string | null): void {
      change('UPDATE messages SET last_error = ? WHERE id = ?', given(note), id);
    },

    /** Stores on unsent messages why they were not sent. */
    recordKeptBack: (ids: number[], reason: string) =>
      change(
        `UPDATE messages SET last_error = ? WHERE id IN (SELECT value FROM json_each(?)) AND ${IS_OPEN}`,
        reason,
        JSON.stringify(ids),
      ),

    setStatus(id: number, status: MessageStatus, sent: SentAs = {}): number {
      const text = given(sent.finalText);
      const url = given(sent.conversationUrl);
      if (status !== 'sent') return change(SET_STATUS, status, text, url, id);
      return getDb().transaction(() => {
        settle(id, sent, 'confirmed');
        return change(MARK_SENT, text, url, isoTime(), id);
      });
    },

    /**
     * Marks a message as sent right before it is sent. If the application crashes then, the message is not
     * sent again. The returned function undoes this if the site refuses the message, with a short code for
     * the reason.
     */
    recordSending(id: number, sent: Sending): (reason: string) => void {
      const before = getDb().get<MessageRow>('SELECT * FROM messages WHERE id = ?', id);
      const entry = getDb().transaction(() => {
        change(ENTER_SENDING, sent.finalText, sent.conversationUrl, isoTime(), sent.note, id);
        return recordInBook(id, sent);
      });
      return (reason) =>
        getDb().transaction(() => {
          if (before) getDb().run(TAKE_BACK, pick(before, TAKEN_BACK));
          if (entry !== undefined) book.settle(entry, 'refused', { reason });
        });
    },

    /** The message was sent, but did not appear on the page. */
    recordUnconfirmed(id: number, sent: Sending): void {
      getDb().transaction(() => {
        settle(id, sent, 'unknown');
        change(ENTER_SENDING, sent.finalText, sent.conversationUrl, isoTime(), sent.note, id);
      });
    },

    /** Unknown ids are ignored. Not sorted. */
    listSteps: (ids: number[]) =>
      getDb()
        .all<MessageStep>(
          `SELECT id, agent_id, handle, platform, status, draft FROM messages
           WHERE id IN (SELECT value FROM json_each(?))`,
          JSON.stringify(ids),
        )
        .map((step) => ({ ...step, handle: publicHandle(step.handle, step.platform) })),

    /** Changes the status of all of them in one step, between `approved` and `pending_review`. */
    setReviewed: (ids: number[], status: 'approved' | 'pending_review') =>
      change(
        `UPDATE messages SET status = ?, last_error = NULL
         WHERE id IN (SELECT value FROM json_each(?)) AND ${IS_OPEN}`,
        status,
        JSON.stringify(ids),
      ),

    /** The person does not accept messages yet. This is checked again at `dueAt`, or after a day. */
    setFollowWait: (id: number, dueAt?: string | null) =>
      change(
        `UPDATE messages SET follow_state = 'waiting', followed_at = coalesce(followed_at, ?),
           next_follow_check_at = ?, last_error = NULL WHERE id = ?`,
        isoTime(),
        dueAt || isoTime(Date.now() + DAY),
        id,
      ),

    clearFollowWait: (id: number) =>
      change(
        `UPDATE messages SET follow_state = 'ready', next_follow_check_at = NULL, last_error = NULL WHERE id = ?`,
        id,
      ),

    /** X drafts that wait for a follow-back and have to be checked now, the longest overdue first. */
    listDueFollowBacks: (agentId: string, limit?: number, now?: string | null) =>
      getDb().all<MessageRow>(
        `SELECT * FROM messages
         WHERE agent_id = ? AND ${IS_OPEN} AND platform = 'twitter-dm' AND follow_state = 'waiting'
           AND (next_follow_check_at IS NULL OR next_follow_check_at <= ?)
         ORDER BY coalesce(next_follow_check_at, followed_at, created_at), id LIMIT ?`,
        agentId,
        now || isoTime(),
        rowLimit(limit, 3, 10),
      ),

    /** Removes sent and skipped messages from the review queue, for one agent or for all. */
    archiveResolved: (agentId?: string | null) =>
      agentId ? change(`${ARCHIVE} AND agent_id = ?`, isoTime(), agentId) : change(ARCHIVE, isoTime()),

    /**
     * Cancels the open drafts of all agents to a person. On Instagram, people are only found by their
     * complete key.
     */
    skipQueuedForHandle: (handle: string, platform?: string | null) =>
      change(
        `UPDATE messages SET status = 'skipped' WHERE handle = ? AND ${IS_OPEN}`,
        lookupHandle(handle, platform),
      ),

    /** Only cancels drafts on X, since a Reddit user with the same name is another person. */
    skipQueuedXDmForHandle: (handle: string) =>
      change(
        `UPDATE messages SET status = 'skipped' WHERE handle = ? AND platform = 'twitter-dm' AND ${IS_OPEN}`,
        normHandle(handle),
      ),

    listAllMessages: () => getDb().all<MessageRow>('SELECT * FROM messages'),
  };
}

const INSERT = `
  INSERT INTO messages (agent_id, handle, draft, platform, account_key, identity_key, action_type,
    cross_agent_warning, source_tweet_url, profile_url, relationship_snapshot, source_type, source_url,
    source_context, created_at)
  VALUES (:agentId, :handle, :draft, :platform, :account, :identity, :actionType,
    :warning, :sourceTweetUrl, :profileUrl, :relationship, :sourceType, :sourceUrl, :sourceContext, :now)`;

const SENT_AS =
  'final_sent_text = coalesce(?, final_sent_text), conversation_url = coalesce(?, conversation_url)';

const SET_STATUS = `UPDATE messages SET status = ?, ${SENT_AS} WHERE id = ?`;

const MARK_SENT = `
  UPDATE messages SET status = 'sent', ${SENT_AS}, sent_at = ?, last_error = NULL, follow_state = 'sent',
    next_follow_check_at = NULL
  WHERE id = ?`;

const ENTER_SENDING = `
  UPDATE messages SET status = 'sent', final_sent_text = ?, conversation_url = ?, sent_at = ?, last_error = ?,
    follow_state = 'sent', next_follow_check_at = NULL
  WHERE id = ?`;

/**
 * The columns to restore when the site has refused a message. Includes its place in the queue, which may have
 * been cleared in the meantime.
 */
const TAKEN_BACK = [
  'id',
  'status',
  'final_sent_text',
  'conversation_url',
  'sent_at',
  'last_error',
  'follow_state',
  'next_follow_check_at',
  'archived_at',
] as const;

const TAKE_BACK = `
  UPDATE messages SET ${TAKEN_BACK.slice(1)
    .map((column) => `${column} = :${column}`)
    .join(', ')}
  WHERE id = :id`;

const pick = (row: MessageRow, columns: readonly (keyof MessageRow)[]) =>
  Object.fromEntries(columns.map((column) => [column, row[column]]));

const ARCHIVE = `
  UPDATE messages SET archived_at = ? WHERE ${IS_OPEN} = 0 AND archived_at IS NULL`;
