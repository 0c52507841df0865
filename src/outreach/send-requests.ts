// Messages that the user has asked to send and that are still waiting ("wanted" in the database). A message
// stays on this list until it is sent, the user cancels it, or they are told why it is not sent. The list
// survives a restart.

import type { Ms } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { IS_OPEN } from './schema.ts';

export interface SendRequest {
  messageId: number;
  agentId: string;
  /** Only send the message if it is still approved. */
  requireApproval: boolean;
  /** When the user sent this single message; absent when it was sent together with others. */
  askedAt?: Ms;
  /** Another program asked for it, so a user who is busy in the window is not interrupted. Not stored. */
  isForProgram?: boolean;
}

export interface StoredSendRequest extends SendRequest {
  /** When the user sent it. */
  since: Ms;
  /** After a problem with its site, the message is not tried before this time. */
  notBefore: Ms;
}

interface Row {
  message_id: number;
  agent_id: string;
  needs_approval: number;
  asked_at: Ms | null;
  since: Ms;
  not_before: Ms;
}

export function createSendRequests({ getDb }: Connection) {
  return {
    /** Sending a message again updates its time, and clears the reason that held it back. */
    requestSend({ messageId, agentId, requireApproval, askedAt }: SendRequest): void {
      getDb().transaction(() => {
        getDb().run(REQUEST, messageId, agentId, Number(requireApproval), askedAt ?? null, Date.now());
        getDb().run(`UPDATE messages SET last_error = NULL WHERE id = ? AND ${IS_OPEN}`, messageId);
      });
    },

    /** The longest waiting message comes first. */
    sendRequests: (): StoredSendRequest[] =>
      getDb()
        .all<Row>(OPEN_REQUESTS)
        .map((row) => ({
          messageId: row.message_id,
          agentId: row.agent_id,
          requireApproval: row.needs_approval === 1,
          ...(row.asked_at !== null && { askedAt: row.asked_at }),
          since: row.since,
          notBefore: row.not_before,
        })),

    /** These messages are no longer sent automatically. The user has to send them again. */
    cancelSendRequests(messageIds: number[]): void {
      const ids = JSON.stringify(messageIds);
      getDb().run('DELETE FROM wanted_messages WHERE message_id IN (SELECT value FROM json_each(?))', ids);
    },

    /**
     * Plans another attempt after a failure. Each pause is four times as long as the one before. False after
     * too many attempts.
     */
    tryAgain: (messageId: number, firstRest: Ms, maxTries: number): boolean =>
      getDb().run(TRY_AGAIN, Date.now(), firstRest, messageId, maxTries).changes > 0,

    /** Plans another attempt, and does not count this one. */
    sendLater: (messageId: number, at: Ms): boolean =>
      getDb().run('UPDATE wanted_messages SET not_before = ? WHERE message_id = ?', at, messageId).changes >
      0,
  };
}

const REQUEST = `
  INSERT INTO wanted_messages (message_id, agent_id, needs_approval, asked_at, since) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (message_id) DO UPDATE SET
    asked_at = coalesce(excluded.asked_at, asked_at), since = excluded.since, tries = 0, not_before = 0`;

const TRY_AGAIN = `
  UPDATE wanted_messages SET tries = tries + 1, not_before = ? + ? * (1 << (2 * tries))
  WHERE message_id = ? AND tries < ?`;

const OPEN_REQUESTS = `
  SELECT * FROM wanted_messages
  WHERE message_id IN (SELECT id FROM messages WHERE ${IS_OPEN})
  ORDER BY since, message_id`;
