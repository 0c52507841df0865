// The one connection to `outreach.db`. It opens with the first operation, so that the application
// starts without the file and a failed opening is tried again by the next operation.

import { join } from 'node:path';
import { type Database, keepDatabase } from '../store/store.ts';
import { migrations } from './migrations.ts';
import { setUpTables } from './schema.ts';

export interface Connection {
  getDb(): Database;
  /** Closes the file; the next operation opens it again. */
  close(): void;
}

/** Without a data folder, the file that `TARVO_OUTREACH_DB` names, or one for trying things out. */
export function databaseFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'outreach.db');
  return process.env.TARVO_OUTREACH_DB || join(import.meta.dirname, '../../outreach-test.db');
}

export function createConnection(file: string, readOnly: boolean): Connection {
  return keepDatabase(file, {
    readOnly,
    setUp: setUpTables,
    migrations,
    // A message may be stored for a person of whom nothing else is known.
    foreignKeys: false,
    holds: 'what can no longer be read of the people your agents wrote to',
    // A person who was forgotten would get a first message again.
    protects: true,
  });
}
