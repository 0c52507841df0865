// The messages that the user has sent and that are still here. Each is wanted until it leaves, until the user takes
// that back, or until they are told why it stays; a restart changes nothing.

import type { Ms } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { IS_OPEN } from './schema.ts';

export interface WantedMessage {
  messageId: number;
  agentId: string;
  /** It must still be approved when it leaves. */
  requireApproval: boolean;
  /** Since when the user wants this very one out; absent for one of many. */
  askedAt?: Ms;
}

export interface WaitingMessage extends WantedMessage {
  /** Since when it is wanted. */
  since: Ms;
  /** After trouble of its site it is tried again from then on. */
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

export function createWantedMessages({ getDb }: Connection) {
  return {
    /** Whoever sends it once more wants it at once, and what kept it here before is over. */
    wantSent({ messageId, agentId, requireApproval, askedAt }: WantedMessage): void {
      getDb().transaction(() => {
        getDb().run(WANT, messageId, agentId, Number(requireApproval), askedAt ?? null, Date.now());
        getDb().run(`UPDATE messages SET last_error = NULL WHERE id = ? AND ${IS_OPEN}`, messageId);
      });
    },

    /** The longest wanted first. */
    wantedMessages: (): WaitingMessage[] =>
      getDb()
        .all<Row>(WANTED)
        .map((row) => ({
          messageId: row.message_id,
          agentId: row.agent_id,
          requireApproval: row.needs_approval === 1,
          ...(row.asked_at !== null && { askedAt: row.asked_at }),
          since: row.since,
          notBefore: row.not_before,
        })),

    /** They stay here until the user sends them again. */
    endWish(messageIds: number[]): void {
      const ids = JSON.stringify(messageIds);
      getDb().run('DELETE FROM wanted_messages WHERE message_id IN (SELECT value FROM json_each(?))', ids);
    },

    /** After a try that failed; each rest is four times as long as the one before. False after too many tries. */
    tryAgain: (messageId: number, firstRest: Ms, mostTries: number): boolean =>
      getDb().run(TRY_AGAIN, Date.now(), firstRest, messageId, mostTries).changes > 0,
  };
}

const WANT = `
  INSERT INTO wanted_messages (message_id, agent_id, needs_approval, asked_at, since) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (message_id) DO UPDATE SET
    asked_at = coalesce(excluded.asked_at, asked_at), since = excluded.since, tries = 0, not_before = 0`;

const TRY_AGAIN = `
  UPDATE wanted_messages SET tries = tries + 1, not_before = ? + ? * (1 << (2 * tries))
  WHERE message_id = ? AND tries < ?`;

const WANTED = `
  SELECT * FROM wanted_messages
  WHERE message_id IN (SELECT id FROM messages WHERE ${IS_OPEN})
  ORDER BY since, message_id`;
