// The file `activity.db`: every published action of the agents, every run, and its log lines. Actions always
// count. Of those of deleted agents and campaigns, nobody can read what was said to whom.

import { join } from 'node:path';
import type { ActivityInput, LogLevel, Ms, RunOutcome } from '../../shared/shared.ts';
import { keepDatabase } from '../../store/store.ts';
import { recordActions } from './actions.ts';
import { createReads } from './reads.ts';
import { setUpTables } from './schema.ts';
import { createSummary } from './summary.ts';

/** The current run of an agent. */
export interface RunContext {
  runId: string;
  agentId: string;
  agentName: string;
  platform: string;
  channel: string;
}

export interface RunStart extends RunContext {
  triggerType: string;
  startedAt: Ms;
}

export interface RunEnd {
  runId: string;
  endedAt: Ms;
  durationMs: number;
  outcome: RunOutcome;
  posts: number;
  publicActions: number;
  directActions: number;
  draftsCreated: number;
  /** Null when the run did not search for posts. */
  yieldScraped: number | null;
  yieldFiltered: number | null;
  error: string | null;
}

export interface RunLogLine extends RunContext {
  level: LogLevel;
  message: string;
  ts: Ms;
}

export function openActivityStore(userDataDir?: string, { readOnly = false } = {}) {
  const { getDb, close } = keepDatabase(databaseFile(userDataDir), {
    readOnly,
    setUp: setUpTables,
    holds: 'the history of what your agents did',
  });

  return {
    getDb,
    close,
    recordMany: (rows?: ActivityInput[]): number => (rows?.length ? recordActions(getDb(), rows) : 0),
    beginRun(run: RunStart): void {
      getDb().run(BEGIN_RUN, complete(run, START));
    },
    /** Does nothing for an unknown run. */
    finishRun(run: RunEnd): void {
      getDb().run(FINISH_RUN, complete(run, ['runId', ...END]));
    },
    recordRunLog(line: RunLogLine): void {
      getDb().run(RECORD_LINE, complete(line, LINE));
    },
    forgetAgent(agentId: string): void {
      const db = getDb();
      db.erase(() => {
        db.run(HIDE_PEOPLE, { agentId });
        // The key can contain the address of what the agent published.
        db.run(
          `${FORGET_ACTIONS}, agent_name = '${DELETED}', dedup_key = 'deleted:' || rowid WHERE agent_id = ?`,
          agentId,
        );
        db.run(`UPDATE agent_runs SET agent_name = '${DELETED}', error = NULL WHERE agent_id = ?`, agentId);
        db.run('DELETE FROM run_logs WHERE agent_id = ?', agentId);
      });
    },
    forgetEmails(messageIds: string[]): void {
      const keys = JSON.stringify(messageIds);
      const db = getDb();
      db.erase(() =>
        db.run(
          `${FORGET_ACTIONS}, recipient_key = '' WHERE dedup_key IN (SELECT 'email:' || value FROM json_each(?))`,
          keys,
        ),
      );
    },
    ...createReads(getDb),
    summary: createSummary(getDb),
  };
}

export type ActivityFile = ReturnType<typeof openActivityStore>;

/**
 * The path of the database outside the application's data folder: the file named by `TARVO_ACTIVITY_DB`, or
 * one for experiments.
 */
function databaseFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'activity.db');
  return process.env.TARVO_ACTIVITY_DB || join(import.meta.dirname, '../../../activity-test.db');
}

const DELETED = 'Deleted agent';

const FORGET_ACTIONS = `
  UPDATE activity SET handle = '', recipient = '', content = '', subject = '', target_user = '',
    target_url = '', post_url = ''`;

/** People whom no other agent has reached are still counted, but no longer named. */
const HIDE_PEOPLE = `
  UPDATE activity SET recipient_key = 'deleted:' || people.first
  FROM (
    SELECT channel, recipient_key AS person, min(id) AS first FROM activity
    WHERE agent_id = :agentId AND recipient_key <> '' GROUP BY channel, recipient_key) AS people
  WHERE activity.agent_id = :agentId AND activity.channel = people.channel AND activity.recipient_key = people.person
    AND NOT EXISTS (
      SELECT 1 FROM activity other WHERE other.channel = people.channel AND other.recipient_key = people.person
        AND other.agent_id <> :agentId)`;

const OWNER = ['runId', 'agentId', 'agentName', 'platform', 'channel'] as const;
const START = [...OWNER, 'triggerType', 'startedAt'] as const;
const LINE = [...OWNER, 'level', 'message', 'ts'] as const;
const END = [
  'endedAt',
  'durationMs',
  'outcome',
  'posts',
  'publicActions',
  'directActions',
  'draftsCreated',
  'yieldScraped',
  'yieldFiltered',
  'error',
] as const;

const column = (field: string) => field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
const insert = (table: string, fields: readonly string[]) =>
  `INTO ${table} (${fields.map(column)}) VALUES (${fields.map((field) => `:${field}`)})`;

const BEGIN_RUN = `INSERT OR REPLACE ${insert('agent_runs', START)}`;
const RECORD_LINE = `INSERT ${insert('run_logs', LINE)}`;
const FINISH_RUN = `UPDATE agent_runs SET ${END.map((field) => `${column(field)} = :${field}`)} WHERE run_id = :runId`;

/** Fields may be null but not missing, since the log can never be corrected later. */
function complete<T extends object>(record: T, fields: readonly (keyof T)[]): Record<string, unknown> {
  const missing = fields.find((field) => record[field] === undefined);
  if (missing) throw new TypeError(`"${String(missing)}" is missing.`);
  return record as Record<string, unknown>;
}
