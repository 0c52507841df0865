// The thread that copies into the user's database, or tests the connection. The Postgres driver is only
// loaded here.

import { createHash } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import type { Client } from 'pg';
import { openEmailStore } from '../../store/store.ts';
import { readAddress } from './address.ts';
import { connect, reasonOf, type Timeouts } from './connection.ts';
import { CURSOR_PREFIX, type DataSet, dataSets, INCREMENTAL_TABLES, type Sources } from './data-sets.ts';
import { creation, insertion, quoted, TABLES } from './tables.ts';
import { writePieces } from './writing.ts';

export interface CopyTask extends Omit<Sources, 'emails'> {
  connString: string;
  prefix: string;
  /** What to copy, in this order. If empty, only the connection is tested. */
  sets: DataSet[];
  timeouts?: Partial<Timeouts>;
}

export type Report =
  | { pushed: number; cursors: Record<string, string> }
  /** Asks the main thread to delete these cursors, and waits for the confirmation. */
  | { forget: string[]; cursors: Record<string, string> }
  | { ended: { pushed: number; error?: string } };

/** The time between two progress reports: each makes the main thread write to the disk. */
const REPORT_MS = 200;
const DATABASE_KEY = `${CURSOR_PREFIX}database`;

const { connString, prefix, sets, timeouts, ...sources } = workerData as CopyTask;
const report = (message: Report) => parentPort?.postMessage(message);

let client: Client | undefined;
let finished = 0;
try {
  client = await connect(connString, timeouts);
  await makeTables(client);
  if (sets.length > 0) await copy(client);
  // Writes nothing, but fails now if the user has no permission to write.
  else for (const table of TABLES) await client.query(insertion(prefix, table, 0));
  report({ ended: { pushed: finished } });
} catch (error) {
  report({ ended: { pushed: finished, error: reasonOf(error) } });
}
await client?.end().catch(() => {});

/**
 * Some online services make every table public through a web API, unless told otherwise. There, new tables
 * are created hidden, since they contain people's addresses and messages.
 */
async function makeTables(client: Client): Promise<void> {
  const names = TABLES.flatMap(({ name, index }) => [name, ...(index ? [index[0]] : [])]);
  const { rows } = await client.query<{ name: string; isOpen: boolean }>(
    `SELECT name, EXISTS (SELECT FROM pg_roles WHERE rolname = 'anon') AS "isOpen"
     FROM unnest($1::text[], $2::text[]) AS wanted (name, quoted) WHERE to_regclass(quoted) IS NULL`,
    [names, names.map((name) => quoted(prefix + name))],
  );
  // A login that may write to the tables may lack the permission to create any.
  if (rows.length === 0) return;
  const missing = rows.map(({ name }) => name);
  await client.query(creation(prefix, missing, rows[0].isOpen));
}

async function copy(client: Client): Promise<void> {
  const emails = openEmailStore(sources.userDataDir, { readOnly: true });
  await beginAnew(client, emails.getSyncMeta(DATABASE_KEY));
  let pushed = 0;
  let cursors: Record<string, string> = {};
  let reportedAt = 0;
  const tell = () => {
    report({ pushed, cursors });
    cursors = {};
    reportedAt = Date.now();
  };
  try {
    for (const set of sets) {
      await writePieces(client, prefix, dataSets[set]({ emails, ...sources }), (written) => {
        pushed += written.rows;
        Object.assign(cursors, written.cursors);
        if (Date.now() - reportedAt >= REPORT_MS) tell();
      });
      finished = pushed;
    }
  } finally {
    tell();
    emails.close();
  }
}

/** Resets the cursors if this is another database than last time, or if a table was emptied. */
async function beginAnew(client: Client, earlier: string | null): Promise<void> {
  const { host, port, user, database, options } = readAddress(connString);
  const known = createHash('sha256')
    .update(JSON.stringify([host, port, user, database, prefix, options]))
    .digest('hex');
  const forget: string[] = earlier && earlier !== known ? [CURSOR_PREFIX] : [];
  for (const [{ name }, cursors] of INCREMENTAL_TABLES) {
    const { rowCount } = await client.query(`SELECT FROM ${quoted(prefix + name)} LIMIT 1`);
    if (rowCount === 0) forget.push(cursors);
  }
  if (earlier === known && forget.length === 0) return;
  report({ forget, cursors: { [DATABASE_KEY]: known } });
  await new Promise((resolve) => parentPort?.once('message', resolve));
}
