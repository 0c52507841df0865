// Whom each agent has judged already, under every key by which they may turn up again.

import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';

export function createEvaluations({ getDb }: Connection) {
  return {
    markEvaluated(agentId: string, identityKey: string, outcome: string, score: number | null = null): void {
      getDb().run(
        `INSERT INTO evaluated (agent_id, identity_key, outcome, score, at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (agent_id, identity_key)
         DO UPDATE SET outcome = excluded.outcome, score = excluded.score, at = excluded.at`,
        agentId,
        identityKey,
        outcome,
        score,
        isoTime(),
      );
    },

    /** The recorded outcome, or null. */
    wasEvaluated: (agentId: string, identityKey: string): string | null =>
      getDb().get<{ outcome: string }>(
        'SELECT outcome FROM evaluated WHERE agent_id = ? AND identity_key = ?',
        agentId,
        identityKey,
      )?.outcome ?? null,
  };
}
