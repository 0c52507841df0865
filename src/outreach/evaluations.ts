// People whom an agent need not look at again: it has judged them or written to them, or another agent has
// written to them.

import { type MessageStatus, normHandle } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { lookupHandle } from './handles.ts';
import type { StoredMessage } from './messages.ts';
import { given, isoTime } from './values.ts';

/** A message from another agent to the same person. */
export interface EarlierContact {
  agent_id: string;
  draft: string;
  final_sent_text: string | null;
  status: MessageStatus;
  sent_at: string | null;
  created_at: string;
  /** Only set on Instagram. */
  account_key?: string;
  identity_key?: string;
}

/** The recipient of a message, with their public handle. */
type Addressee = Pick<StoredMessage, 'agent_id' | 'handle' | 'platform' | 'account_key'>;

export function createEvaluations({ getDb }: Connection) {
  /** The stored result with its time, or null. */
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

  /**
   * For Instagram. People are stored separately for each sending account, so this searches by account and
   * public handle.
   */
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

    /** The stored handles of X and Reddit look the same, so this also finds messages on the other site. */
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

    /** Whether any other agent's message on this site has reached the person, from whichever account. */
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
    /** The stored result, without its time. */
    wasEvaluated: (...who: Parameters<typeof evaluationOf>): string | null =>
      evaluationOf(...who)?.outcome ?? null,

    /** For a person who was removed from the do-not-contact list: X agents may find them again. */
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

// The plus signs prevent SQLite from reading all messages of an agent instead of the few to one person.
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
