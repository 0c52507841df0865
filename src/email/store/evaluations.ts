// The people and businesses that each agent has judged, under every key by which they may be found again.

import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';

export interface Evaluation {
  outcome: string;
  at: string;
}

export function createEvaluations({ getDb }: Connection) {
  const evaluationOf = (agentId: string, identityKey: string) =>
    getDb().get<Evaluation>(
      'SELECT outcome, at FROM evaluated WHERE agent_id = ? AND identity_key = ?',
      agentId,
      identityKey,
    ) ?? null;

  return {
    evaluationOf,

    markEvaluated(
      agentId: string,
      identityKey: string,
      outcome: string,
      score: number | null = null,
      at = isoTime(),
    ): void {
      getDb().run(
        `INSERT INTO evaluated (agent_id, identity_key, outcome, score, at, any_language) VALUES (?, ?, ?, ?, ?, 1)
         ON CONFLICT (agent_id, identity_key)
         DO UPDATE SET outcome = excluded.outcome, score = excluded.score, at = excluded.at, any_language = 1`,
        agentId,
        identityKey,
        outcome,
        score,
        at,
      );
    },

    /** The recorded outcome, or null. */
    wasEvaluated: (agentId: string, identityKey: string): string | null =>
      evaluationOf(agentId, identityKey)?.outcome ?? null,
  };
}
