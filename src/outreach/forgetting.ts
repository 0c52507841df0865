// Removes what a deleted agent has written, and whom it has studied. Who got something, from which account and
// when, stays: otherwise another agent would write to them again.

import type { Connection } from './connection.ts';
import { IS_OPEN } from './schema.ts';

export function createForgetting({ getDb }: Connection) {
  return {
    /** `others` are the ids of the agents that still exist. Returns the number of drafts that were waiting. */
    forgetAgent(agentId: string, others: string[] = []): number {
      const db = getDb();
      const values = { agentId, others: JSON.stringify(others) };
      return db.erase(() => {
        // Otherwise they would count as messages to these people.
        const { changes } = db.run(
          `UPDATE messages SET status = 'skipped' WHERE agent_id = ? AND ${IS_OPEN}`,
          agentId,
        );
        for (const step of STEPS) db.run(step, values);
        return changes;
      });
    },
  };
}

const STEPS = [
  `UPDATE prospects SET profile_json = '{}', display_name = NULL, website_summary = NULL, score_reasoning = NULL
   WHERE handle IN (SELECT handle FROM messages WHERE agent_id = :agentId
       UNION SELECT handle FROM evaluated WHERE agent_id = :agentId)
     AND handle NOT IN (SELECT handle FROM messages WHERE agent_id <> :agentId
       UNION SELECT handle FROM evaluated WHERE agent_id <> :agentId)`,
  `UPDATE messages SET draft = '', final_sent_text = NULL, cross_agent_warning = NULL, source_context = NULL,
     relationship_snapshot = NULL WHERE agent_id = :agentId`,
  'DELETE FROM linkedin_candidates WHERE agent_id = :agentId',
  'DELETE FROM thread_sources WHERE agent_id = :agentId',
  // What was read about people whom no other agent knows. The key of such an entry ends with their handle.
  `DELETE FROM research_cache
   WHERE EXISTS (SELECT 1 FROM evaluated WHERE agent_id = :agentId)
     AND substr(cache_key, instr(cache_key, ':') + 1) NOT IN (
       SELECT handle FROM messages WHERE agent_id <> :agentId
       UNION SELECT handle FROM evaluated WHERE agent_id <> :agentId)`,
  'DELETE FROM evaluated WHERE agent_id = :agentId',
  // The other agents of the account compare their texts with these.
  `UPDATE account_book SET text = NULL WHERE agent_id = :agentId AND NOT EXISTS (
     SELECT 1 FROM account_book other WHERE other.site = account_book.site AND other.account = account_book.account
       AND other.agent_id IN (SELECT value FROM json_each(:others)))`,
];
