// The one connection to `outreach.db`. Opened by the first operation, so that the application starts without
// the file, and a failed attempt is repeated by the next operation.

import { join } from 'node:path';
import { type Database, keepDatabase } from '../store/store.ts';
import { migrations } from './migrations.ts';
import { setUpTables } from './schema.ts';

export interface Connection {
  getDb(): Database;
  /** Closes the file; the next operation opens it again. */
  close(): void;
}

/**
 * The path of the database outside the application's data folder: the file named by `TARVO_OUTREACH_DB`, or
 * one for experiments.
 */
export function databaseFile(userDataDir?: string): string {
  if (userDataDir) return join(userDataDir, 'outreach.db');
  return process.env.TARVO_OUTREACH_DB || join(import.meta.dirname, '../../outreach-test.db');
}

export function createConnection(file: string, readOnly: boolean): Connection {
  return keepDatabase(file, {
    readOnly,
    setUp: setUpTables,
    migrations,
    // A message can be stored for a person without a row in `prospects`.
    foreignKeys: false,
    holds: 'what can no longer be read of the people your agents wrote to',
    // If the data were lost, people would get a first message again.
    protects: true,
  });
}
