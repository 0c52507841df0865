// Whom an agent need not look at again: people it has judged, people it has written to, and people
// to whom another agent has written.

import { type MessageStatus, normHandle } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { lookupHandle } from './handles.ts';
import type { StoredMessage } from './messages.ts';
import { given, isoTime } from './values.ts';

/** Another agent's message to the same person. */
export interface EarlierContact {
  agent_id: string;
  draft: string;
  final_sent_text: string | null;
  status: MessageStatus;
  sent_at: string | null;
  created_at: string;
  /** Set on Instagram only. */
  account_key?: string;
  identity_key?: string;
}

/** A message's person, under the public handle. */
type Addressee = Pick<StoredMessage, 'agent_id' | 'handle' | 'platform' | 'account_key'>;

export function createEvaluations({ getDb }: Connection) {
  /** The recorded outcome and when it was recorded, or null. */
  const evaluationOf = (
    agentId: string,
    handle: string,
    platform?: string | null,
    account?: string | null,
  ): { outcome: string; at: string } | null =>
    getDb().get<{ outcome: string; at: string }>(
      'SELECT outcome, at FROM evaluated WHERE agent_id = ? AND handle = ?',
      agentId,
      lookupHandle(handle, platform, account, agentId),
    ) ?? null;

  /** Instagram people are known across agents by the account that writes and their own handle. */
  const onSameAccount = (sql: string, handle: string, agentId: string, account: string) =>
    getDb().get<EarlierContact>(sql, account, normHandle(handle), agentId) ?? null;

  return {
    hasContacted(
      agentId: string,
      handle: string,
      platform?: string | null,
      account?: string | null,
    ): boolean {
      return Boolean(getDb().get(CONTACTED, lookupHandle(handle, platform, account, agentId), agentId));
    },

    /** Bare handles are alike on X and Reddit, so this finds messages on either. */
    findCrossAgentContact(
      handle: string,
      excludeAgentId: string,
      platform?: string | null,
      account?: string | null,
    ): EarlierContact | null {
      const accountKey = normHandle(account);
      if (platform === 'instagram-dm' && accountKey) {
        return onSameAccount(SAME_ACCOUNT, handle, excludeAgentId, accountKey);
      }
      return getDb().get<EarlierContact>(OTHER_AGENT, lookupHandle(handle, platform), excludeAgentId) ?? null;
    },

    findCrossAgentSent(
      handle: string,
      excludeAgentId: string,
      platform: string | null | undefined,
      account: string | null | undefined,
    ): EarlierContact | null {
      const accountKey = normHandle(account);
      if (platform !== 'instagram-dm' || !accountKey) return null;
      return onSameAccount(SAME_ACCOUNT_SENT, handle, excludeAgentId, accountKey);
    },

    /** Whether another agent's message has reached the person, from any account on the same site. */
    wasWrittenTo({ agent_id: agentId, handle, platform, account_key: account }: Addressee): boolean {
      if (platform === 'instagram-dm') {
        return onSameAccount(SAME_ACCOUNT_SENT, handle, agentId, normHandle(account)) !== null;
      }
      return Boolean(getDb().get(SENT_BY_OTHERS, lookupHandle(handle, platform), agentId, platform));
    },

    markEvaluated(
      agentId: string,
      handle: string,
      outcome: string,
      score?: number | null,
      platform?: string | null,
      account?: string | null,
      at = isoTime(),
    ): void {
      getDb().run(
        `INSERT INTO evaluated (agent_id, handle, outcome, score, at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (agent_id, handle)
         DO UPDATE SET outcome = excluded.outcome, score = excluded.score, at = excluded.at`,
        agentId,
        lookupHandle(handle, platform, account, agentId),
        outcome,
        given(score),
        at,
      );
    },

    evaluationOf,
    /** The recorded outcome without its time. */
    wasEvaluated: (...who: Parameters<typeof evaluationOf>): string | null =>
      evaluationOf(...who)?.outcome ?? null,

    /** Lets X agents find a person again who was taken off the do-not-contact list. */
    forgetSuppressedEvaluation(handle: string, agentIds: string[]): number {
      const forget = (agentId: string) =>
        getDb().run(
          `DELETE FROM evaluated WHERE agent_id = ? AND handle = ? AND outcome = 'suppressed'`,
          agentId,
          normHandle(handle),
        ).changes;
      return agentIds.filter(Boolean).reduce((sum, agentId) => sum + forget(agentId), 0);
    },
  };
}

// The plus signs keep SQLite from reading all messages of an agent where those to one person are fewer.
const CONTACTED = `
  SELECT 1 FROM messages WHERE handle = ? AND +agent_id = ? AND +status <> 'skipped' LIMIT 1`;

const CONTACT = 'agent_id, draft, final_sent_text, status, sent_at, created_at';

const OTHER_AGENT = `
  SELECT ${CONTACT} FROM messages
  WHERE handle = ? AND agent_id <> ? AND status <> 'skipped' ORDER BY id DESC LIMIT 1`;

const SENT_BY_OTHERS = `
  SELECT 1 FROM messages WHERE handle = ? AND agent_id <> ? AND platform = ? AND status = 'sent' LIMIT 1`;

const ON_ACCOUNT = `
  SELECT ${CONTACT}, account_key, identity_key FROM messages
  WHERE platform = 'instagram-dm' AND account_key = ? AND identity_key = ? AND agent_id <> ?`;

const SAME_ACCOUNT = `${ON_ACCOUNT} AND status <> 'skipped' ORDER BY status = 'sent' DESC, id DESC LIMIT 1`;

const SAME_ACCOUNT_SENT = `${ON_ACCOUNT} AND status = 'sent' ORDER BY id DESC LIMIT 1`;
